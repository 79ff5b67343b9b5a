import { expect, test, vi } from 'vitest';
import type { StateVector } from '../../../../contract/flights.ts';
import { createFlightsSource } from './flightsSource.ts';
import { createMilitarySource } from './militarySource.ts';

const NOW = 1_769_860_800_000;
const row = (id: string, lat: unknown = 51.5): StateVector =>
  // biome-ignore format: one row of the feed
  [id, 'BAW12 ', 'United Kingdom', NOW / 1000 - 7, NOW / 1000 - 2, -0.4, lat as number, 3048, false, 120, 270, 5, null, 3100, null, null, null, 4];

function sourcesAnswering(body: unknown, init?: ResponseInit) {
  const fetchImpl = vi.fn<typeof fetch>(async () =>
    typeof body === 'string' ? new Response(body, init) : Response.json(body, init),
  );
  const options = { fetchImpl, now: () => NOW };
  return { fetchImpl, flights: createFlightsSource(options), military: createMilitarySource(options) };
}

test('flights: good rows once each, with the age of the snapshot', async () => {
  const body = { time: NOW / 1000 - 121, states: [row('ABC123'), row('abc123'), row('def456', '51.5'), null] };
  const headers = {
    'x-flight-source': 'OpenSky Network',
    'x-flight-coverage': 'regional fallback',
    'x-flight-trouble': 'OpenSky does not answer',
  };
  const { flights, fetchImpl } = sourcesAnswering(body, { headers });
  const snapshot = await flights.getSnapshot({ latitude: 51.47, longitude: -0.4543 }, {});
  expect(fetchImpl.mock.calls[0]![0]).toBe('/api/flights?lat=51.4700&lon=-0.4543');
  expect(snapshot).toMatchObject({
    complete: false,
    rejectedCount: 3,
    stale: true,
    freshness: 'stale',
    ageMs: 121_000,
  });
  expect(snapshot).toMatchObject({
    source: 'OpenSky Network',
    coverage: 'regional fallback',
    region: { lat: 51.47, lon: -0.4543, radiusKm: 420 },
    reason: 'OpenSky does not answer',
  });
  expect(snapshot.records).toHaveLength(1);
  expect(snapshot.records[0]).toMatchObject({ id: 'abc123', callsign: 'BAW12', positionTimeMs: NOW - 7_000 });

  const fastClock = sourcesAnswering(body, { headers: { 'x-feed-age-ms': '9000' } });
  expect(await fastClock.flights.getSnapshot({}, {})).toMatchObject({ ageMs: 9_000, freshness: 'current' });

  const good = { time: NOW / 1000, states: [row('abc123')] };
  const isComplete = async (init?: ResponseInit) =>
    (await sourcesAnswering(good, init).flights.getSnapshot({}, {})).complete;
  expect([await isComplete(), await isComplete({ headers })]).toEqual([true, false]);

  const empty = sourcesAnswering({ time: null, states: [] });
  expect(await empty.flights.getSnapshot({ latitude: 51.47 }, {})).toMatchObject({
    complete: true,
    freshness: 'unknown',
  });
  expect(empty.fetchImpl.mock.calls[0]![0]).toBe('/api/flights');
});

test.each<[string, unknown, ResponseInit, object]>([
  ['no list', {}, {}, { code: 'malformed', message: 'Malformed OpenSky response' }],
  ['no JSON', '<html>', {}, { code: 'malformed', message: 'Malformed OpenSky response' }],
  ['no usable row', { states: [[]] }, {}, { code: 'malformed', message: 'Malformed OpenSky aircraft rows' }],
  ['credits used up', {}, { status: 429 }, { message: 'OpenSky rate limited (anonymous)', retryAfterMs: 45_000 }],
  [
    'account limited',
    {},
    { status: 429, headers: { 'x-opensky-auth-mode-used': 'oauth' } },
    { message: 'Flights rate limited' },
  ],
  [
    'unknown refusal',
    {},
    { status: 401, headers: { 'x-opensky-auth-reason': 'oauth_x' } },
    { message: 'OpenSky auth invalid' },
  ],
  ['key needed', {}, { status: 403, headers: { 'x-opensky-auth': 'ANON' } }, { message: 'OpenSky auth required' }],
  [
    'OpenSky hangs',
    { error: 'OpenSky did not answer in time.' },
    { status: 504 },
    { message: 'Flights HTTP 504 · OpenSky did not answer in time' },
  ],
  ['server down', {}, { status: 502 }, { code: 'unavailable', message: 'Flights HTTP 502', retryAfterMs: 20_000 }],
])('flights say what is wrong: %s', async (_, body, init, error) => {
  await expect(sourcesAnswering(body, init).flights.getSnapshot({}, {})).rejects.toMatchObject(error);
});

test('a lost network is a failure, a cancelled request is none', async () => {
  const fetchImpl = () => Promise.reject(new TypeError('Failed to fetch'));
  const flights = createFlightsSource({ fetchImpl });
  await expect(flights.getSnapshot({}, {})).rejects.toMatchObject({ message: 'Flights network error', status: null });
  const caller = new AbortController();
  const answer = flights.getSnapshot({}, { signal: caller.signal });
  caller.abort(new Error('left'));
  await expect(answer).rejects.toThrow('left');
});

test('military: units, times and identities of readsb', async () => {
  const ac = [
    { hex: 'AE01CE', lat: '51.5', lon: 0, alt_baro: 1000, gs: 100, seen_pos: 3, seen: 1, t: 'K35R', r: '58-0034' },
    { hex: 'ae01cf', lat: 51, lon: 0, alt_baro: 'Ground' },
    { lat: 1, lon: 1 },
  ];
  const { military } = sourcesAnswering({ ac }, { headers: { 'x-feed-age-ms': '5000', 'x-feed-cache': 'stale' } });
  const { records, ...snapshot } = await military.getSnapshot({}, {});
  expect(snapshot).toMatchObject({ observedAtMs: NOW - 5_000, freshness: 'current', rejectedCount: 1 });
  expect(records[0]).toMatchObject({ id: 'ae01ce', latitude: 51.5, positionTimeMs: NOW - 8_000, typeCode: 'K35R' });
  expect(records[0]!.baroAltitudeM).toBeCloseTo(304.8);
  expect(records[1]).toMatchObject({ onGround: true, baroAltitudeM: null, contactTimeMs: null });
  expect(await military.getIdentities({}, {})).toEqual(['ae01ce', 'ae01cf']);
});

test('tracks come in two layouts, and nobody is at two places at once', async () => {
  const row = [NOW / 1000, 51, 0, 900, 90, true];
  const flights = sourcesAnswering({ path: [row, [NOW / 1000, 51.001, 0, 900, 90, true], [null, 51, 0], 'x'] }).flights;
  expect((await flights.getTrack('abc123', {})).records).toEqual([
    { latitude: 51, longitude: 0, observedAtMs: NOW, baroAltitudeM: 900, ellipsoidAltitudeM: null, onGround: true },
  ]);
  const trace = [
    [0, 51, 0, 1000],
    [5, 51, 0, 'ground'],
  ];
  const { records } = await sourcesAnswering({ timestamp: NOW / 1000, trace }).military.getTrack('ae01ce', {});
  expect(records.map(({ observedAtMs, onGround }) => [observedAtMs, onGround])).toEqual([
    [NOW, false],
    [NOW + 5_000, true],
  ]);
  expect((await sourcesAnswering({ trace }).military.getTrack('ae01ce', {})).records).toEqual([]);
});
