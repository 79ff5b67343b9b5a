import { expect, test } from 'vitest';
import type { MapStackChoice, MapStackState } from '../../app/mapStacks/mapStackState.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { DataManager } from '../manager/dataManager.ts';
import { createViewRunner } from './viewRunner.ts';

const stack = (id: string, unavailableReason: string | null = null): MapStackChoice => ({
  ...{ id, label: id, shortLabel: id, kind: id, requiresIon: false },
  available: unavailableReason === null,
  unavailableReason,
});

function setUp() {
  const dataManager = new DataManager({} as GlobeViewer);
  dataManager.register({ id: 'cctv', name: 'Cameras' });
  dataManager.register({ id: 'radio' });
  dataManager.addVisibilityGuard(({ layerId }) => (layerId === 'radio' ? 'busy' : null));
  const stacks = [stack('osm'), stack('esri-imagery'), stack('photoreal', 'Needs a key')];
  let activeId = 'esri-imagery';
  const run = createViewRunner({
    dataManager,
    mapStackController: {
      getStacks: () => stacks,
      getState: () => ({ activeId, stacks, lastError: null }) as unknown as MapStackState,
      setStack: async (id) => {
        activeId = id;
        return null;
      },
    },
  });
  return { run, dataManager };
}

test('layers report what became of them', async () => {
  const { run } = setUp();
  const args = { layerId: 'cctv', enabled: true };
  await expect(run('set_layer_visibility', args)).resolves.toEqual({
    ...{ ok: true, action: 'set_layer_visibility', label: 'Cameras', layerId: 'cctv' },
    ...{ enabled: true, lifecycleState: 'enabled', lifecycleUncertain: false },
  });
  await expect(run('set_layer_visibility', { layerId: 'radio', enabled: true })).resolves.toMatchObject({
    ok: false,
    error: 'Could not enable the requested layer',
  });
  const [off, on] = await Promise.all([
    run('set_layer_visibility', { layerId: 'cctv', enabled: false }),
    run('set_layer_visibility', args),
  ]);
  expect(off).toMatchObject({ ok: false, cancelled: true, cancellationReason: 'superseded', successorEnabled: true });
  expect(on.ok).toBe(true);
  await expect(run('set_layer_visibility', { layerId: 'wind', enabled: true })).rejects.toThrow(
    'Unknown data layer: wind',
  );
});

test.each([
  ['osm', { ok: true, error: null, activeStack: 'osm' }],
  ['photoreal', { ok: false, error: 'Needs a key', activeStack: 'esri-imagery' }],
  ['moon', { ok: false, error: 'Unknown map stack: moon', available: ['osm', 'esri-imagery', 'photoreal'] }],
])('the map: %s', async (id, expected) => {
  const { run } = setUp();
  await expect(run('set_map_stack', { stack: id })).resolves.toMatchObject(expected);
});

test('the camera follows only what a layer knows', async () => {
  const { run, dataManager } = setUp();
  const trackById = (id: string) => id === 'abc123';
  dataManager.register(Object.assign({ id: 'flights' }, { trackById }));
  const follow = async (query: string, layerId: string) => (await run('track_entity', { query, layerId })).ok;
  expect(await follow('abc123', 'flights')).toBe(true);
  expect(await follow('def456', 'flights')).toBe(false);
  expect(await follow('abc123', 'cctv')).toBe(false);
});

test('other tools are not there yet', async () => {
  const { run } = setUp();
  await expect(run('fly_route', {})).rejects.toThrow('Unknown ZLM tool: fly_route');
  await expect(run('constructor', {})).rejects.toThrow('Unknown ZLM tool: constructor');
});
