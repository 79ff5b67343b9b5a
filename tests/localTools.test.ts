import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { haversineKm } from '../contract/geo.ts';
import { LOCAL_TOOL_NAMES } from '../contract/localTools/schemas.ts';
import type { AisVesselsLayer } from '../src/layers/vessels/vesselsLayer.ts';
import type { VoiceToolResult } from '../src/tools/local/toolCall.ts';
import { type Journey, lookDownOn, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 60_000, interval: 250 };
const SIZE = { width: 760, height: 480 };
const AUSTIN = { lat: 30.27, lon: -97.74 };

let journey: Journey;
let page: Page;
const called = new Set<string>();

/** What a tool throws comes back as `thrown`. */
function run(name: string, args: object = {}): Promise<VoiceToolResult> {
  called.add(name);
  return page.evaluate(
    ([name, args]) =>
      window.__zelmora!.voiceCommands.runner(name, args).catch(({ message }) => ({ ok: false, thrown: message })),
    [name, args] as const,
  );
}

type Row = readonly [tool: string, args: object, result: object];

async function expectResults(rows: readonly Row[]): Promise<void> {
  for (const [tool, args, result] of rows) {
    expect.soft(await run(tool, args), `${tool} ${JSON.stringify(args)}`).toMatchObject(result);
  }
}

const camera = async () => (await page.evaluate(() => window.__zelmora!.styleManager.getCameraState()))!;
const followed = () => page.evaluate(() => window.__zelmora!.viewer.trackedEntity?.id);
const setLayer = (layerId: string, enabled: boolean) => run('set_layer_visibility', { layerId, enabled });
const containing = (text: string) => expect.stringContaining(text);

async function kmFromCamera(lat: number, lon: number): Promise<number> {
  const at = await camera();
  return haversineKm(at.lat, at.lon, lat, lon);
}

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open('/#v=2&lat=30.27&lon=-97.74&alt=400000&pitch=-90', { viewport: SIZE }));
  await untilReady(page);
});
afterAll(() => journey?.end());

// biome-ignore format: a table
test('nonsense is refused', () => expectResults([
  ['fly_to_location', { latitude: null, longitude: '' }, { thrown: containing('needs a locationId') }],
  ['fly_to_location', { query: 'pointer' }, { ok: false, error: containing('Nothing is under the pointer') }],
  ['select_nearest_aircraft', { layerId: 'satellites' }, { error: containing('Flights or Military Flights only') }],
  ['select_nearest_aircraft', { layerId: 'flights' }, { ok: false, stage: 'location' }],
  ['adjust_camera_zoom', { direction: 'in', amount: 'constructor' }, { thrown: 'Unknown zoom amount: constructor' }],
  ['set_layer_visibility', { layerId: 'dragons' }, { thrown: 'Unknown data layer: dragons' }],
  ['set_panel_open', { panelId: 'DATA-PANEL' }, { thrown: 'Unknown panel: DATA-PANEL' }],
  ['set_panel_open', { panelId: 'weather' }, { ok: false, error: containing('enable the layer first') }],
  ['set_context_mode', { mode: 'party' }, { error: 'Unknown context mode: party' }],
  ['control_cockpit', {}, { error: 'Unknown cockpit action: missing' }],
  ['set_visual_style', { style: 7 }, { thrown: 'Unknown visual style: 7' }],
  ['set_hud', { layout: 'round' }, { ok: false, error: 'Unknown HUD layout: round' }],
  ['set_cyber_sonar', { rings: 20 }, { ok: false, error: containing('from 3 to 12') }],
  ['set_detection', { mode: 'loud' }, { ok: false, error: 'Unknown detection mode: loud' }],
  ['set_map_stack', { stack: 'paper' }, { thrown: 'Unknown map stack: paper' }],
  ['set_map_stack', { stack: '3d' }, { ok: false, error: containing('GOOGLE_MAPS_API_KEY') }],
  ['control_scene', { action: 'play', sceneId: 'nothing such' }, { error: 'No scene matched "nothing such"' }],
  ['control_cctv', { action: 'next' }, { error: 'CCTV layer is off — enable it first' }],
  ['control_radio', { action: 'play', country: 'Narnia' }, { error: containing('recognized code'), enabled: false }],
  ['control_radio', { action: 'select', latitude: 91, longitude: 10 }, { error: containing('pair in range') }],
  ['control_radio', { action: 'volume', volumePct: 50 }, { error: containing('fully enabled'), enabled: false }],
  ['track_entity', { query: 'firefly' }, { error: containing('(disabled layers skipped: flights, military') }],
  ['frame_overhead', { target: 'ships' }, { error: 'The Live Vessels layer is not enabled' }],
  ['annotate_map', { annotations: Array(25).fill({}) }, { error: containing('(25); max 24') }],
  ['move_camera', { motion: 'dance' }, { ok: false, error: containing('Unknown motion') }],
  ['fly_route', {}, { ok: false, error: containing('No route is drawn') }],
  ['analyst_query', { layers: ['flights'] }, { ok: false, code: 'LAYER_OFF' }],
  ['next_iss_pass', {}, { ok: false, error: containing('not loaded yet') }],
]));

