import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setNavigationPolicy } from '../../app/navigation.ts';
import type { DataLayer, LayerParams } from '../../data/dataLayer.ts';
import { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { flyToLandmark } from '../../places/flights/landmarkFlight.ts';
import type { ToolCatalog } from '../runtime/toolCatalog.ts';
import { createVoiceToolExecutor, type ExecutorOptions } from './executor.ts';
import { createToolRunner } from './toolRunner.ts';

// These need a drawn globe; `tests/localTools.test.ts` runs over the real one.
vi.mock('../../places/view/viewTarget.ts', () => ({ installViewTargetPrewarm: () => () => {} }));
vi.mock('../../places/view/screenPicks.ts');
vi.mock('../../overlay/camera/cameraMotion.ts');
vi.mock('../../places/flights/landmarkFlight.ts');

function setUp(layers: (DataLayer & Record<string, unknown>)[], page: object = {}) {
  const viewer = { camera: { positionWC: Cartesian3.fromDegrees(0, 0, 1_000) } } as GlobeViewer;
  const dataManager = new DataManager(viewer);
  for (const layer of layers) dataManager.register(layer);
  const run = createVoiceToolExecutor({ viewer, dataManager, controls: {}, ...page } as unknown as ExecutorOptions);
  return { run, dataManager };
}

test('a newer layer request ends the older one, and so does the end of the voice', async () => {
  const { run } = setUp([{ id: 'cctv', name: 'Cameras' }]);
  const [older, newer] = await Promise.all([
    run('set_layer_visibility', { layerId: 'cctv', enabled: false }),
    run('set_layer_visibility', { layerId: 'Webcams', enabled: true }),
  ]);
  expect(older).toMatchObject({ ok: false, cancelled: true, successorEnabled: true, successorOrigin: 'voice' });
  expect(newer).toMatchObject({ ok: true, label: 'Cameras', lifecycleState: 'enabled', say: expect.any(String) });
  run.dispose();
  expect(await run('stop_tracking')).toMatchObject({ cancelled: true, error: 'Voice ended.' });
});

test('a layer that would not switch on is a failure', async () => {
  const { run, dataManager } = setUp([{ id: 'cctv' }]);
  dataManager.addVisibilityGuard(() => 'busy');
  expect(await run('set_layer_visibility', { layerId: 'cctv', enabled: true })).toMatchObject({
    ok: false,
    error: 'Could not enable the requested layer',
  });
  expect(await run('control_cctv', { action: 'enable' })).toMatchObject({
    ok: false,
    error: 'CCTV could not be enabled',
  });
});

test.each(['play', 'next'])('%s over a scene without shots is a failure', async (action) => {
  const { run } = setUp([], { sceneDirector: { listScenes: () => [{ id: 'new', title: 'New', shots: 0 }] } });
  expect(await run('control_scene', { action })).toMatchObject({ ok: false, error: expect.stringContaining('shot') });
});

test.each([
  ['fly_to_location', { locationId: 'london' }],
  ['fly_to_location', { query: 'Denver' }],
  ['select_nearest_aircraft', { locationId: 'london' }],
  ['control_scene', { action: 'play' }],
  ['control_scene', { action: 'next' }],
])('%s %o in the cockpit fails with the reason', async (tool, args) => {
  onTestFinished(setNavigationPolicy({ order: () => false, reserve: () => null }));
  const { run } = setUp([{ id: 'flights' }], {
    controls: { cockpitView: { active: true } },
    sceneDirector: {
      listScenes: () => [{ id: 'nepal', title: 'Nepal', shots: 3 }],
      startScene: async () => ({ started: false, reason: 'camera-unavailable' }),
      runNextScene: async () => {},
    },
  });
  expect(await run(tool, args)).toMatchObject({ ok: false, error: expect.stringMatching(/exit cockpit/i) });
});

test('a follow that never began doesn’t take the camera back from a traffic camera', async () => {
  const params: LayerParams = { selectedSatTrackingId: 25544 };
  const { run, dataManager } = setUp([
    { id: 'satellites', getParams: () => params, setParams: (changes) => Boolean(Object.assign(params, changes)) },
    { id: 'cctv', getUIState: () => ({}), focusNearest: () => 'austin-1', focusCamera: () => 'focused' },
  ]);
  const viewer = { camera: { cancelFlight() {}, lookAtTransform() {} } } as unknown as GlobeViewer;
  onTestFinished(setNavigationPolicy(new NavigationCoordinator({ viewer, getDataManager: () => dataManager })));
  await dataManager.setEnabled('cctv', true);
  expect(await run('control_cctv', { action: 'nearest' })).toMatchObject({ ok: true });
  expect(params.selectedSatTrackingId).toBeNull();
});

test('a feed that is down is not reported as an empty sky', async () => {
  const getStats = () => ({ count: 0, status: 'unavailable', error: 'HTTP 503' });
  const { run, dataManager } = setUp([
    { id: 'flights', name: 'Flights', source: 'OpenSky', getStats },
    { id: 'local-firms', name: 'Fires', source: 'FIRMS', getStats, getStrongestFire: () => null },
  ]);
  await Promise.all(['flights', 'local-firms'].map((id) => dataManager.setEnabled(id, true)));
  for (const [tool, args] of [
    ['track_entity', { query: 'UAL1' }],
    ['track_entity', { query: 'the biggest fire' }],
    ['frame_overhead', { target: 'planes' }],
  ] as const) {
    expect(await run(tool, args)).toMatchObject({ ok: false, error: expect.stringContaining('is unavailable') });
  }
});

test('"fire" means a ship when the call names the ships', async () => {
  const ship = { mmsi: '1', name: 'FIRE FIGHTER II', latitude: 40, longitude: -74 };
  const { run, dataManager } = setUp([{ id: 'ais-live-vessels', findByQuery: () => ship, selectById: () => true }]);
  await dataManager.setEnabled('ais-live-vessels', true);
  expect(await run('track_entity', { query: 'fire fighter', layerId: 'ships' })).toMatchObject({
    ok: true,
    kind: 'vessel',
  });
  expect(await run('track_entity', { query: 'fire' })).toMatchObject({ error: 'The FIRMS fires layer is not enabled' });
});

test('flies to a listed fire, though a refresh has given its number to another one', async () => {
  vi.mocked(flyToLandmark).mockReturnValue({} as ReturnType<typeof flyToLandmark>);
  const fires = [
    { id: 'FIRE-00000', lat: 3, lon: 4 },
    { id: 'FIRE-00001', lat: 1.00004, lon: 2 },
  ];
  const layer = { id: 'local-firms', getAnalystRecords: () => fires };
  const { run, dataManager } = setUp([layer], { controls: { namePlace() {} } });
  await dataManager.setEnabled('local-firms', true);
  const entity = { layerId: 'local-firms', id: 'FIRE-00000', lat: 1, lon: 2 };
  expect(await run('fly_to_location', { entity })).toMatchObject({ ok: true, latitude: 1.00004 });
});

test('a radio request whose conversation ends during the place search switches nothing on', async () => {
  const placeSearch = { geocode: async () => ({ place: { lat: 1, lng: 2, label: 'Oslo' } }) };
  const { run, dataManager } = setUp([{ id: 'radio', getUIState: () => ({}) }], { placeSearch });
  const pending = run('control_radio', { action: 'play', locationQuery: 'Oslo' });
  run.resetConversation();
  expect(await pending).toMatchObject({ ok: false, cancelled: true, radioAction: 'select' });
  await expect(run('control_radio', { action: 'shuffle' })).rejects.toThrow('Unknown Radio action: shuffle');
  expect(dataManager.isEnabled('radio')).toBe(false);
});

test('the runner keeps local names local, and passes on no images', async () => {
  const call = vi.fn(async () => ({ summary: 'Two', data: {}, images: [{}, {}] }));
  const catalog = { get: (name: string) => name !== 'toString', call } as unknown as ToolCatalog;
  const run = createToolRunner(setUp([]).run, async () => catalog);
  expect(await run('next_satellite_pass', { target: 'ISS' })).toMatchObject({ status: 'not-found' });
  await expect(run('toString')).rejects.toThrow('Unknown ZLM tool: toString');
  expect(call).not.toHaveBeenCalled();
  expect(await run('find_aircraft')).toEqual({
    ok: true,
    tool: 'find_aircraft',
    summary: 'Two',
    data: {},
    images_omitted: 2,
  });
});
