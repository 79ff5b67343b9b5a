import { expect, test } from 'vitest';
import {
  bufferLine,
  closeRing,
  type LonLat,
  lonLatRingAreaM2,
  pointInRing,
  ringCentroid,
  simplifyLonLatRing,
  stitchWays,
} from './areaGeometry.ts';

const METRE = 1 / 111_320;
const square: LonLat[] = [
  [16, 48],
  [17, 48],
  [17, 49],
  [16, 49],
];

test('measures rings', () => {
  const small = square.map(([lon, lat]) => [(lon - 16) * 100 * METRE, (lat - 48) * 50 * METRE] as const);
  expect(lonLatRingAreaM2(small)).toBeCloseTo(5000, 0);
  expect(lonLatRingAreaM2(small.slice(2))).toBe(0);
  expect(ringCentroid(square)).toEqual({ lat: 48.5, lon: 16.5 });

  const ring = square.map(([lon, lat]) => ({ lat, lon }));
  expect([pointInRing(16.5, 48.5, ring), pointInRing(17.5, 48.5, ring), pointInRing(16.5, 49.5, ring)]).toEqual([
    true,
    false,
    false,
  ]);

  const closed = closeRing([...square]);
  expect(closed).toHaveLength(5);
  expect(closeRing(closed)).toHaveLength(5);
});

test('joins ways that nearly touch and drops the others', () => {
  const near: LonLat = [10 + 1.5 * METRE, 0];
  expect(
    stitchWays([
      [
        [9, 0],
        [10, 0],
      ],
      [
        [12, 5],
        [13, 5],
      ],
      [[11, 0], near],
    ]),
  ).toEqual([
    [9, 0],
    [10, 0],
    [11, 0],
  ]);
  expect(stitchWays([])).toEqual([]);
});

test('widens a line to both sides', () => {
  const street = bufferLine(
    [
      [0, 0],
      [0, 100 * METRE],
    ],
    11,
  );
  expect(street).toHaveLength(5);
  expect(street[0]).toEqual(street.at(-1));
  expect(lonLatRingAreaM2(street)).toBeCloseTo(2200, 0);
});

test('simplifies long rings within the tolerance', () => {
  const circle = (points: number): LonLat[] =>
    Array.from({ length: points + 1 }, (_, index) => {
      const angle = ((index % points) / points) * 2 * Math.PI;
      return [Math.cos(angle) * 1000 * METRE, Math.sin(angle) * 1000 * METRE];
    });

  const few = circle(20);
  expect(simplifyLonLatRing(few, 1e6)).toBe(few);
  const tiny = circle(100);
  expect(simplifyLonLatRing(tiny, 1e6)).toBe(tiny); // nothing would be left of it

  const simple = simplifyLonLatRing(circle(20_000), 5);
  expect(simple.length).toBeGreaterThan(20);
  expect(simple.length).toBeLessThan(80);
  expect(simple.at(-1)).toEqual(simple[0]);
  expect(lonLatRingAreaM2(simple) / (Math.PI * 1e6)).toBeCloseTo(1, 1);
});