test('the display tools change what the view state reports', async () => {
  // biome-ignore format: a table
  await expectResults([
    ['set_hud', { layout: 'cyber', visible: 'on' }, { ok: true, hud: { layout: 'cyber', visible: true } }],
    ['set_cyber_sonar', { rings: 5 }, { ok: true, sonar: { rings: 5 } }],
    ['set_hud', { layout: 'minimal', visible: 'off' }, { ok: true, hud: { visible: false } }],
    ['set_visual_style', { style: 'night vision' }, { ok: true, style: 'surveillance' }],
    ['set_map_stack', { stack: 'road map' }, { requested: 'osm' }],
    ['set_post_processing', { bloom: { intensityPct: '150' } }, { ok: true, bloom: { intensityPct: 150 } }],
    ['get_current_view_state', {}, { style: 'surveillance', layers: [], camera: { latitude: expect.closeTo(30.27) } }],
    ['set_visual_style', { style: 'off' }, { style: 'normal' }],
    ['set_post_processing', { bloom: { enabled: false }, sharpen: { enabled: false } }, { sharpen: { enabled: false } }],
    ['set_detection', { enabled: false }, { ok: true, detectionMode: 'OFF' }],
    ['show_data_layers_menu', { layerId: 'dams' }, { ok: true, focusedLayer: { id: 'local-dams' } }],
  ]);
  expect(await page.locator('#data-panel.collapsed').count()).toBe(0);
  await run('set_panel_open', { panelId: 'layers', open: false });
  expect(await page.locator('#data-panel.collapsed').count()).toBe(1);
});

