import { Cartographic } from '@cesium/engine';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { degrees, type LonLat } from '../../../../contract/geo.ts';
import { encode } from '../../../../world/drawing/vectorTile.ts';
import type { MapTileClient } from '../../../app/vectorTiles/mapTileClient.ts';
import { tileBounds } from '../../../app/vectorTiles/tileMaths.ts';
import { createVectorTileSource } from '../../../app/vectorTiles/vectorTileSource.ts';
import { createTestServices } from '../../../catalog/testing/testServices.ts';
import { createTestViewer } from '../testing/testViewer.ts';
import { createTrafficLayer } from './trafficLayer.ts';
import { createTrafficSource } from './trafficSource.ts';

afterEach(() => void vi.useRealTimers());

/** The camera looks at the middle of one coarse tile, which is the corner of four detail tiles. */
const TILE = tileBounds(12, 935, 1686);
const [LAT, LON] = [(TILE.south + TILE.north) / 2, (TILE.west + TILE.east) / 2];
/** A jammed motorway that runs north, a little to the east of the middle. */
const FLOW_TILE = encode({
  'Traffic flow': [
    {
      kind: 'line',
      paths: [[0.52, 0.6, 0.52, 0.4]],
      tags: { road_type: 'Motorway', traffic_level: 0.3, traffic_road_coverage: 'full' },
    },
  ],
});

function setUp() {
  const server = {
    status: 200,
    hasKey: false,
    flow: 200,
    mapTiles: 200,
    mapDelayMs: 0,
    mapRequests: 0,
    flowRequests: 0,
  };
  const mapTiles = createVectorTileSource({
    template: '/map/{z}/{x}/{y}',
    allowedOrigin: 'http://127.0.0.1',
    fetchImpl: async () => {
      server.mapRequests++;
      if (server.mapDelayMs > 0) await new Promise((resolve) => setTimeout(resolve, server.mapDelayMs));
      return new Response('', { status: server.mapTiles });
    },
    // Each tile has a one-way street that runs east, near its southern edge.
    decode(_, z, x, y) {
      const { south, west, east } = tileBounds(z, x, y);
      const coordinates: LonLat[] = [
        [west, south + 0.001],
        [east, south + 0.001],
      ];
      return { roads: [{ coordinates, type: 'primary', oneway: 1 }], military: [] };
    },
  }) as unknown as MapTileClient;
  const fetchImpl: typeof fetch = async (url) => {
    if (String(url).endsWith('status')) return Response.json({ hasKey: server.hasKey }, { status: server.status });
    server.flowRequests++;
    if (server.flow === 503)
      return Response.json({ error: 'TomTom refuses the key.', keyRejected: true }, { status: 503 });
    return new Response(String(url).includes('935/1686') ? FLOW_TILE : null, { status: server.flow });
  };

  const { viewer, moveTo } = createTestViewer();
  const eventTarget = new EventTarget();
  const layer = createTrafficLayer({
    ...createTestServices(),
    credits: {
      registerDynamicCredit: () => true,
      showOsmCredit: () => true,
      hideOsmCredit: () => true,
      showScreenCredit: () => () => {},
    },
    source: createTrafficSource({ mapTiles, fetchImpl }),
    search: '',
    eventTarget,
  });
  const frame = () => {
    viewer.scene.preRender.raiseEvent();
    viewer.scene.postRender.raiseEvent();
    return layer.getStats();
  };
  onTestFinished(() => layer.destroy());
  return {
    layer,
    server,
    moveTo,
    frame,
    eventTarget,
    start() {
      moveTo(LAT, LON, 1_000);
      layer.init();
      layer.enable(viewer);
    },
    until: (stats: object) =>
      expect.poll(frame, { interval: 10, timeout: 10_000 }).toMatchObject({ loading: false, ...stats }),
  };
}

test('without a key the dots are simulated, drive the right way, and stay while the view pans', async () => {
  const { layer, start, until, frame, moveTo } = setUp();
  start();
  await until({
    lastUpdate: expect.any(Number),
    loadingLabel: 'SIMULATED — add TomTom key for live · Roads: OpenStreetMap',
  });
  const longitudes = () =>
    new Map(
      layer
        .getDetectableObjects()
        .map(({ id, position }) => [id, degrees(Cartographic.fromCartesian(position).longitude)]),
    );
  const before = longitudes();
  await new Promise((resolve) => setTimeout(resolve, 20));
  frame();
  const steps = [...longitudes()].map(([id, lon]) => lon - (before.get(id) ?? lon));
  // A dot that reaches the end of its road begins it again, far back.
  expect(steps.filter((step) => step < 0 && step > -0.001)).toEqual([]);
  expect(Math.max(...steps)).toBeGreaterThan(0);

  const { roadBounds } = frame();
  moveTo(LAT, LON + 0.05, 1_000);
  const counts: number[] = [];
  await expect
    .poll(
      () => {
        const stats = frame();
        counts.push(stats.count!);
        return stats.roadBounds !== roadBounds && !stats.loading;
      },
      { interval: 5, timeout: 10_000 },
    )
    .toBe(true);
  expect(Math.min(...counts)).toBeGreaterThan(0);

  moveTo(LAT, LON, 8_001);
  expect(frame()).toMatchObject({ count: 0, status: 'zoom-in' });
});

test('loads no roads on the way to another city, and those of the city on arrival', async () => {
  const { layer, server, start, until, moveTo, frame } = setUp();
  start();
  await until({ lastUpdate: expect.any(Number) });
  const { mapRequests } = server;
  const { roadBounds } = frame();
  layer.beginWorldJump();
  moveTo(LAT, LON + 0.2, 1_000);
  frame();
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect([server.mapRequests, frame().roadBounds]).toEqual([mapRequests, roadBounds]);
  layer.endWorldJump();
  await expect.poll(() => frame().roadBounds, { interval: 10, timeout: 10_000 }).not.toBe(roadBounds);
  expect(server.mapRequests).toBeGreaterThan(mapRequests);
});

