import { expect, test, vi } from 'vitest';
import { createDirectionsLayer, type DirectionsLayerOptions } from './directionsLayer.ts';

vi.mock('./routeDrawing.ts', () => ({ drawMarker() {}, RouteDrawing: class {} }));
vi.mock('./routeTour.ts', () => ({
  flyDirectionsRoute(_viewer: unknown, _route: unknown, { onStep }: { onStep(step: number | null): void }) {
    onStep(0);
    return () => onStep(null);
  },
}));

test('a second press ends the flight, and so does Escape before it closes a panel', async () => {
  const page = Object.assign(new EventTarget(), { documentElement: {} });
  vi.stubGlobal('document', page);
  const steps = [{ lat: 52.5, lon: 13.4, instruction: 'Start', distanceM: 456, durationS: 40 }];
  const geometry = [
    [13.4, 52.5],
    [13.405, 52.52],
  ];
  const layer = createDirectionsLayer({
    source: { getRoute: async () => ({ ok: true, geometry, distanceM: 456, durationS: 40, steps }) },
    clicks: { listenForGlobeClicks: () => () => {} },
    pointer: { releasePointer() {} },
    render: { governorRequestRender() {} },
  } as unknown as DirectionsLayerOptions);
  layer.enable({ scene: { canvas: new EventTarget() } } as unknown as Parameters<typeof layer.enable>[0]);
  layer.placeEndpoint('a', { lat: 52.5, lon: 13.4 });
  layer.placeEndpoint('b', { lat: 52.52, lon: 13.405 });
  const chip = () => layer.getRowControls().chips?.find(({ id }) => id === 'fly');
  const press = () => layer.setParams(chip()?.params);
  await vi.waitFor(() => expect(chip()).toMatchObject({ disabled: false }));

  press();
  expect(chip()?.label).toBe('FLYING');
  press();
  expect(chip()?.label).toBe('FLY');

  press();
  const key = Object.assign(new Event('keydown', { cancelable: true }), { key: 'Escape' });
  page.dispatchEvent(key);
  expect([chip()?.label, key.defaultPrevented]).toEqual(['FLY', true]);
  vi.unstubAllGlobals();
});