test('the camera is where the answer says, and a newer flight ends the older one', async () => {
  const older = run('fly_to_location', { locationId: 'tokyo', waitForArrival: true });
  const newer = run('fly_to_location', { query: 'New York' });
  expect(await older).toMatchObject({ ok: false, cancelled: true, label: 'Tokyo' });
  expect(await newer).toMatchObject({ ok: true, locationId: 'nyc', navigationMode: 'city-overview' });
  // While the simulated Earth paints both cities, its geocoder may answer too late.
  await expect
    .poll(() => run('fly_to_location', { query: 'Denver', rangeM: 50_000, waitForArrival: true }), PATIENCE)
    .toMatchObject({ ok: true, arrived: true, label: containing('Denver'), rangeM: 50_000 });
  expect(await kmFromCamera(39.74, -104.99)).toBeLessThan(60);

  const zoom = await run('adjust_camera_zoom', { direction: 'out', amount: 'lot' });
  expect(zoom.afterHeightM).toBeGreaterThan(Number(zoom.beforeHeightM) * 1.5);
  expect((await camera()).alt).toBeCloseTo(Number(zoom.afterHeightM), -1);

  const points = [39.7, 39.72].map((latitude) => ({ latitude, longitude: -105 }));
  const annotations = [
    { type: 'route', points, mode: 'driving' },
    { type: 'pin', target: 'Xqzzyplugh' },
  ];
  // biome-ignore format: a table
  await expectResults([
    ['move_camera', { motion: 'orbit', mode: 'continuous' }, { ok: true, motion: 'orbit' }],
    ['move_camera', { motion: 'stop' }, { ok: true, stopped: true }],
    ['annotate_map', { annotations }, { ok: true, drawn: 1, partial: true, failedLabels: ['Xqzzyplugh'] }],
    ['fly_route', {}, { ok: true }],
    ['zoom_to_globe', {}, { ok: true, heightKm: 18_000 }],
    ['clear_annotations', {}, { ok: true }],
  ]);
  expect((await camera()).alt).toBeCloseTo(18_000_000, -4);
  expect(await page.evaluate(() => window.__zelmora!.annotations.count())).toBe(0);
});

test('"the second one" is the second of the last list, and the cockpit holds the camera', async () => {
  const nearest = await run('select_nearest_aircraft', { layerId: 'flights', locationId: 'london' });
  expect(nearest).toMatchObject({ ok: true, location: 'London' });
  expect(await followed()).toBe(`flights:${(nearest.aircraft as { id: string }).id}`);
  expect(await run('stop_tracking')).toMatchObject({ ok: true, released: ['flights'] });

  await lookDownOn(page, { lat: 51, lon: 0, heightM: 300_000 });
  expect(await run('frame_overhead', { target: 'flights', radiusKm: 400 })).toMatchObject({ detectionEnabled: true });
  const all = await run('analyst_query', { layers: ['flights'], scope: { kind: 'anywhere' }, sortBy: 'altitudeM' });
  expect(all.count).toBeGreaterThan(1_000);
  const { icao24 } = (all.items as { icao24: string }[])[1]!;
  // biome-ignore format: a table
  await expectResults([
    ['track_entity', { referent: 2 }, { ok: true, resolvedFrom: { source: 'referent' } }],
    ['get_entity_context', { referent: 2 }, { scope: 'pointer', selected: { id: icao24, layerId: 'flights' } }],
    ['get_entity_context', {}, { scope: 'selected', selected: { id: icao24 } }],
    ['control_cockpit', { action: 'enter' }, { ok: true, state: { active: true, subject: { id: icao24 } } }],
    ['get_current_view_state', {}, { context: { mode: 'contacts', modeInternal: 'flights' } }],
    ['fly_to_location', { locationId: 'paris' }, { ok: false, error: containing('Exit cockpit') }],
    ['adjust_camera_zoom', { direction: 'out' }, { error: containing('exit cockpit') }],
    ['control_cockpit', { action: 'leave' }, { ok: true, state: { active: false } }],
    // Contacts was there for the cockpit only.
    ['get_current_view_state', {}, { context: { mode: 'off' } }],
    ['stop_tracking', {}, { ok: true }],
    ['set_layer_visibility', { layerId: 'planes', enabled: false }, { ok: true, enabled: false }],
    ['control_cockpit', { action: 'open the ship cockpit' }, { ok: false, contextRollback: { ok: true, mode: 'off' } }],
    ['set_detection', { enabled: false }, { ok: true }],
  ]);
});

