/** The 40 query tools over the simulated Earth: the voice agent's in the real page, the others as an outside host calls them. */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { haversineKm } from '../contract/geo.ts';
import { QUERY_TOOLS, type QueryToolName } from '../contract/tools/queryTools.ts';
import { TOOL_SURFACES } from '../contract/tools/surfaces.ts';
import { clientEnvironment } from '../src/app/clientEnvironment.ts';
import { base64ToBytes } from '../src/lib/base64.ts';
import { coreTools } from '../src/tools/queries/coreTools.ts';
import { createToolServices } from '../src/tools/runtime/services/toolServices.ts';
import { catalogForSurface, composeCatalog, type ToolCatalog } from '../src/tools/runtime/toolCatalog.ts';
import { WORLD_SERVICES } from '../world/services/index.ts';
import { type Journey, startJourney, startServerOver, untilReady } from './journey.ts';

const PATIENCE = { timeout: 60_000, interval: 500 };
const PLACES_KEY = { GOOGLE_MAPS_SERVER_API_KEY: 'simulated' };
const key = 'the-panel-key';
const location = { lat: 30.27, lon: -97.74 };
const area = { ...location, radius_km: 3 };
const region = { ...location, radius_km: 250 };
const america = { bbox: [-125, 24, -66, 50] };
const earth = { bbox: [-180, -90, 180, 90] };

let journey: Journey;
let page: Page;
let host: ToolCatalog;
let known: { icao24: string; callsign: string; mmsi: string; camera_id: string };

