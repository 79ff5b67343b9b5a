import { expect, test } from 'vitest';
import { createTestContext } from '../../layers/globalContext/testing/testContext.ts';
import { createTestAnalyst } from './testing/testAnalyst.ts';

const plane = (id: string, lon: number, altitudeM: number | null, more = {}) => ({
  id,
  icao24: id,
  lat: 0,
  lon,
  altitudeM,
  aircraftClass: 'helicopter',
  ...more,
});
const flights = [
  plane('d', 0.3, null),
  plane('c', 0.2, 9000, { callsign: 'SAS1', onGround: false }),
  plane('b', 1.2, 9000, { callsign: 'KLM2' }),
  plane('a', 0.1, 3000, { onGround: true }),
  plane('far', 5, 11_000),
];
const where = (field: string, op: string, value: unknown) => ({ filters: [{ field, op, value }] });
const listing = (...ids: string[]) => ({ items: ids.map((id) => ({ id })) });
const anywhere = { scope: { kind: 'anywhere' } };

test.each([
  [{}, { count: 4, complete: true, scopeLabel: 'in view', coverage: { scope: 'view:160km' } }],
  [
    { ...anywhere, layers: ['flights', 'flights'], limit: -3 },
    { count: 5, listed: 1 },
  ],
  [where('altitudeM (feet)', 'gt', ' 1e4 '), listing('c', 'b')],
  [where('altitudeM', 'neq', 9000), listing('a')],
  [where('callsign', 'neq', 'sas1'), listing('b')],
  [where('callsign', 'contains', 'lm'), listing('b')],
  [where('callsign', 'contains', 'UAE'), { count: 0, complete: true }],
  [where('aircraftClass', 'eq', 'chopper'), { code: 'BAD_VALUE', allowed: ['helicopter'] }],
  [where('onGround', 'eq', false), listing('c')],
  [
    { sortBy: 'altitudeM' },
    { sortedBy: 'altitudeM', ...listing('b', 'c', 'a', 'd'), summary: { altitudeMMin: 3000, altitudeMMax: 9000 } },
  ],
  [{ sortBy: 'altitudeM', sortDir: 'asc', limit: 2 }, listing('a', 'b')],
  [{ scope: { kind: 'radius', km: 25 }, sortBy: 'distance' }, { items: [{ id: 'a', distanceKm: 11.1 }, { id: 'c' }] }],
  [{ scope: { kind: 'region', name: 'east' } }, { ...listing('b', 'far'), scopeLabel: 'over Eastland' }],
  [
    { layers: ['flights', 'military'] },
    { partial: true, unanswered: ['military'], display: { caveat: 'military off' } },
  ],
  [
    { layers: ['military', 'transit'] },
    { code: 'LAYER_OFF', error: 'military, transit are off. Offer to turn it on.' },
  ],
  [
    { layers: ['wind'] },
    { code: 'UNSUPPORTED_LAYER', error: expect.stringContaining('wind (map overlay; no countable records)') },
  ],
  [{ layers: ['constructor'] }, { code: 'UNSUPPORTED_LAYER' }],
  [{ followUp: true }, { code: 'NO_RESULT_CONTEXT' }],
  [{ scope: 'here' }, { code: 'UNKNOWN_SCOPE' }],
  [{ scope: { kind: 'radius', name: 'Oslo' } }, { code: 'BAD_SCOPE' }],
  [
    { scope: { kind: 'region', name: 'Oz' } },
    { code: 'REGION_UNRESOLVED', coverage: { scope: 'region:Oz:unresolved' } },
  ],
  [where('ageHours', 'lt', 1), { code: 'UNKNOWN_FIELD' }],
  [{ filters: [null] }, { code: 'UNKNOWN_FIELD' }],
  [where('callsign', 'gt', 'a'), { code: 'BAD_OPERATOR' }],
  [where('onGround', 'eq', 'true'), { code: 'BAD_VALUE', error: 'onGround expects true or false.' }],
  [where('altitudeM (kn)', 'gt', 1), { code: 'BAD_UNIT', expected: 'm' }],
  [{ sortDir: 'up' }, { code: 'BAD_SORT' }],
])('%j', async (args, result) => expect(await createTestAnalyst({ flights }).ask(args)).toMatchObject(result));

