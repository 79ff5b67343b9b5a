import { expect, test, vi } from 'vitest';
import { createTestServices } from '../../../catalog/testing/testServices.ts';
import { createStreetLevelLayer } from './streetLevelLayer.ts';
import type { StreetLevelProvider, StreetLevelProviderInstance } from './streetProvider.ts';

function provider(id: string, own: Partial<StreetLevelProviderInstance> = {}) {
  const viewer = {
    mount: vi.fn(),
    unmount: vi.fn(),
    open: vi.fn(),
    close: vi.fn(),
    resize() {},
    onPose: () => () => {},
  };
  const coverageStats = () => ({
    count: 2,
    loading: false,
    hint: '',
    error: null,
    keyRequired: false,
    keyRejected: false,
  });
  const def: StreetLevelProvider = {
    id,
    name: id,
    label: id,
    pickPrefix: `${id}:`,
    colors: { coverage: 'green' },
    credit: { html: id },
    create: () => ({ viewer, coverageStats, setFilter() {}, ...own }) as StreetLevelProviderInstance,
  };
  return { ...def, viewer };
}

const layerOf = (...providers: StreetLevelProvider[]) =>
  createStreetLevelLayer({ ...createTestServices(), sources: {}, providers });

test('takes switches and filters from a link, and publishes a burst of changes once', async () => {
  const layer = layerOf(provider('mapillary'), provider('other'));
  const listener = vi.fn();
  layer.subscribe(listener);
  layer.setParams({ providerSwitches: 'mapillary-0*other-0', other: true, pano: 'flat', sinceDays: 40_000 });
  layer.setParams({ pano: 'ALL', sinceDays: -3 });
  await Promise.resolve();
  expect(layer.getParams()).toEqual({
    mapillary: true,
    other: false,
    providerSwitches: 'other-0',
    pano: 'flat',
    sinceDays: 36_500,
  });
  expect([listener.mock.calls.length, layer.getStats().count]).toEqual([1, 2]);
});

test('refuses providers whose picks could be confused', () => {
  expect(() => layerOf(provider('a'), { ...provider('b'), pickPrefix: 'a:b' })).toThrow(
    'b: pick prefix a:b overlaps a:',
  );
});

test('only the newest opening counts, and closing ends one without an error', async () => {
  const [first, second] = [provider('first'), provider('second')];
  const layer = layerOf(first, second);
  expect(await layer.openImage('first', '1')).toBe(false);
  expect(layer.getUIState().street.error).toBe('Open the Street Level panel to view imagery');

  layer.attachViewerHost({} as HTMLElement);
  expect(await Promise.all([layer.openImage('first', '1'), layer.openImage('second', '2')])).toEqual([false, true]);
  expect(first.viewer.unmount).toHaveBeenCalled();
  expect(layer.getUIState().street).toMatchObject({ providerId: 'second', loading: false, error: null });

  second.viewer.open.mockRejectedValue(new Error('No such image'));
  await layer.openImage('second', '3');
  expect(layer.getUIState().street).toMatchObject({ open: true, loading: false, error: 'No such image' });
  const opening = layer.openImage('second', '4');
  layer.closeViewer();
  expect(await opening).toBe(false);
  expect(layer.getUIState().street).toMatchObject({ open: false, loading: false, error: null });
});
