import { Cartographic } from '@cesium/engine';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createTestOverlay, createTestServices } from '../../../catalog/testing/testServices.ts';
import { createTestClicks, createTestSurface, createTestViewer } from '../testing/testViewer.ts';
import { createBikeshareLayer } from './bikeshareLayer.ts';
import { createGbfsSource } from './gbfsSource.ts';

const BOULDER = [40.015, -105.27] as const;
const STATIONS = [
  { station_id: 'a', name: 'Pearl St ', lat: 40.018, lon: -105.28 },
  { id: 7, latitude: 40.01, longitude: -105.27, capacity: 20 },
  { station_id: 'nowhere', lat: null, lon: null },
];
const STATUSES = [
  { station_id: 'a', num_bikes_available: 4, num_docks_available: 6, is_renting: 0 },
  { station_id: '7', num_bikes_available: null },
];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function setUp({ status = 200, heightM = 3_000 } = {}) {
  const server = { status };
  const fetchImpl: typeof fetch = async (url) =>
    Response.json({ data: { stations: String(url).includes('information') ? STATIONS : STATUSES } }, server);
  const { viewer, globe, moveTo } = createTestViewer();
  // Terrain of which no tile has loaded.
  globe.terrainProvider = {};
  const { overlay, entriesOf } = createTestOverlay();
  const { clicks, click } = createTestClicks();
  const services = createTestServices({ overlay, clicks, surface: createTestSurface(1_600) });
  const layer = createBikeshareLayer({ ...services, source: createGbfsSource({ fetchImpl }) });
  const countAt = async (heightM: number) => {
    moveTo(...BOULDER, heightM);
    await vi.advanceTimersByTimeAsync(1_000);
    expect(layer.getLoadedArea().parts).toHaveLength(layer.getStats().count ? 1 : 0);
    return layer.getStats().count;
  };
  layer.enable(viewer);
  onTestFinished(layer.disable);
  await countAt(heightM);
  return { layer, server, moveTo, countAt, click, card: () => entriesOf('bikeshare-selected')[0] };
}

test('stations stand on the ground floor, and their cards tell what is known and what is not', async () => {
  const { layer, click, card } = await setUp();
  const heights = layer.getDetectableObjects({}).map(({ position }) => Cartographic.fromCartesian(position).height);
  expect(heights.map(Math.round)).toEqual([1_602, 1_602]);
  click('boulder-bcycle:a');
  expect(card()).toMatchObject({ title: 'Pearl St', details: ['🚲 4 avail · 6 docks · 10 cap', '⚠️ Not renting'] });
  expect(layer.describeThing('boulder-bcycle:a')).toMatchObject({ name: 'Pearl St', facts: { bikesAvailable: 4 } });
  click('boulder-bcycle:7');
  expect(card()).toMatchObject({ title: 'Station 7', details: ['🚲 ? avail · ? docks · 20 cap'] });
  click(null);
  expect(card()).toBeUndefined();
});

test('the height gate opens at 48 km and closes at 52 km', async () => {
  const { countAt } = await setUp({ heightM: 60_000 });
  const counts = [];
  for (const km of [49, 47.9, 51, 52.1, 49]) counts.push(await countAt(km * 1000));
  expect(counts).toEqual([0, 2, 2, 0, 0]);
});

test('stations stay while the camera tilts until the horizon shows', async () => {
  const { layer, moveTo } = await setUp();
  moveTo(...BOULDER, 5_000, -15);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(layer.getStats().count).toBe(2);
});

test('the row says when no system is near, or the camera is too high for one', async () => {
  const { layer, moveTo } = await setUp({ heightM: 60_000 });
  expect(layer.getStats().statusMessage).toBe('Fly below 48 km to a covered city');
  moveTo(0, -30, 3_000);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(layer.getStats().statusMessage).toMatch(/^No system near here · \d+ cities available$/);
});

test('a failed first load is tried again; a failed update keeps the stations and their age', async () => {
  const { layer, server } = await setUp({ status: 502 });
  const updateWith = async (status: number) => {
    server.status = status;
    await vi.advanceTimersByTimeAsync(60_000);
    await layer.update();
    return layer.getStats();
  };
  expect(layer.getStats()).toMatchObject({ count: 0, error: 'GBFS fetch error' });
  const { lastUpdate } = await updateWith(200);
  expect(await updateWith(502)).toMatchObject({ count: 2, lastUpdate, error: 'GBFS status update failed' });
  expect(await updateWith(200)).toEqual({ count: 2, lastUpdate: Date.now(), loading: false });
});
