import { Cartographic } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { LonLat } from '../../../../../contract/geo.ts';
import type { TerrainHeights } from '../../../../app/ground/terrainHeights.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { listCoverageTiles, overviewZoomForHeight, sequenceZoomForHeight } from './coverageTiles.ts';
import { castSurfaceHeights, createGroundCaster } from './groundCaster.ts';
import { densifyPolyline } from './lines.ts';
import { createMeshHeightSampler } from './meshSampler.ts';

test('tiles and lines cross the antimeridian the short way', () => {
  expect(listCoverageTiles([170, -1, -170, 10], 3).map(({ x, y }) => `${x}/${y}`)).toEqual([
    '7/3',
    '7/4',
    '0/3',
    '0/4',
  ]);
  const focus = { from: { lon: -175, lat: 5 } };
  expect(listCoverageTiles([100, -1, -100, 10], 3, { limit: 1, focus })).toEqual([{ z: 3, x: 0, y: 3 }]);
  const line = densifyPolyline([
    [179.999, 0],
    [-179.999, 0],
  ]);
  expect(line.map(([lon]) => Math.abs(lon) > 179.99)).toEqual(Array(5).fill(true));
});

test.each([
  [1800, 14, null],
  [1801, 13, null],
  [60_000, 11, null],
  [60_001, null, 5],
  [20_000_000, null, 0],
])('zoom at %d m', (heightM, sequences, overview) => {
  expect([sequenceZoomForHeight(heightM), overviewZoomForHeight(heightM)]).toEqual([sequences, overview]);
});

test.each([
  ['under a tree', [100.5, 104, 100.5], 101.5],
  ['beside a roof', [100.5, 104, null], 102],
  ['over a hole in the tiles', [100.5, 60, 100.5], 102],
])('the height of a line %s', (_, meshes, heightM) => {
  expect(castSurfaceHeights(meshes.map((mesh) => ({ dem: 100, mesh })))[1]).toBe(heightM);
});

test('the caster interpolates measured terrain, and takes neither estimates nor huge requests', async () => {
  const resolveEllipsoidalGround = vi.fn<TerrainHeights['resolveEllipsoidalGround']>(async (points) =>
    points.map(({ lon }) => ({ ellipsoid: lon * 1000, source: lon < 1 ? 'reearth' : 'geoid-fallback' })),
  );
  const caster = createGroundCaster({ terrain: { resolveEllipsoidalGround } });
  expect(await caster.prepare(Array.from({ length: 600 }, (_, index) => [0, index / 100]))).toBe(false);
  expect(resolveEllipsoidalGround).not.toHaveBeenCalled();
  expect([await caster.prepare([[0.0025, 0]]), await caster.prepare([[5, 0]])]).toEqual([true, false]);
  expect(caster.groundAt(0.0025, 0)).toBeCloseTo(2.5);
  expect(caster.groundAt(5, 0)).toBeNull();
});

test('the sampler works in slices of 6 ms, nearest first, within its radius', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let clockMs = 0;
  const sampled: number[] = [];
  const sampleHeight = ({ latitude }: Cartographic) => {
    clockMs += 1;
    sampled.push(latitude);
    return 10;
  };
  const camera = { positionCartographic: Cartographic.fromDegrees(0, 0, 100) };
  const viewer = { camera, scene: { sampleHeightSupported: true, sampleHeight, primitives: [] } };
  const sampler = createMeshHeightSampler({
    getViewer: () => viewer as unknown as GlobeViewer,
    groundAt: () => 9,
    withinPrior: () => true,
    tilesReady: () => true,
    now: () => clockMs,
  });
  sampler.setEnabled(true);
  sampler.request(Array.from({ length: 100 }, (_, index): LonLat => [0, (100 - index) * 0.0002]));
  vi.advanceTimersToNextTimer();
  expect(clockMs).toBe(6);
  vi.runAllTimers();
  expect(sampled).toEqual(sampled.toSorted((a, b) => a - b));
  expect([sampled.length, sampler.meshAt(0, 0.0002), sampler.meshAt(0, 0.01)]).toEqual([40, 10, null]);
});
