import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { wrapDeg360 } from '../../../../contract/geo.ts';
import { courseBetween } from '../../../engine/localAxes.ts';
import {
  constantTurnArc,
  corridorPoints,
  deadReckoningHorizonSec,
  fitTurnRate,
  interpolateCourseDeg,
  slewCourseDeg,
  wrapDeg180,
} from './kinematics.ts';

test('courses go the shorter way round', () => {
  expect([wrapDeg180(180), wrapDeg180(-180), wrapDeg360(-90)]).toEqual([180, 180, 270]);
  expect(interpolateCourseDeg(350, 10, 0.5)).toBe(0);
  expect([slewCourseDeg(350, 10, 12, 0.5), slewCourseDeg(350, 10, 60, 0.5), slewCourseDeg(null, -10, 0, 0)]).toEqual([
    356, 10, 350,
  ]);
});

test('a turn rate is neither noise nor an error', () => {
  const turn = (seconds: number, degrees: number) =>
    fitTurnRate([
      { tSec: 0, trackDeg: 350, speedMps: 100 },
      { tSec: seconds, trackDeg: 350 + degrees, speedMps: 100 },
    ]);
  expect([turn(1, 5), turn(10, 3), turn(10, 20), turn(10, 70)]).toEqual([0, 0, 2, 4]);
  const arc = constantTurnArc(100, 90, 3, 120, { east: 1, north: 1, endCourseDeg: 0 });
  expect(Math.hypot(arc.east, arc.north)).toBeLessThan(1e-6);
});

test('an aircraft flies on for as long as it was heard, and a minute', () => {
  const heardFor = (seconds: number) =>
    deadReckoningHorizonSec({ fixEpochMs: 1, lastContactEpochMs: 1 + seconds * 1000 });
  expect([heardFor(20), heardFor(500), heardFor(-20)]).toEqual([80, 300, 60]);
  expect(deadReckoningHorizonSec({ fixEpochMs: null, lastContactEpochMs: 5 })).toBe(60);
});

test('a corridor reaches 1.3 km ahead', () => {
  const taxi = {
    extrapolating: true,
    displayLat: 0,
    displayLon: 179.999,
    courseDeg: 90,
    speedMps: 260,
    turnRateDps: 0,
  };
  const points = corridorPoints({ ...taxi, fixLat: 0, fixLon: 0, lookaheadSec: 60 });
  expect(points).toHaveLength(25);
  expect(points.at(-1)!.lon).toBeCloseTo(-180 + 1300 / 111_320 - 0.001, 6);
});

test('places too close together, or one above the other, have no course', () => {
  const from = Cartesian3.fromDegrees(16, 48, 0);
  expect(courseBetween(from, Cartesian3.fromDegrees(16.0002, 48, 0))).toBeNull();
  expect(courseBetween(from, Cartesian3.fromDegrees(16, 48, 100))).toBeNull();
  expect(courseBetween(from, Cartesian3.fromDegrees(16.01, 48, 100))).toBeCloseTo(90, 1);
});
