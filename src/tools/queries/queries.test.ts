/** What the simulated Earth doesn't show: stale and partial feeds, and figures that can be checked by hand. */
import { expect, test } from 'vitest';
import { coreTools } from './coreTools.ts';
import { createTestCatalog } from './testing/testCatalog.ts';

const area = { bbox: [-1, -1, 1, 1] };
const NOW = 1_800_000_000_000;
const state = (id: string, lon: number, altitudeM: number | null) => [
  id,
  'TEST1 ',
  'Chile',
  NOW / 1000,
  NOW / 1000,
  lon,
  0,
  altitudeM,
  false,
  200,
  90,
  0,
  null,
  altitudeM,
];
const flights = (ageMs: number) => () =>
  Response.json(
    { time: NOW / 1000, states: [state('aaaaaa', 0.5, 9000), state('bbbbbb', 0.1, null), state('cccccc', 5, 9000)] },
    { headers: { 'x-feed-age-ms': String(ageMs) } },
  );

test.each(coreTools.map(({ name }) => name))('%s refuses nonsense before it asks anybody', async (name) => {
  const { call, asked } = createTestCatalog();
  for (const args of [null, { area: 'everywhere', location: 7, limit: -1 }]) {
    await expect(call(name, args)).rejects.toMatchObject({ code: 'invalid_arguments' });
  }
  expect(asked).toEqual([]);
});

test('aircraft are filtered, ranked and capped, and an old picture is marked', async () => {
  const { call } = createTestCatalog({ '/api/flights': flights(600_000) });
  expect(await call('aircraft_in_area', { area, limit: 1 })).toMatchObject({
    summary: '2 aircraft in the requested box (data may be stale).',
    data: { total: 2, truncated: true, rows: [{ id: 'bbbbbb', distance_km: 11.1 }], view: { layers: ['flights'] } },
  });
  expect((await call('aircraft_in_area', { area, min_altitude_m: 1000 })).data).toMatchObject({
    rows: [{ id: 'aaaaaa' }],
  });
  expect(await call('find_aircraft', { icao24: 'CCCCCC' })).toMatchObject({
    summary: 'Found 1 aircraft with icao24 CCCCCC. The military feed did not answer. The civil feed data may be stale.',
    data: { view: { follow: { kind: 'aircraft', id: 'cccccc' } } },
  });
});

test('a long track is thinned and keeps both ends; an unknown aircraft has none', async () => {
  const path = Array.from({ length: 450 }, (_, i) => [NOW / 1000 + i, 0, i / 100, 100, 0, false]);
  const { call } = createTestCatalog({
    '/api/flights/track': (url) => (url.search.includes('aaaaaa') ? { path } : new Response(null, { status: 404 })),
  });
  expect((await call('get_aircraft_track', { icao24: 'aaaaaa' })).data).toMatchObject({
    total: 450,
    returned: 200,
    view: { camera: { lon: 4.49 } },
  });
  expect((await call('get_aircraft_track', { icao24: 'bbbbbb' })).summary).toBe(
    'No recent track is available for bbbbbb.',
  );
});

test('a silent AIS service is no empty sea, and type codes are matched by their names', async () => {
  const body = {
    status: 'live',
    lastMessageAt: NOW,
    newestPositionAt: NOW,
    rows: [{ mmsi: '123456789', lat: 0, lon: 0, type: '80' }],
  };
  const { call } = createTestCatalog({ '/api/vessels': body });
  const ask = () => call('vessels_in_area', { area, type: 'Tanker' });
  expect((await ask()).summary).toBe('1 Tanker vessel in the requested box.');
  body.status = 'down';
  expect((await ask()).summary).toContain('(data may be stale)');
  body.rows = [];
  await expect(ask()).rejects.toMatchObject({ code: 'unavailable' });
  body.status = 'live';
  expect((await ask()).summary).toBe('0 Tanker vessels in the requested box.');
});

test('no fire perimeters are found without a word on where the source looks', async () => {
  const { call } = createTestCatalog({ '/api/fire-perimeters': { rows: [] } });
  expect((await call('get_fire_perimeters', { area })).summary).toBe(
    '0 mapped wildfire perimeters in the requested box (the source covers the United States only).',
  );
});