// biome-ignore format: a table
const cases = (): Record<QueryToolName, [args: object, summary: RegExp]> => ({
  get_earthquakes: [{}, /^[1-9]\d* earthquakes of M2.5\+ .* worldwide; strongest M\d/],
  get_active_fires: [{ area: earth }, /^[1-9]\d* fire detections/],
  get_recent_launches: [{}, /^[1-9]\d* launches in the last 30 days; latest /],
  aircraft_in_area: [{ area: america, military: true }, /^[1-9]\d* military aircraft/],
  find_aircraft: [{ icao24: known.icao24 }, /^Found 1 aircraft/],
  get_aircraft_track: [{ icao24: known.icao24 }, /^[1-9]\d* positions? for /],
  get_aircraft_info: [{ icao24: known.icao24, callsign: known.callsign }, /^(Aircraft \w+ is|No type).*; (flight \w+ flies|no route)/],
  vessels_in_area: [{ area: earth, type: 'tanker' }, /^[1-9]\d* tanker vessels/],
  find_vessel: [{ mmsi: known.mmsi }, /^Found 1 vessel/],
  get_vessel_track: [{ mmsi: known.mmsi }, /^[1-9]\d* positions? for /],
  next_satellite_pass: [{ location, hours: 72 }, /^ISS .* next rises over /],
  satellites_overhead: [{ location, group: 'gps-ops' }, /^[1-9]\d* satellites from the gps-ops group/],
  find_cctv_cameras: [{ area }, /^[1-9]\d* public cameras/],
  get_cctv_snapshot: [{ camera_id: known.camera_id }, /^Current view from .* in Austin/],
  find_alpr_cameras: [{ area }, /^[1-9]\d* license plate reader cameras/],
  find_radio_stations: [{ area: america, query: 'English' }, /^[1-9]\d* radio stations matching/],
  search_places: [{ query: 'Austin', area }, /^[1-9]\d* places? matching/],
  places_nearby: [{ location, radius_m: 999.6 }, /^[1-9]\d* places? within 1000 m/],
  plan_route: [{ from: location, to: { lat: 30.29, lon: -97.72 }, mode: 'drive' }, /^Drive from .*: [345]\.\d km/],
  get_bike_share: [{ area }, /^[1-9]\d* bike-share stations .* with [1-9]/],
  get_transit_vehicles: [{ area }, /^[1-9]\d* transit vehicles/],
  get_traffic_flow: [{ area }, /: \d+% of free-flow speed/],
  get_weather: [{ location: { place: 'Austin' } }, /^Weather at Austin.*°C, wind \d/],
  get_weather_map: [{ map: 'radar', area }, / at 20.* over 3 km around/],
  get_wind: [{ location }, /: \d+ km\/h( from the [NESW]+|, calm)\.$/],
  get_recent_imagery: [{ area }, /^Most recent image of /],
  find_submarine_cables: [{ area: america }, /^[1-9]\d* submarine cables .* landing points \(from a small sample/],
  find_infrastructure: [{ kind: 'dams', area: earth }, /^[1-9]\d* mapped dams/],
  get_bhote_koshi_flood: [{}, /: 16 evidence records along a 66.5 km .*placeholder pictures.*no witness post/],
  get_regional_brief: [{ location }, /^Travis County, Texas: .*°C.*; [1-9]\d* recent headlines/],
  get_cyclones: [{}, /^[1-9]\d* active tropical cyclones?; strongest /],
  get_fire_perimeters: [{ area: america }, /^[1-9]\d* mapped wildfire perimeter/],
  get_terrain_height: [{ points: [location] }, /^Ground elevation is 1\d\d/],
  find_military_installations: [{ area: region }, /^[1-9]\d* mapped military installations/],
  get_map_features: [{ location, kind: 'administrative_areas' }, /^[1-9]\d* named feature/],
  situation_brief: [{ area }, /Weather at .* earthquakes? .* fire detections? .* aircraft .* vessels .* cyclones /],
  military_awareness: [{ location }, /military aircraft .* aircraft .* vessels .* installations /],
  get_hud_caption: [{ area }, /\w/],
  show_in_zelmora: [{ follow: { kind: 'aircraft', id: known.icao24 } }, /^Open aircraft \w+ in Zelmora: http.*alt=20000/],
  panel_request: [{ key, path: '/api/cyclones' }, /^200 GET /],
});

function hostCatalog(appUrl: string): ToolCatalog {
  const fetchImpl: typeof fetch = (path, init) => fetch(new URL(path as string, appUrl), init);
  return composeCatalog({ tools: coreTools, services: createToolServices({ fetchImpl, appUrl, panelKey: key }) });
}

async function dataOf<Data = { total: number; rows: (typeof known & { id: string })[] }>(
  name: QueryToolName,
  args: object,
) {
  return (await host.call(name, args)).data as Data;
}

const inPage = (name: string, args: object) =>
  page.evaluate(([name, args]) => window.__zelmora!.voiceCommands.runner(name, args), [name, args] as const);

beforeAll(async () => {
  journey = await startJourney({ ...PLACES_KEY, ZLM_FETCH_PACKS: 'on' });
  ({ page } = await journey.open('/#v=2&lat=30.27&lon=-97.74&alt=9000000', { viewport: { width: 480, height: 320 } }));
  await untilReady(page);
  // The host is told the simulated outside addresses as the page is.
  const textContent = await page.locator('#zlm-env').textContent();
  vi.stubGlobal('document', { getElementById: () => ({ textContent }) });
  clientEnvironment();
  vi.unstubAllGlobals();
  host = catalogForSurface(hostCatalog(journey.url), 'mcp', { get_hud_caption: { mcp: true } });
});
afterAll(() => journey?.end());

test('the feeds that gather first have something to ask about', async () => {
  // The server hears ships only once somebody asks, and fetches its packs in the background.
  const ship = await vi.waitFor(async () => (await dataOf('vessels_in_area', { area: earth })).rows[0]!.mmsi, PATIENCE);
  await vi.waitFor(() => dataOf('vessels_in_area', { area }), PATIENCE); // "no ships here" needs a while of listening
  await vi.waitFor(() => dataOf('find_infrastructure', { kind: 'dams', area }), PATIENCE);
  // The simulated Earth builds a town's houses once somebody asks, which takes longer than a place search may.
  await vi.waitFor(() => inPage('places_nearby', { location, radius_m: 1000 }), PATIENCE);
  const cruising = await dataOf('aircraft_in_area', { area: america, min_altitude_m: 9000 });
  const { id, callsign } = cruising.rows.find((row) => row.callsign)!;
  known = { icao24: id, callsign, mmsi: ship, camera_id: (await dataOf('find_cctv_cameras', { area })).rows[0]!.id };
});

test.each(Object.keys(QUERY_TOOLS) as QueryToolName[])('%s answers', async (name) => {
  const [args, summary] = cases()[name];
  const result = TOOL_SURFACES[name]?.voice === false ? await host.call(name, args) : await inPage(name, args);
  expect(result.summary).toMatch(summary);
});

test('counts equal what the feeds hold', async () => {
  const read = async (url: string) => (await fetch(new URL(url, journey.url))).json();
  // Both sides are read again if a feed moves on between the two.
  await vi.waitFor(async () => {
    const { features } = await read(journey.world.settings.EARTHQUAKE_FEED_URL!);
    const strong = features.filter((quake: { properties: { mag: number } }) => quake.properties.mag >= 4);
    expect((await dataOf('get_earthquakes', { min_magnitude: 4 })).total).toBe(strong.length);
    const { states } = await read('/api/flights?lat=30.27&lon=-97.74');
    const near = states.filter(
      (state: number[]) => haversineKm(location.lat, location.lon, state[6]!, state[5]!) <= 250,
    );
    expect((await dataOf('aircraft_in_area', { area: region })).total).toBe(near.length);
    expect((await dataOf('get_active_fires', { area: earth })).total).toBe((await read('/api/firms')).fires.length);
  }, PATIENCE);
});

test("the page refuses nonsense and the host's tools; the panel gets the page's files, but not its keys", async () => {
  await expect(inPage('get_weather', { location: 'here' })).rejects.toThrow('arguments.location must be an object');
  await expect(inPage('panel_request', { key, path: '/' })).rejects.toThrow('Unknown ZLM tool');
  const { body } = await dataOf<{ body: string }>('panel_request', { key, path: '/api/tomtom/status' });
  expect(JSON.parse(new TextDecoder().decode(base64ToBytes(body)))).toMatchObject({ hasKey: true });
  await expect(host.call('panel_request', { key, path: '/api//setup/keys' })).rejects.toThrow('is not available');
});

test('the analyst counts within a named boundary, and narrows its answer', async () => {
  await inPage('set_layer_visibility', { layerId: 'earthquakes', enabled: true });
  const ask = (args: object) => inPage('analyst_query', { layers: ['earthquakes'], ...args });
  await expect.poll(() => ask({ scope: { kind: 'anywhere' } }), PATIENCE).toMatchObject({ ok: true });
  const texas = await ask({ followUp: true, scope: { kind: 'region', name: 'Texas' } });
  // The simulated Earth has no fault there.
  expect(texas).toMatchObject({ count: 0, scopeLabel: 'over Texas', coverage: { followUp: true } });
});

test('without its key, a tool says so', async () => {
  const server = await startServerOver(journey.world, { AISSTREAM_API_KEY: '', FIRMS_MAP_KEY: '', TOMTOM_API_KEY: '' });
  const catalog = hostCatalog(server.url);
  for (const name of [
    'get_active_fires',
    'get_traffic_flow',
    'search_places',
    'places_nearby',
    'vessels_in_area',
    'find_vessel',
  ] as const) {
    await expect
      .soft(catalog.call(name, cases()[name][0]), name)
      .rejects.toMatchObject({ code: 'unavailable', message: expect.stringMatching(/key/i) });
  }
  await server.close();
});

test('with every feed dead, no tool answers that there is nothing', async () => {
  await page.close();
  for (const { name } of WORLD_SERVICES) journey.world.setFault(name, { kind: 'refuse', status: 500 });
  const server = await startServerOver(journey.world, PLACES_KEY);
  const catalog = hostCatalog(server.url);
  const answers: Record<string, string> = {};
  for (const [name, [args]] of Object.entries(cases())) {
    await catalog.call(name, args).then(
      ({ summary }) => (answers[name] = summary),
      () => {},
    );
  }
  await server.close();
  expect(answers).toEqual({
    situation_brief: expect.stringMatching(/: no section answered\.$/),
    military_awareness: expect.stringMatching(/: no section answered\.$/),
    get_regional_brief: expect.stringMatching(/no current weather; headlines are unavailable\.$/),
    // These need no feed.
    find_submarine_cables: expect.stringMatching(cases().find_submarine_cables[1]),
    get_bhote_koshi_flood: expect.stringMatching(cases().get_bhote_koshi_flood[1]),
    panel_request: expect.stringMatching(cases().panel_request[1]),
  });
});
