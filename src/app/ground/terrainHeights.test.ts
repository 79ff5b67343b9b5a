import { describe, expect, test, vi } from 'vitest';
import type { TerrainHeight } from '../../../contract/core.ts';
import type { TerrainSource } from '../serverClient/requestServices.ts';
import { createGeoid } from './geoid.ts';
import { createTerrainHeights } from './terrainHeights.ts';

const flatGeoid = { ensureGeoidReady: async () => {}, geoidHeight: () => 30 };

function heightsOf(count: number, ellipsoid = 100): TerrainHeight[] {
  return Array.from({ length: count }, () => ({ ellipsoid, elevation: 0, geoid: 0 }));
}

function places(count: number) {
  return Array.from({ length: count }, (_, index) => ({ lat: index / 10, lon: 0 }));
}

function setUp(options: Partial<Parameters<typeof createTerrainHeights>[0]> = {}) {
  const clock = { now: 1_000_000 };
  const getHeights = vi.fn<TerrainSource['getHeights']>(async (points) => heightsOf(points.length));
  const terrain = createTerrainHeights({
    source: { getHeights },
    geoid: flatGeoid,
    now: () => clock.now,
    ...options,
  });
  return { clock, getHeights, terrain };
}

describe('terrain heights', () => {
  test('are asked for in batches, each place once, and then known', async () => {
    const { getHeights, terrain } = setUp();
    const asked = [...places(130), { lat: 0.000001, lon: 0 }];

    const heights = await terrain.resolveEllipsoidalGround(asked);

    expect(heights).toEqual(Array(131).fill({ ellipsoid: 100, source: 'reearth' }));
    expect(getHeights.mock.calls.map(([points]) => points.length)).toEqual([64, 64, 2]);

    getHeights.mockImplementation(async (points) => heightsOf(points.length, 5));
    await terrain.resolveEllipsoidalGround(asked);
    expect(getHeights).toHaveBeenCalledTimes(3);
    expect(terrain.cachedRealEllipsoidalGround(12.9, 0)).toBe(100);
  });

  test.each<[string, TerrainSource['getHeights']]>([
    ['fails', () => Promise.reject(new Error('down'))],
    ['answers nothing', async () => undefined],
    ['leaves a point out', async () => heightsOf(1)],
    ['leaves a height out', async () => heightsOf(2, Number.NaN)],
  ])('come from the geoid for a minute when the source %s', async (_, answer) => {
    const { clock, getHeights, terrain } = setUp();
    getHeights.mockImplementation(answer);
    const points = [
      { lat: 1, lon: 1, sourceOrthometricM: 200 },
      { lat: 2, lon: 2 },
    ];
    const estimates = [
      { ellipsoid: 230, source: 'geoid-fallback' },
      { ellipsoid: 30, source: 'geoid-fallback' },
    ];

    expect(await terrain.resolveEllipsoidalGround(points)).toEqual(estimates);
    expect([terrain.cachedEllipsoidalGround(1, 1), terrain.cachedRealEllipsoidalGround(1, 1)]).toEqual([230, null]);

    getHeights.mockImplementation(async (asked) => heightsOf(asked.length));
    clock.now += 59_000;
    expect(await terrain.resolveEllipsoidalGround(points)).toEqual(estimates);
    expect(getHeights).toHaveBeenCalledOnce();
    clock.now += 1_000;
    expect((await terrain.resolveEllipsoidalGround(points))[0]).toEqual({ ellipsoid: 100, source: 'reearth' });
  });

  test('are answered even when the cache is too small to keep them', async () => {
    const { terrain } = setUp({ maxCacheEntries: 2 });
    const heights = await terrain.resolveEllipsoidalGround([...places(5), { lat: Number.NaN, lon: 0 }]);
    expect(heights.map(({ ellipsoid }) => ellipsoid)).toEqual([100, 100, 100, 100, 100, null]);
    expect(places(5).map(({ lat }) => terrain.cachedEllipsoidalGround(lat, 0))).toEqual([null, null, null, 100, 100]);
  });

  test('end with their lifetime, and a call with its own signal', async () => {
    const lifetime = new AbortController();
    const { getHeights, terrain } = setUp({ signal: lifetime.signal });
    await terrain.resolveEllipsoidalGround(places(1));

    const call = new AbortController();
    getHeights.mockImplementation(async (points) => {
      call.abort(new Error('left'));
      return heightsOf(points.length);
    });
    await expect(terrain.resolveEllipsoidalGround(places(2), call)).rejects.toThrow('left');
    expect([0, 0.1].map((lat) => terrain.cachedEllipsoidalGround(lat, 0))).toEqual([100, null]);

    lifetime.abort(new Error('over'));
    expect(terrain.cachedEllipsoidalGround(0, 0)).toBeNull();
    await expect(terrain.resolveEllipsoidalGround([])).rejects.toThrow('over');
    expect(() => setUp({ signal: lifetime.signal })).toThrow('over');
  });

  test('outlive a failed load of the geoid, without besieging the source', async () => {
    const clock = { now: 0 };
    const load = vi.fn(async () => ({ meanSeaLevel: () => 30 })).mockRejectedValueOnce(new Error('offline'));
    const { getHeights, terrain } = setUp({ geoid: createGeoid({ load, now: () => clock.now }), now: () => clock.now });
    getHeights.mockRejectedValue(new Error('down'));

    await expect(terrain.resolveEllipsoidalGround(places(1))).rejects.toThrow('offline');
    expect(await terrain.resolveEllipsoidalGround(places(1))).toEqual([{ ellipsoid: null, source: 'unresolved' }]);
    expect(getHeights).toHaveBeenCalledOnce();

    clock.now += 10_000;
    expect(await terrain.resolveEllipsoidalGround(places(1))).toEqual([{ ellipsoid: 30, source: 'geoid-fallback' }]);
  });
});

describe('geoid', () => {
  test('knows the sea level once it is loaded', async () => {
    const geoid = createGeoid();
    expect(() => geoid.geoidHeight(0, 0)).toThrow('called before ensureGeoidReady() resolved');
    await geoid.ensureGeoidReady();
    // Published EGM96 values: the low south of India, the high of New Guinea.
    expect(geoid.geoidHeight(4.75, 78.75)).toBeCloseTo(-106.9, 0);
    expect(geoid.orthometricToEllipsoidal(100, -8.25, 147.25)).toBeCloseTo(185.4, 0);
    expect(geoid.ellipsoidalToMslDisplayM(120, Number.NaN)).toBe(120);
    expect(geoid.ellipsoidalToMslDisplayM(120, -27)).toBe(147);
  });

  test('is loaded once, and again only some time after a failure', async () => {
    let now = 0;
    const load = vi.fn(async () => ({ meanSeaLevel: () => 1 })).mockRejectedValueOnce(new Error('offline'));
    const geoid = createGeoid({ load, now: () => now, retryAfterMs: 5_000 });

    await expect(geoid.ensureGeoidReady()).rejects.toThrow('offline');
    now = 4_000;
    await expect(geoid.ensureGeoidReady()).rejects.toThrow('offline');
    expect(load).toHaveBeenCalledTimes(1);
    now = 5_000;
    await Promise.all([geoid.ensureGeoidReady(), geoid.ensureGeoidReady()]);
    now = 1e9;
    await geoid.ensureGeoidReady();
    expect(load).toHaveBeenCalledTimes(2);
  });
});
