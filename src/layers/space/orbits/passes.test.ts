import { Cartesian3, Matrix4 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { ISS_2014 } from '../testing/testSatellites.ts';
import { orbitTrackFromRecord } from './orbitTracks.ts';
import { hasVisibleInstant, predictSatellitePass, satelliteLookAngles } from './passes.ts';
import { orbitFrameModelMatrix, propagatePosition, satelliteRecordOf, worldPositionOf } from './propagation.ts';

// The expected figures are those that the Skyfield library publishes for these elements.
const satrec = satelliteRecordOf(ISS_2014)!;
const at = (time: string) => Date.parse(`2014-01-23T${time}Z`);
const search = { satrec, latDeg: 40.8939, lonDeg: -83.8917, minElevDeg: 30, fromMs: at('00:00:00') };
const near = (expected: number, tolerance: number) =>
  expect.toSatisfy((value) => Math.abs(value - expected) <= tolerance);

test('position and look angles agree with published figures', () => {
  const timeMs = at('11:18:07');
  expect(propagatePosition(satrec, new Date(timeMs))).toMatchObject({
    latitude: near(50.24372, 0.01),
    longitude: near(-86.38981, 0.01),
  });
  expect(satelliteLookAngles(satrec, timeMs, search.latDeg, search.lonDeg)).toMatchObject({
    elevDeg: near(16.2757, 0.01),
    azDeg: near(350.2557, 0.01),
  });
});

test.each([
  ['00:00:00', '06:25:37', '06:26:58', '06:28:19', false],
  ['06:30:00', '12:54:56', '12:56:27', '12:57:58', true],
  ['12:55:30', '12:55:30', '12:56:27', '12:57:58', true],
])('the pass from %s on agrees with published figures', (from, rise, peak, set, sunlit) => {
  expect(predictSatellitePass({ ...search, fromMs: at(from) })).toMatchObject({
    riseMs: near(at(rise), 2_000),
    maxElevMs: near(at(peak), 2_000),
    setMs: near(at(set), 2_000),
    sunlit,
    observerDark: !sunlit,
    visible: false,
  });
});

test('skips passes that nobody can see, and refuses searches out of range', () => {
  const pass = predictSatellitePass({ ...search, minElevDeg: 10, requireVisible: true });
  expect(pass).toMatchObject({ visible: true, maxElevMs: near(at('11:19:00'), 120_000) });
  for (const change of [{ latDeg: 89 }, { latDeg: 91 }, { horizonHours: 0 }, { fineStepSec: 0.05 }]) {
    expect(predictSatellitePass({ ...search, ...change })).toBeNull();
  }
});

test('finds a visible moment between two samples', () => {
  expect(hasVisibleInstant(0, 10_000, (timeMs) => [timeMs < 7_000, timeMs > 6_000])).toBe(true);
  expect(hasVisibleInstant(0, 10_000, (timeMs) => [timeMs < 6_000, timeMs > 7_000])).toBe(false);
});

test('a satellite stays on its ring while the Earth turns', () => {
  const { orbitPath, gmstAtBake, periodSec, positionAt } = orbitTrackFromRecord(
    'ISS',
    satrec,
    new Date(search.fromMs),
  )!;
  const later = new Date(search.fromMs + (1000 * periodSec) / 3);
  expect(Cartesian3.distance(orbitPath[0]!, orbitPath.at(-1)!)).toBeLessThan(1);
  const onRing = Matrix4.multiplyByPoint(orbitFrameModelMatrix(gmstAtBake, later), orbitPath[60]!, new Cartesian3());
  expect(Cartesian3.distance(onRing, worldPositionOf(positionAt(later)!))).toBeLessThan(50);
});
