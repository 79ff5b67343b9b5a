import { expect, test } from 'vitest';
import type { LonLat } from '../../../../contract/geo.ts';
import { weatherMapWindow } from '../weather.ts';
import { areaCenter, areaContains, areaRadiusKm, circleArea, resolveArea } from './areas.ts';
import { clipLineToArea, lineLengthKm, lineTouchesArea, polygonTouchesArea } from './shapes.ts';
import { areaCamera } from './views.ts';

const box = (west: number, south: number, east: number, north: number) => ({ label: 'box', west, south, east, north });
const square = (half: number): LonLat[] => [
  [-half, -half],
  [half, -half],
  [half, half],
  [-half, half],
];

test.each([
  [{ lat: 10 }, 'also needs lon and radius_km'],
  [{ lon: 10, radius_km: 5 }, 'exactly one of'],
  [{ place: 'Oslo', lat: 0 }, 'exactly one of'],
  [{ bbox: [0, 5, 1, 5] }, 'with south below north'],
  [{ place: 'Oslo' }, 'cannot be resolved here'],
])('refuses the area %j', (area, message) => expect(resolveArea(area, { services: {} })).rejects.toThrow(message));

test('areas hold across the antimeridian and over a pole', () => {
  const pacific = box(170, -10, -170, 10);
  expect(areaCenter(pacific)).toEqual({ lat: 0, lon: 180 });
  expect([-175, 0, Number.NaN].map((lon) => areaContains(pacific, { lat: 0, lon }))).toEqual([true, false, false]);
  expect(circleArea(0, 179, 300)).toMatchObject({ west: expect.closeTo(176.3, 1), east: expect.closeTo(-178.3, 1) });
  expect(circleArea(89, 0, 500)).toMatchObject({ west: -180, east: 180, north: 90 });
  expect(areaContains(circleArea(0, 0, 111), { lat: 0.9, lon: 0.9 })).toBe(false);
  expect(areaRadiusKm(box(-180, -90, 180, 90))).toBeCloseTo(20_015, 0);
  expect([0.1, 1].map((km) => Math.round(areaCamera(circleArea(0, 0, km)).altitude_m))).toEqual([500, 1818]);
});

test('lines and polygons touch an area without a corner in it', () => {
  const circle = circleArea(0, 0, 100);
  expect(
    lineTouchesArea(
      [
        [-5, 0.5],
        [5, 0.5],
      ],
      circle,
    ),
  ).toBe(true);
  expect(
    lineTouchesArea(
      [
        [0, 1.6],
        [1.6, 0],
      ],
      circle,
    ),
  ).toBe(false);
  expect(
    lineTouchesArea(
      [
        [170, 0],
        [-170, 0],
      ],
      circleArea(0.5, -179, 100),
    ),
  ).toBe(true);
  expect(
    lineTouchesArea(
      [
        [170, 0],
        [-170, 0],
      ],
      circle,
    ),
  ).toBe(false);
  expect(polygonTouchesArea([[square(9)]], circle)).toBe(true);
  expect(polygonTouchesArea([[square(9), square(5)]], circle)).toBe(false);
  expect(
    clipLineToArea(
      [
        [-5, 0],
        [5, 0],
        [0, 0],
      ],
      circle,
    ).map((piece) => Math.round(lineLengthKm(piece))),
  ).toEqual([200, 100]);
});

test('the weather window covers the area, or gives way to the whole map', () => {
  const map = box(-130, 20, -60, 55);
  expect(weatherMapWindow(circleArea(40, -100, 100), map)).toEqual({ west: -102, south: 39, east: -98, north: 41 });
  expect(weatherMapWindow(circleArea(20.1, -129.9, 1), map)).toEqual({ west: -130, south: 20, east: -128, north: 21 });
  expect(weatherMapWindow(circleArea(40, -100, 2000), map)).toBeNull();
});