test('"this" is what lies under the pointer', async () => {
  await lookDownOn(page, { lat: 48, lon: 9, heightM: 2_000_000 });
  await setLayer('ships', true);
  const firstShip = () =>
    page.evaluate(() => {
      const layer = window.__zelmora!.dataManager.layers.get('ais-live-vessels')!.module as AisVesselsLayer;
      return layer.getAllPositions(1)[0];
    });
  await expect.poll(firstShip, PATIENCE).toBeDefined();
  const { latitude: lat, longitude: lon } = (await firstShip())!;
  await lookDownOn(page, { lat, lon, heightM: 90_000 });
  await page.mouse.move(SIZE.width / 2, SIZE.height / 2);
  const beginTurn = () => page.evaluate(() => window.__zelmora!.voiceCommands.pointer.beginTurn('text').entity);
  await expect.poll(beginTurn, PATIENCE).toMatchObject({ kind: 'vessel' });

  const tracked = await run('track_entity', { query: 'pointer' });
  expect(tracked).toMatchObject({ ok: true, latitude: expect.closeTo(lat, 1), resolvedFrom: { source: 'pointer' } });
  expect(await run('stop_tracking')).toMatchObject({ released: ['ais-live-vessels'] });
  await setLayer('ships', false);
});

test('"fire" flies to the strongest fire, and a number to that item of the list', async () => {
  await setLayer('fires', true);
  const ranked = await run('analyst_query', { layers: ['local-firms'], scope: { kind: 'anywhere' }, sortBy: 'frp' });
  const [first, second] = ranked.items as { frp: number; lat: number; lon: number }[];
  expect(await run('track_entity', { query: 'the biggest fire' })).toMatchObject({ kind: 'fire', frp: first!.frp });
  expect(await run('fly_to_location', { referent: 2, rangeM: 20_000, waitForArrival: true })).toMatchObject({
    arrived: true,
    latitude: expect.closeTo(second!.lat, 3),
  });
  expect(await kmFromCamera(second!.lat, second!.lon)).toBeLessThan(20);
  await setLayer('fires', false);
});

test('passes, things in view, cameras, radio and scenes', async () => {
  await lookDownOn(page, { ...AUSTIN, heightM: 3_000 });
  await Promise.all([setLayer('sats', true), setLayer('plate readers', true)]);
  await expect
    .poll(() => run('get_entity_context', { scope: 'in_view' }), PATIENCE)
    .toMatchObject({ visible: expect.arrayContaining([expect.objectContaining({ layerId: 'alpr-cameras' })]) });
  const pass = await run('next_iss_pass');
  expect(pass).toMatchObject({ ok: true, observer: { latitude: expect.closeTo(AUSTIN.lat) } });

  // biome-ignore format: a table
  await expectResults([
    ['next_satellite_pass', { target: '25544' }, { riseDirection: pass.riseDirection }],
    ['track_entity', { query: '25544' }, { ok: true, kind: 'satellite' }],
    ['set_layer_visibility', { layerId: 'satellites', enabled: false }, { ok: true }],
    ['control_cctv', { action: 'enable' }, { ok: true, enabled: true }],
    ['control_cctv', { action: 'nearest' }, { ok: true, activeCameraId: expect.any(String) }],
    ['control_cctv', { action: 'viewshed', enabled: false }, { ok: true, coverageMode: 'on' }],
    ['control_cctv', { action: 'select', cameraQuery: 'Xqzzy' }, { error: 'No camera matched "Xqzzy"' }],
    ['control_cctv', { action: 'disable' }, { ok: true, enabled: false }],
    ['control_radio', { action: 'play', country: 'Japan' }, { radioAction: 'select', radioPlaybackRequested: true, audioState: 'stopped' }],
    ['control_radio', { action: 'volume', volumePct: 35 }, { ok: true, volumePct: 35 }],
    ['control_radio', { action: 'next', category: 'news' }, { ok: true, category: 'news' }],
    ['control_radio', { action: 'stop' }, { ok: true }],
    ['control_scene', { action: 'play' }, { ok: true, playing: expect.any(String) }],
    ['control_scene', { action: 'next' }, { ok: false, error: containing('already running') }],
    ['control_scene', { action: 'stop' }, { ok: true, running: false }],
  ]);
  expect([...LOCAL_TOOL_NAMES].filter((name) => !called.has(name))).toEqual([]);
});
