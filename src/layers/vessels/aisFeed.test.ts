import { Cartesian3, Cartographic } from '@cesium/engine';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { normalizeFeedState } from '../../data/feedState.ts';
import type { Circle } from '../../data/loadedArea.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { AisFeed } from './aisFeed.ts';
import { type AisQueryArea, aisQueryAreaChanged, joinAreas, readAisQueryArea } from './queryArea.ts';
import { createTestServer, HEARD_AT_MS, vesselRow } from './testing/testVessels.ts';
import { VesselStore } from './vesselStore.ts';

beforeEach(() => {
  vi.useFakeTimers({
    now: HEARD_AT_MS,
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

function setUp() {
  const { server, source } = createTestServer();
  const now = () => Date.now();
  const store = new VesselStore({ now });
  const view = { area: null as AisQueryArea, subject: null as Circle | null };
  const feed = new AisFeed({
    source,
    maxRows: 500,
    now,
    countRecords: () => store.all.length,
    applySnapshot: ({ records, complete }, areas) =>
      store.reconcile(
        records,
        { complete, areas, selectedRecord: store.byMmsi.get('211000001') },
        { add() {}, updated() {}, remove() {} },
      ),
  });
  const end = feed.beginSession(() => joinAreas(view.area, view.subject));
  async function poll(body: object, status = 200) {
    Object.assign(server, { body, status });
    await feed.loadLivePositions();
    return feed.getStats();
  }
  return { server, store, view, feed, end, poll };
}

const rows = [vesselRow(0)];
const connecting = { status: 'connecting', refreshing: true, lastMessageAt: null };

test.each([
  [{ rows }, 200, 'nominal', null],
  [{}, 200, 'nominal', null],
  [{ rows: [...rows, ...rows, { mmsi: '1', lat: 91, lon: 0 }] }, 200, 'partial', null],
  [connecting, 200, 'loading', null],
  [{ rows, status: 'stale', silentForMs: 42_400 }, 200, 'stale', 'feed silent 42s — no AIS data'],
  [{ rows, status: 'down', reconnectAttempt: 4 }, 200, 'degraded', 'feed down — retrying slowly (attempt 4)'],
  [{ status: 'reconnecting' }, 200, 'unavailable', 'reconnecting to feed…'],
  [{ status: 'missing-key' }, 503, 'unavailable', 'AISSTREAM_API_KEY not set'],
  [{ status: 'auth-failed' }, 401, 'unavailable', 'API key rejected — check AISSTREAM_API_KEY'],
  [{ rows: null }, 200, 'unavailable', 'Malformed vessel response'],
])('answer %# gives the row its state and text, and the feed recovers', async (body, status, state, error) => {
  const { poll } = setUp();
  const stats = await poll(body, status);
  expect([normalizeFeedState(stats), stats.error]).toEqual([state, error]);
  expect(normalizeFeedState(await poll({ rows }))).toBe('nominal');
});

test('asks every 5 s until the first ships come, and gives up after 30 s', async () => {
  const [lucky, unlucky] = [setUp(), setUp()];
  await Promise.all([lucky.poll(connecting), unlucky.poll(connecting)]);
  lucky.server.body = { rows };
  await vi.advanceTimersByTimeAsync(50_000);
  expect([lucky.server.asked.length, lucky.feed.getStats()]).toMatchObject([2, { count: 1, loading: false }]);
  expect(unlucky.feed.getStats()).toMatchObject({ status: 'unavailable', error: 'awaiting first AIS message…' });
});

test('looks at the camera again when a request ends, and drops an answer that comes after the end', async () => {
  const { server, view, feed, end, poll } = setUp();
  const first = poll({ rows });
  view.area = { lat: 54, lon: 7, radiusKm: 10 };
  feed.refreshIfMoved();
  server.body = { rows: [vesselRow(2), vesselRow(3)] };
  server.gate = new Promise((resolve) => setTimeout(resolve, 1000));
  await first;
  expect(server.asked).toEqual(['?maxRows=500', '?maxRows=500&lat=54.00000&lon=7.00000&radius_km=10.0']);
  end();
  await vi.advanceTimersByTimeAsync(1000);
  expect(feed.getStats()).toMatchObject({ count: 1, error: null, loading: false });
});

test.each<[string, AisQueryArea, string[], number]>([
  ['in another sea', { lat: -34, lon: 18, radiusKm: 100 }, ['54.0', '-34.0'], 2],
  ['close by', { lat: 54.1, lon: 7, radiusKm: 10 }, ['54.0'], 1],
  ['from space', null, ['54.0', 'world'], 1],
])('loads the ships round the subject while the camera looks %s', async (_, area, asked, parts) => {
  const { server, view, feed, poll } = setUp();
  Object.assign(view, { area, subject: { lat: 54, lon: 7, radiusKm: 350 } });
  expect(feed.getLoadedArea().parts).toEqual([]);
  await poll({ rows: [vesselRow(0), vesselRow(1)] });
  const latitudes = server.asked.map((query) => new URLSearchParams(query).get('lat'));
  expect(latitudes.map((lat) => (lat ? Number(lat).toFixed(1) : 'world'))).toEqual(asked);
  expect(feed.getStats().count).toBe(2);
  const loaded = feed.getLoadedArea().parts;
  expect(loaded === 'world' ? 1 : loaded.length).toBe(parts);

  // As many ships as a request may bring: there may be more.
  await poll({ rows: Array.from({ length: 500 }, (__, index) => vesselRow(index)) });
  expect(feed.getLoadedArea().parts).toEqual([]);
});

test('a vessel that is left out goes at once, after five minutes of incomplete answers, or if selected with the fourth', async () => {
  const { store, poll } = setUp();
  const held = () => store.all.map(({ name }) => name.at(-1)).join('');
  await poll({ rows: [0, 2].map((index) => vesselRow(index)) });
  vi.setSystemTime(HEARD_AT_MS + 299_000);
  await poll({ rows, refreshing: true });
  expect(held()).toBe('02');
  vi.setSystemTime(HEARD_AT_MS + 300_000);
  await poll({ rows: [0, 1, 3].map((index) => vesselRow(index)), refreshing: true });
  const history = [held()];
  for (let round = 0; round < 4; round++) history.push(await poll({ rows }).then(held));
  expect(history).toEqual(['013', '01', '01', '01', '0']);
});

test('a selected vessel stays while the ships of another sea are asked for, and is stale after five minutes', async () => {
  const { store, view, poll } = setUp();
  await poll({ rows: [vesselRow(1)] });
  view.area = { lat: -34, lon: 18, radiusKm: 100 };
  const missed = [];
  for (const seconds of [3, 6, 9, 12, 300]) {
    vi.setSystemTime(HEARD_AT_MS + seconds * 1_000);
    await poll({ rows });
    missed.push(store.byMmsi.get('211000001')?.missedRefreshes);
  }
  expect(missed).toEqual([0, 0, 0, 0, 1]);
});

test('asks for the ships from the middle of a tilted picture back to the camera', () => {
  const camera = {
    positionCartographic: Cartographic.fromDegrees(7, 54, 20_000),
    pickEllipsoid: () => Cartesian3.fromDegrees(7, 54.9),
  };
  const area = readAisQueryArea({ camera, canvas: {} } as unknown as GlobeViewer);
  expect([area?.lat, area?.radiusKm].map((value) => value?.toFixed(1))).toEqual(['54.9', '120.1']);
});

test.each([
  [{ lon: -179.95 }, false],
  [{ lon: -179.7 }, true],
  [{ radiusKm: 120 }, false],
  [{ radiusKm: 125 }, true],
])('an area at the antimeridian changed by %o is another: %s', (change, changed) => {
  const area = { lat: 0, lon: 179.95, radiusKm: 100 };
  expect(aisQueryAreaChanged(area, { ...area, ...change })).toBe(changed);
});