test('a brief marks each section, and the caption is told how its feeds stand', async () => {
  let told: unknown;
  const { call } = createTestCatalog(
    {
      '/api/flights': flights(600_000),
      '/api/firms': { fetchedAt: NOW, stale: false, sources: [{ source: 'N21', ok: false }], fires: [] },
      '/api/openai/hud-summary': (_url, init) => {
        told = JSON.parse(init!.body as string).enabledLayers.map(({ feedState }: { feedState: string }) => feedState);
        return { summary: 'Quiet.' };
      },
    },
    { cyclones: null },
  );
  expect(await call('situation_brief', { area })).toMatchObject({
    summary:
      'Situation in the requested box: 0 fire detections in the requested box in the last 24 hours (no data from N21). 2 aircraft in the requested box (data may be stale).',
    data: {
      sections: {
        weather: { reason: 'unavailable right now' },
        vessels: { unavailable: true, reason: 'Vessels HTTP 502' },
      },
    },
  });
  await call('get_hud_caption', { area });
  expect(told).toEqual(['unavailable', 'unavailable', 'degraded', 'stale', 'unavailable']);
});

test('the speed of a road category is that of its measured length', async () => {
  const road = (lat: number, level: number, closure = false) => ({
    coords: [
      [0, lat],
      [0.09, lat],
    ],
    level,
    closure,
    roadCategory: 'primary',
  });
  const traffic = {
    getStatus: async () => ({ hasKey: true }),
    async fetchFlowDetail(_box: unknown, { zoom }: { zoom: number }) {
      if (zoom > 10) throw Object.assign(new Error('Too wide'), { code: 'TILE_VIEW_TOO_WIDE' });
      return { partial: true, segments: [road(0, 0.8), road(0.1, 0, true), road(0.2, Number.NaN)] };
    },
  };
  expect(await createTestCatalog({}, { traffic }).call('get_traffic_flow', { area })).toMatchObject({
    summary:
      'Traffic in the requested box: 40% of free-flow speed on average; 10 km congested of 20 km measured; 10 km closed. Some map tiles did not load, so these figures are partial.',
    data: { by_category: [{ category: 'primary', road_km: 30, speed_pct_of_free_flow: 40 }] },
  });
});

test('transit reads the three nearest feeds and says what it lacks', async () => {
  const feeds = ['a', 'b', 'c', 'd'].map((id, i) => ({
    id,
    name: id,
    center: { lat: 0, lon: i / 10 },
    loadRadiusKm: 10,
  }));
  const bus = (id: string, ageS: number) => ({ id, lat: 0, lon: 0, label: 'Red', timestamp: NOW / 1000 - ageS });
  const { call } = createTestCatalog(
    {
      '/api/transit/feeds': { feeds },
      '/api/transit/vehicles/a': { fetchedAt: NOW, vehicles: [bus('1', 5), bus('2', 660)] },
      '/api/transit/vehicles/b': { fetchedAt: NOW - 100_000, vehicles: [] },
    },
    { clock: { now: () => NOW } },
  );
  expect(await call('get_transit_vehicles', { area, route: 'red' })).toMatchObject({
    summary:
      '1 transit vehicle on route red in the requested box (1 feed unavailable; 1 feed stale; positions may be out of date; 1 more not searched: d; use a smaller area).',
    data: {
      expired_positions_dropped: 1,
      feeds: [{ status: 'current' }, { status: 'stale' }, { status: 'unavailable' }],
    },
  });
});

test('a rate limit says when to try again, and only a real "no route" blames the arguments', async () => {
  const ends = { from: { lat: 0, lon: 0 }, to: { lat: 1, lon: 1 } };
  const planWith = (status: number) =>
    createTestCatalog({
      '/api/route': Response.json({ ok: false }, { status, headers: { 'retry-after': '30' } }),
    }).call('plan_route', ends);
  await expect(planWith(429)).rejects.toMatchObject({ code: 'retry_later', retryAfterSeconds: 30 });
  await expect(planWith(200)).rejects.toMatchObject({
    code: 'invalid_arguments',
    message: expect.stringContaining('no route found'),
  });
  await expect(planWith(502)).rejects.toThrow('Routing HTTP 502');
});

test('a view is framed, changed in part, or found by its aircraft', async () => {
  const { call } = createTestCatalog({ '/api/flights': flights(0) });
  const show = async (args: object) =>
    ((await call('show_in_zelmora', args)).data as { view: { camera: { lon: number } } }).view;
  const tilted = await show({ area, camera: { pitch_deg: -30, heading_deg: 90 }, layers: ['wind'] });
  expect(tilted.camera).toMatchObject({ lat: 0, lon: expect.closeTo(-4.45, 1) });
  expect(await show({ view: tilted, style: 'thermal' })).toEqual({ ...tilted, style: 'thermal' });
  expect(await show({ follow: { kind: 'aircraft', id: 'cccccc' } })).toMatchObject({
    camera: { lon: 5, altitude_m: 20_000 },
    layers: ['flights'],
  });
  await expect(show({ follow: { kind: 'satellite', id: '25544' } })).rejects.toThrow('25544 is not reported now');
  await expect(show({ view: { ...tilted, style: 'loud' } })).rejects.toMatchObject({ code: 'invalid_arguments' });
});
