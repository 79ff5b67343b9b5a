import { afterEach, expect, test, vi } from 'vitest';
import { createFireAnchors } from './anchors.ts';
import { type Corridor, createGroundFloor } from './groundFloor.ts';
import type { TerrainHeights } from './terrainHeights.ts';

/** Terrain whose heights the test sets by hand, or that the resolver fills in. */
function setUp(heights: Record<string, number> = {}) {
  const resolve = vi.fn<TerrainHeights['resolveEllipsoidalGround']>(async (points) => {
    for (const { lat, lon } of points) heights[`${lat},${lon}`] ??= 50;
    return [];
  });
  const floor = createGroundFloor({
    terrain: {
      cachedRealEllipsoidalGround: (lat, lon) => heights[`${lat},${lon}`] ?? null,
      resolveEllipsoidalGround: resolve,
    },
  });
  return { floor, heights, resolve };
}

afterEach(() => vi.useRealTimers());

test('lifts what lies below the floor', () => {
  const { floor } = setUp();
  expect(
    [
      [100, 120],
      [200, 120],
      [null, 120],
      [100, null],
      [null, null],
    ].map(([altitude, ground]) => floor.floorAltitudeM(altitude!, ground!)),
  ).toEqual([121.5, 200, 121.5, 100, null]);
  expect([125, 121, null].map((height) => floor.displayFloorHeightM(height, 120))).toEqual([null, 121.5, null]);
});

test('an object on the edge of two cells keeps its own', () => {
  const { floor } = setUp();
  const cell = floor.coarseFloorCoord(30.2676, -97.7431);
  expect(cell).toEqual({ lat: 30.268, lon: -97.743 });
  expect(floor.stickyFloorCell(30.2674, -97.743, cell)).toBe(cell);
  expect(floor.stickyFloorCell(30.2672, -97.743, cell)).toEqual({ lat: 30.267, lon: -97.743 });
});

test('prefers the 3D tiles while they are shown, as far as they agree with the terrain', () => {
  const { floor } = setUp({ '1,1': 100 });
  expect(floor.reportValidatedMeshFloorCell(1, 1, 190)).toBe(false);
  expect(floor.reportValidatedMeshFloorCell(1, 1, 84)).toBe(false);
  expect(floor.reportValidatedMeshFloorCell(2, 2, 100)).toBe(false); // nothing to compare with
  expect(floor.reportValidatedMeshFloorCell(1.0004, 1, 170)).toBe(true);
  expect(floor.reportValidatedMeshFloorCell(1, 1, 120)).toBe(true);
  expect([floor.cachedGroundFloor(1, 1), floor.cachedMeshFloor(1, 1)]).toEqual([170, 170]);

  floor.setMeshFloorPreferred(false);
  expect([floor.cachedGroundFloor(1, 1), floor.cachedMeshFloor(1, 1)]).toEqual([100, null]);
  expect(floor.cachedGroundFloor(Number.NaN, 1)).toBeNull();
});

test('guesses from the neighbours only when two are known', () => {
  const { floor, heights } = setUp({ '1,1': 5, '1.001,1.001': 80 });
  expect(floor.neighborFloorM({ lat: 1, lon: 1 })).toBeNull();
  heights['0.999,1'] = 70;
  expect(floor.neighborFloorM({ lat: 1, lon: 1 })).toBe(70);
});

test('finds the cells ahead on a path', () => {
  const { floor } = setUp();
  const at = (lon: number) => ({ lat: 0, lon });
  expect(floor.corridorFloorCells([])).toEqual([]);
  expect(floor.corridorFloorCells([at(Number.NaN), at(1)])).toEqual([]);
  expect(floor.corridorFloorCells([at(0.0001)])).toEqual([at(0)]);
  expect(floor.corridorFloorCells([at(0), at(0.003), at(0.001)])).toEqual([at(0), at(0.002), at(0.003), at(0.001)]);

  const long = floor.corridorFloorCells([at(0), at(5)]);
  expect(long).toHaveLength(12);
  expect([long[10], long[11]]).toEqual([at(0.01), at(5)]);
  // A gap in the path is skipped, not bridged.
  expect(floor.corridorFloorCells([at(0), at(Number.NaN), at(0.004)])).toEqual([at(0), at(0.004)]);
});

