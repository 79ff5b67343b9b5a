import { expect, test } from 'vitest';
import type { LonLat } from '../../../contract/geo.ts';
import { clipPolylineToBounds, clipRingToBounds, isValidBounds, tileBounds, tilesForBounds } from './tileMaths.ts';

const BOX = { south: 0, west: 0, north: 1, east: 1 };

test('knows where tiles lie, and which cover a box', () => {
  const north = tileBounds(1, 0, 0);
  expect(north).toMatchObject({ west: -180, east: 0, south: 0 });
  expect(north.north).toBeCloseTo(85.0511, 4);

  const { south, west } = tileBounds(12, 100, 202);
  const { north: top, east } = tileBounds(12, 102, 200);
  const inside = { south: south + 1e-6, west: west + 1e-6, north: top - 1e-6, east: east - 1e-6 };
  expect(tilesForBounds(inside, 12)).toHaveLength(9);
  expect(tilesForBounds(inside, 12, { maxTiles: 4 })).toEqual([
    { z: 12, x: 100, y: 200 },
    { z: 12, x: 101, y: 200 },
    { z: 12, x: 102, y: 200 },
    { z: 12, x: 100, y: 201 },
  ]);
  expect(tilesForBounds({ south: -90, west: -180, north: 90, east: 180 }, 1)).toHaveLength(4);
  expect(tilesForBounds({ ...BOX, east: Number.NaN })).toEqual([]);
});

test.each([
  [BOX, true],
  [{ ...BOX, north: 0 }, false],
  [{ ...BOX, west: 179, east: -179 }, false],
  [{ ...BOX, east: 181 }, false],
  [{ ...BOX, south: Number.NaN }, false],
  [null, false],
])('judges the box %o', (bounds, valid) => expect(isValidBounds(bounds)).toBe(valid));

test('cuts lines at the box', () => {
  const there: LonLat[] = [
    [-1, 0.5],
    [0.5, 0.5],
    [0.5, 2],
    [0.75, 2],
    [0.75, -1],
  ];
  expect(clipPolylineToBounds(there, BOX)).toEqual([
    [
      [0, 0.5],
      [0.5, 0.5],
      [0.5, 1],
    ],
    [
      [0.75, 1],
      [0.75, 0],
    ],
  ]);
  const metre = 1 / 111_320;
  const short = (lengthM: number): LonLat[] => [
    [0.5, 1 - lengthM * metre],
    [0.5, 2],
  ];
  expect([10, 14].map((lengthM) => clipPolylineToBounds(short(lengthM), BOX).length)).toEqual([0, 1]);
});

test('cuts rings at the box and closes them again', () => {
  const diamond = (lon: number): LonLat[] => [
    [lon - 1, 0.5],
    [lon, -0.5],
    [lon + 1, 0.5],
    [lon, 1.5],
    [lon - 1, 0.5],
  ];
  const half = clipRingToBounds(diamond(0), BOX);
  expect(half[0]).toEqual(half.at(-1));
  expect(new Set(half.map(String))).toEqual(new Set(['0,1', '0,0', '0.5,0', '1,0.5', '0.5,1']));
  expect(clipRingToBounds(diamond(5), BOX)).toEqual([]);
});