test('records are dated by their time field', async () => {
  const earthquakes = [0.5, 3].map((hours) => ({
    id: `${hours}`,
    lat: 0,
    lon: 0,
    timeMs: Date.now() - hours * 3_600_000,
  }));
  expect(
    await createTestAnalyst({ earthquakes }).ask({ layers: ['earthquakes'], ...where('ageHours (min)', 'lt', 60) }),
  ).toMatchObject({
    items: [{ ageHours: 0.5, time: new Date(earthquakes[0]!.timeMs).toISOString() }],
    display: { window: 'last 24 h' },
  });
});

test('no records means none only when the feed has answered', async () => {
  const stats = { flights: {} };
  const { ask, enabledAt } = createTestAnalyst({ flights: [] }, { stats });
  expect(await ask({})).toMatchObject({ ok: true, count: 0 });
  stats.flights = { error: 'Flights HTTP 502' };
  expect(await ask({})).toMatchObject({ code: 'FEED_UNAVAILABLE' });
  enabledAt.set('flights', Date.now());
  expect(await ask({})).toMatchObject({ code: 'FEED_UNAVAILABLE' });
  stats.flights = {};
  expect(await ask({})).toMatchObject({ code: 'NOT_READY' });
});

test.each([
  [['flights'], { count: 0, feedState: 'stale' }],
  [['flights', 'military'], { count: 0, partial: true }],
])('a word that nobody knows hides no trouble of %j', async (layers, result) => {
  const { ask } = createTestAnalyst({ flights }, { stats: { flights: { stale: layers.length === 1 } } });
  expect(await ask({ layers, ...where('aircraftClass', 'eq', 'chopper') })).toMatchObject(result);
});

const LONDON = { parts: [{ lat: 0, lon: 0, radiusKm: 50 }], hint: 'Ships load around the view' };

test.each([
  [
    { kind: 'radius', km: 30 },
    { count: 2, complete: true },
  ],
  [
    { kind: 'view' },
    { count: 2, complete: false, display: { caveat: 'ais-live-vessels: Ships load around the view' } },
  ],
  [
    { kind: 'region', name: 'east' },
    { code: 'NOT_COVERED', complete: false, error: expect.stringContaining('Ships load') },
  ],
  [{ kind: 'radius', km: 30, center: { lat: 0, lon: -0.2 } }, { code: 'NOT_COVERED' }],
  [
    { kind: 'radius', km: 1, center: { lat: 0, lon: -0.2 } },
    { count: 0, complete: true },
  ],
])('ships that are loaded around one city, asked for in %j', async (scope, result) => {
  const ships = { 'ais-live-vessels': [plane('a', 0.1, 0), plane('b', 0.2, 0)] };
  const { ask } = createTestAnalyst(ships, { areas: { 'ais-live-vessels': LONDON } });
  expect(await ask({ layers: ['ais-live-vessels'], scope })).toMatchObject(result);
});

test('no fire perimeters are found without a word on where the source looks', async () => {
  const { ask } = createTestAnalyst({ 'fire-perimeters': [] });
  expect(await ask({ layers: ['fire-perimeters'], scope: { kind: 'region', name: 'east' } })).toMatchObject({
    count: 0,
    display: { caveat: 'fire-perimeters: the source covers the United States only' },
  });
});

test('a region is known where neighbouring boxes hold it only together', async () => {
  const parts = [0, 5].map((west) => ({ south: -2, west, north: 2, east: west + 5 }));
  const { ask } = createTestAnalyst({ flights: [] }, { areas: { flights: { parts } } });
  expect(await ask({ scope: { kind: 'region', name: 'east' } })).toMatchObject({ count: 0, complete: true });
});