test('shares requests fairly among corridors', () => {
  const { floor } = setUp({ '9,1': 1 });
  const corridor = (lat: number, cold: number, speedMps = 10): Corridor => ({
    cells: [0, 1, 2, 3].map((lon) => ({ lat, lon })),
    cold,
    speedMps,
  });
  const take = (corridors: Corridor[], budget: number, rotation = 0, claimed = new Set<string>()) =>
    floor.allocateCorridorCells(corridors, claimed, budget, 2, rotation).map(({ lat, lon }) => `${lat},${lon}`);

  const claimed = new Set<string>();
  expect(take([corridor(1, 2), corridor(2, 4), corridor(3, 4, 99)], 2, 0, claimed)).toEqual(['3,0', '2,0']);
  expect(take([corridor(3, 4, 99)], 1, 0, claimed)).toEqual(['3,1']);
  expect(take([corridor(1, 1), corridor(2, 1)], 5)).toEqual(['1,0', '2,0', '1,1', '2,1', '1,2']);
  expect(take([corridor(9, 1)], 1)).toEqual(['9,0', '9,1']); // what is known costs nothing
  expect(take([corridor(1, 1)], 0)).toEqual([]);

  const equals = [corridor(7, 9), corridor(1, 1), corridor(2, 1), corridor(3, 1)];
  expect([1, 2, 3].map((rotation) => take(equals, 2, rotation))).toEqual([
    ['7,0', '2,0'],
    ['7,0', '3,0'],
    ['7,0', '1,0'],
  ]);
});

test('warms cells in the background, one request at a time', async () => {
  const { floor, resolve } = setUp({ '5,5': 1 });
  let finish = () => {};
  resolve.mockImplementationOnce(() => new Promise((_, reject) => (finish = () => reject(new Error('down')))));

  floor.warmGroundFloor([{ lat: 5, lon: 5 }]);
  expect(resolve).not.toHaveBeenCalled();
  floor.warmGroundFloor([{ lat: 1, lon: 0 }]);
  for (let lon = 0; lon < 10; lon++)
    floor.warmGroundFloor([
      { lat: 2, lon },
      { lat: 2.0001, lon },
      { lat: 3, lon: 0 },
    ]);
  expect(resolve).toHaveBeenCalledOnce();

  finish();
  await vi.waitFor(() => expect(floor.cachedGroundFloor(3, 0)).toBe(50));
  expect(resolve.mock.calls.map(([points]) => points.length)).toEqual([1, 11]);
  floor.warmGroundFloor([{ lat: 4, lon: 0 }]);
  expect(resolve).toHaveBeenCalledTimes(3);
});

test('nobody waits long for a floor', async () => {
  vi.useFakeTimers();
  const { floor, resolve } = setUp();
  resolve.mockImplementation(() => new Promise(() => {}));
  const done = vi.fn();
  void floor.resolveGroundFloorCellsBounded([{ lat: 1, lon: 1 }]).then(done);
  await vi.advanceTimersByTimeAsync(1_100);
  expect(done).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  expect(done).toHaveBeenCalled();

  resolve.mockRejectedValue(new Error('down'));
  await expect(floor.resolveGroundFloorCells([{ lat: 1, lon: 1 }])).resolves.toBeUndefined();
});

test('markers stand above the ground and hear when it becomes known', async () => {
  const { floor, resolve } = setUp();
  const anchors = createFireAnchors(floor);
  const points = [{ lat: 1, lon: 1 }];

  resolve.mockRejectedValueOnce(new Error('down'));
  expect(await anchors.warmFireAnchorFloors(points)).toBe(false);
  expect(anchors.fireAnchorHeight(1, 1)).toBe(0);
  expect(await anchors.warmFireAnchorFloors(points)).toBe(true);
  expect(anchors.fireAnchorHeight(1, 1)).toBe(55);
  expect(await anchors.warmFireAnchorFloors(points)).toBe(false);
});