test('loads the streets that come into view though the camera never rests, without a word of each load', async () => {
  const { server, start, until, moveTo, frame } = setUp();
  start();
  await until({ lastUpdate: expect.any(Number) });
  const { roadBounds } = frame();
  server.mapDelayMs = 50;
  let lon = LON;
  const told = new Set<unknown>();
  const moveOn = () => {
    lon += 0.00005;
    moveTo(LAT, lon, 1_000);
    const stats = frame();
    told.add(stats.loading);
    return stats.roadBounds;
  };
  await expect.poll(moveOn, { interval: 5, timeout: 10_000 }).not.toBe(roadBounds);
  expect([...told]).toEqual([false]);
});

test("asks again after a failed status and when keys change; a motorway's flow runs one way", async () => {
  const { layer, server, start, until, moveTo, eventTarget } = setUp();
  server.status = 500;
  start();
  await until({ loadingLabel: expect.stringContaining('traffic service unreachable') });
  server.status = 200;
  moveTo(LAT, LON + 0.001, 1_000);
  await until({ loadingLabel: expect.stringContaining('add TomTom key') });

  server.hasKey = true;
  eventTarget.dispatchEvent(new Event('zlm:keys-updated'));
  await until({
    mode: 'live',
    loadingLabel: expect.stringMatching(/^LIVE · Roads: TomTom \+ OpenStreetMap · Flow \d+%$/),
  });
  const jammed = layer.getLoadingDiagnostics().lanes.filter(({ bucket }) => bucket === 'jam');
  expect(jammed.length).toBeGreaterThan(0);
  expect(jammed.every(({ waypoints }) => waypoints.at(-1)!.z > waypoints[0]!.z)).toBe(true);

  layer.setParams({ roadMode: 'tomtom' }, { origin: 'user' });
  await until({ flowCoveragePct: 100, loadingLabel: 'LIVE · Roads: TomTom · Roads without flow hidden' });
});

test.each([
  [429, 'SIMULATED — TomTom daily budget reached'],
  [503, 'SIMULATED — TomTom refuses the key'],
])('a flow that answers %s leaves simulated dots, and the row says why', async (flow, error) => {
  const { server, start, until } = setUp();
  Object.assign(server, { hasKey: true, flow });
  start();
  await until({ error, lastUpdate: expect.any(Number), flowCoveragePct: 0 });
});

test('failed map tiles leave the flow roads', async () => {
  const { server, start, until } = setUp();
  Object.assign(server, { hasKey: true, mapTiles: 429 });
  start();
  await until({ error: 'OpenFreeMap tiles rate-limited', flowCoveragePct: 100 });
});

test('asks a failing tile server ever less often, until the roads come', async () => {
  vi.useFakeTimers();
  const { server, start, frame } = setUp();
  server.mapTiles = 500;
  start();
  await vi.advanceTimersByTimeAsync(1_000);
  const perLoad = server.mapRequests;
  expect(frame().loadingLabel).toBe('UNAVAILABLE · OpenStreetMap · Roads unavailable');
  await vi.advanceTimersByTimeAsync(120_000);
  expect(server.mapRequests).toBe(7 * perLoad);
  server.mapTiles = 200;
  for (let second = 0; second < 60; second++) {
    await vi.advanceTimersByTimeAsync(1_000);
    frame();
  }
  expect(frame()).toMatchObject({ error: null, loading: false });
});

test.each([
  ['mapRequests', { mapTiles: 500 }],
  ['flowRequests', { hasKey: true, flow: 502 }],
] as const)('makes ever fewer %s that fail while the camera moves, too', async (requests, faults) => {
  vi.useFakeTimers();
  const { server, start, moveTo, frame } = setUp();
  Object.assign(server, faults);
  start();
  let lon = LON;
  async function requestsInHalfMinute() {
    const before = server[requests];
    for (let tenths = 0; tenths < 300; tenths++) {
      lon += 0.001;
      moveTo(LAT, lon, 1_000);
      frame();
      await vi.advanceTimersByTimeAsync(100);
    }
    return server[requests] - before;
  }
  const first = await requestsInHalfMinute();
  expect(await requestsInHalfMinute()).toBeLessThan(first / 2);
});

test('while the camera rests the flow is renewed, and after a failure asked for alone', async () => {
  vi.useFakeTimers();
  const { server, start, frame } = setUp();
  server.hasKey = true;
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      await vi.advanceTimersByTimeAsync(1_000);
      frame();
    }
    return frame();
  };
  start();
  const before = await pass(10);
  const { mapRequests } = server;
  server.flow = 502;
  expect(await pass(130)).toMatchObject({
    error: 'OLD FLOW — TomTom upstream unreachable',
    lastUpdate: before.lastUpdate,
  });
  server.flow = 200;
  const after = await pass(60);
  expect(after).toMatchObject({ error: null, flowCoveragePct: before.flowCoveragePct });
  expect(after.lastUpdate).toBeGreaterThan(before.lastUpdate!);
  expect(server.mapRequests).toBe(mapRequests);
});

test('fetches the flow again after a sleep, though the camera has not moved', async () => {
  vi.useFakeTimers();
  const { server, start, frame } = setUp();
  server.hasKey = true;
  start();
  await vi.advanceTimersByTimeAsync(1_000);
  const fetched = Number(frame().tilesFetched);
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  await vi.advanceTimersByTimeAsync(6_000);
  expect(frame().tilesFetched).toBeGreaterThan(fetched);
});