test('a filter by what is known of nearly none is refused, and of some is told', async () => {
  const fleet = (known: number) =>
    Array.from({ length: 40 }, (_, i) => plane(`${i}`, 0, 9000, { routeDestination: i < known ? 'JFK' : null }));
  const toJfk = (known: number) =>
    createTestAnalyst({ flights: fleet(known) }).ask(where('routeDestination', 'eq', 'JFK'));
  expect(await toJfk(2)).toMatchObject({ code: 'VALUES_UNKNOWN', error: expect.stringContaining('for 38 of 40') });
  expect(await toJfk(30)).toMatchObject({
    count: 30,
    complete: false,
    display: { caveat: 'route destination unknown for 10 of 40' },
  });
  expect(await toJfk(40)).toMatchObject({ count: 40, complete: true });
});

test('a count over part of the records is a lower bound', async () => {
  expect(await createTestAnalyst({ flights }, { cap: 3 }).ask(anywhere)).toMatchObject({
    count: 3,
    complete: false,
    display: { caveat: 'counted 3 of 5 loaded records' },
  });
});

test('follow-ups narrow all that matched, and neither a refusal nor a superseded query disturbs them', async () => {
  const { ask, engine } = createTestAnalyst({ flights });
  await ask({ limit: 1 });
  expect(await ask({ followUp: true, layers: ['military'] })).toMatchObject({ code: 'FOLLOW_UP_MISMATCH' });
  expect(await ask(anywhere, () => false)).toMatchObject({ code: 'CANCELLED', cancelled: true });
  expect(await ask({ followUp: true, ...where('altitudeM', 'gte', 9000) })).toMatchObject({
    count: 2,
    scopeLabel: 'in view',
  });
  expect(await ask({ followUp: true, scope: { kind: 'region', name: 'east' } })).toMatchObject(listing('b'));
  engine.reset();
  expect(await ask({ followUp: true })).toMatchObject({ code: 'NO_RESULT_CONTEXT' });
});

test('a long scan lets other work run, and stops when it is superseded', async () => {
  let isCurrent = true;
  const { ask } = createTestAnalyst({ flights: Array.from({ length: 50_000 }, () => flights[0]!) });
  expect(await ask({})).toMatchObject({ count: 50_000 });
  setTimeout(() => (isCurrent = false));
  expect(await ask({}, () => isCurrent)).toMatchObject({ code: 'CANCELLED' });
});

test("the Contacts panel's own question gets the panel's answer, but never at the cost of the ships", async () => {
  const fleets = { flights: { me: 0, near: 100, far: 400 }, military: {}, 'ais-live-vessels': { ship: 50 } };
  const { context, layers, enable } = createTestContext(fleets);
  await enable();
  layers.flights!.trackById!('me');
  const records = Object.entries(fleets).map(([key, fleet]) => [
    key,
    Object.entries(fleet).map(([id, km]) => plane(id, km / 111.32, 1)),
  ]);
  const { ask } = createTestAnalyst(Object.fromEntries(records), { context });

  expect(await ask({ layers: ['flights'], scope: { kind: 'radius' } })).toMatchObject({
    ...listing('near'),
    window: { aircraft: 1 },
    coverage: { scope: 'window:250km@me' },
  });
  expect(await ask({ followUp: true, sortBy: 'distance' })).toMatchObject({
    items: [{ distanceKm: 100 }],
    scopeLabel: 'within 250 km of me',
  });
  expect(await ask({ layers: ['flights', 'ais-live-vessels'], scope: { kind: 'radius', km: 250 } })).toMatchObject({
    ...listing('me', 'near', 'ship'),
    centeredOn: 'me',
    countsReconciliation: expect.stringContaining('its window holds 1 aircraft within 250 km of me'),
  });
});
