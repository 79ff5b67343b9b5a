import { expect, test } from 'vitest';
import { bearingDeg, destinationOf, haversineKm, wrapLongitude } from './geo.ts';
import { signedRingAreaKm2 } from './rings.ts';

test('the way from Tokyo to San Francisco leads there, across the date line', () => {
  const ends = [35.68, 139.77, 37.77, -122.42] as const;
  expect(haversineKm(...ends)).toBeCloseTo(8_270, -1);
  const arrival = destinationOf(35.68, 139.77, bearingDeg(...ends), haversineKm(...ends) * 1_000);
  expect(arrival).toEqual({ lat: expect.closeTo(37.77), lon: expect.closeTo(-122.42) });
  expect([190, -181, 725].map(wrapLongitude)).toEqual([-170, 179, 5]);
});

test('a ring tells by its sign which way it runs', () => {
  const clockwise = [
    [0, 0],
    [0, 1],
    [1, 1],
    [1, 0],
  ] as const;
  expect(signedRingAreaKm2(clockwise)).toBeCloseTo(12_364, -1);
  expect(signedRingAreaKm2(clockwise.toReversed())).toBeCloseTo(-12_364, -1);
});
