import { afterEach, expect, test, vi } from 'vitest';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import { createInstallationLoads, installationStatusMessage } from './installationLoads.ts';
import { createInstallationsSource } from './installationsSource.ts';
import { subjectLoadBox } from './loadArea.ts';
import { readNames } from './namesPack.ts';

const NEAR: Bounds = { south: 50, west: 8, north: 50.1, east: 8.1 };
const site = (key: string, lon: number, areaM2: number) =>
  [key, `Fort ${key}`, lon, 50.05, lon, 50, lon, 50.1, 0, areaM2] as const;
const names = readNames({
  release: 'OpenStreetMap',
  snapshots: [],
  classes: ['military_land'],
  records: [site('w1', 175, 1), site('w2', 175.01, 9), site('w3', -175, 5), site('w4', 8.05, 3), site('w5', 8.06, 2)],
});
const way = (id: number, tags: object) => ({
  type: 'way',
  id,
  tags,
  bounds: { minlat: 50, minlon: 8, maxlat: 50.1, maxlon: 8.1 },
});

function setUp(answer: (url: string) => Response) {
  const fetchImpl = vi.fn(async (url: unknown) => answer(String(url)));
  const fetchBounds = vi.fn(async () => ({ tiles: [], loadedTiles: [], partial: false, limited: false as const }));
  const source = createInstallationsSource({ fetchImpl, mapTiles: { fetchBounds }, loadNames: async () => names });
  const view = { box: NEAR, isMoving: false };
  const loads = createInstallationLoads({
    source,
    getArea: () => ({ box: view.box, coverage: { kind: 'viewport' } }),
    isCameraMoving: () => view.isMoving,
    onRecords() {},
  });
  const message = () => installationStatusMessage(loads.state, loads.state.records.length);
  return { source, loads, view, fetchImpl, fetchBounds, message };
}
afterEach(() => void vi.useRealTimers());

test('a wide view shows the largest name of each cell, on both sides of the date line, and asks no server', async () => {
  const { source, fetchImpl } = setUp(() => Response.error());
  const { records, namedInView } = await source.getMappedSites({ south: 40, west: 170, north: 60, east: -170 });
  expect([records.map(({ name }) => name), namedInView, fetchImpl.mock.calls]).toEqual([['Fort w2', 'Fort w3'], 3, []]);
});

test('a close view at rest asks again when the answer is full, drops bad rows, and keeps the names of the wide view', async () => {
  const elements = [
    way(4, { military: 'Barracks' }),
    way(4, { landuse: 'military' }),
    way(6, { military: 'bunker' }),
    null,
  ];
  const { loads, view, fetchImpl, message } = setUp((url) =>
    Response.json(url.endsWith('exact=1') ? { elements } : { elements: [], saturated: true }),
  );
  view.box = { south: 50, west: 7.95, north: 61, east: 8.1 };
  await loads.load();
  expect(loads.state.loadedArea.parts).toEqual([]);
  view.box = NEAR;
  await loads.load();
  expect(loads.state.loadedArea.parts).toEqual([NEAR]);
  expect(loads.state.records.map(({ id, name }) => `${id} ${name}`)).toEqual([
    'osm:way:4 Fort w4',
    'osm:military:w5 Fort w5',
  ]);
  expect(loads.state.records[0]).toMatchObject({ namedArea: true, aliasIds: ['osm:military:w4'] });
  await loads.load();
  expect([loads.state.records[0]!.name, message()]).toEqual(['Fort w4', '2 mapped sites in view']);

  view.isMoving = true;
  fetchImpl.mockClear();
  await loads.load();
  expect([fetchImpl.mock.calls.length, message()]).toEqual([1, '2 mapped sites in view']);
});

test('a camera that never rests lets a load end, unless it has left the place or come closer', async () => {
  const { loads, view } = setUp(() => Response.json({ elements: [] }));
  const ended = loads.load();
  const followTo = (west: number) => {
    view.box = { ...NEAR, west, east: west + 0.1 };
    return loads.follow('');
  };
  expect(followTo(8.02)).toBe(false);
  await ended;
  expect([loads.state.status, followTo(8.02), followTo(8.09)]).toEqual(['empty', true, true]);
  view.box = { ...view.box, north: 50.04 };
  expect(loads.follow('')).toBe(true);
});

test('the row stays calm while one load follows another, also across the date line', async () => {
  const { loads, view } = setUp(() => Response.error());
  view.box = { south: 40, west: 170, north: 60, east: -170 };
  await loads.load();
  view.box = { south: 40, west: 170.5, north: 60, east: -169.5 };
  void loads.load();
  expect(loads.state.status).toBe('ready');
});

test('a server without Overpass is asked once, and map tiles serve from then on', async () => {
  const { source, fetchImpl, fetchBounds } = setUp(() => Response.json({ retryable: false }, { status: 503 }));
  await source.getMappedSites(NEAR);
  expect(await source.getMappedSites(NEAR, { exact: true })).toMatchObject({ source: 'OpenStreetMap tiles' });
  expect([fetchImpl.mock.calls.length, fetchBounds.mock.calls.length]).toEqual([1, 2]);
});

test('an outage is told, and tried again ever more slowly until the layer stops, also while the camera moves', async () => {
  vi.useFakeTimers();
  const { loads, view, message, fetchImpl } = setUp(() =>
    Response.json({ reason: 'timeout', retryAfterMs: 40_000 }, { status: 504 }),
  );
  await loads.load();
  for (const seconds of [40, 80, 160, 240, 240]) {
    view.box = { ...NEAR, west: 8 + seconds / 10_000 };
    expect(loads.follow('')).toBe(true);
    expect(message()).toBe(`Overpass timed out — retrying in ${seconds}s`);
    await vi.advanceTimersByTimeAsync(seconds * 1_000);
  }
  loads.stop();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(fetchImpl).toHaveBeenCalledTimes(6);
});

test.each([
  [NEAR, { configured: false, places: [] }, 'Google Places search unavailable; showing mapped sites'],
  [NEAR, { places: [{ id: 'a', name: 'Camp', latitude: 50, longitude: 8 }, { id: 'b' }] }, '1 mapped site in view'],
  [
    { ...NEAR, west: 179, east: -179 },
    { places: [{ id: 'a', name: 'Camp', latitude: 50, longitude: -179.9 }] },
    '1 mapped site in view',
  ],
])('a place search says how it went, and what it found stays, also across the date line', async (box, found, told) => {
  const { loads, view, message } = setUp((url) =>
    Response.json(url.includes('text-search') ? found : { elements: [] }),
  );
  view.box = box;
  await loads.load({ withSearch: true });
  expect(message()).toBe(told);
  const { error, records } = loads.state;
  expect(error).toBeNull(); // the layer itself is well
  await loads.load();
  expect(loads.state.records).toEqual(records);
});

test('the box round a subject shrinks towards the poles', () => {
  expect([0, 80, 86].map((lat) => subjectLoadBox({ lat, lon: 0 })?.coverage)).toEqual([
    { kind: 'subject', radiusM: 100_000 },
    { kind: 'subject', radiusM: 16_777 },
    undefined,
  ]);
});
