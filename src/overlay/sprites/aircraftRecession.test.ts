import { type Billboard, Color } from '@cesium/engine';
import { afterEach, expect, test } from 'vitest';
import {
  aircraftRecessionFactors,
  applyAircraftBillboardTreatment,
  cameraLimbDistanceM,
  resetAircraftRecessionParams,
  setAircraftRecessionParams,
} from './aircraftRecession.ts';

afterEach(resetAircraftRecessionParams);

test.each([
  [1_000_000, 0.5, 1, 1],
  [1_000_000, 1, 0.45, 0.35],
  [4_000_000, 1, 0.725, 0.675],
  [4_500_000, 1, 1, 1],
])('from %i m, an aircraft at %f of the way to the horizon', (cameraHeightM, ratio, scale, alpha) => {
  const factors = aircraftRecessionFactors({
    cameraHeightM,
    cameraDistanceM: ratio * cameraLimbDistanceM(cameraHeightM),
  });
  expect(factors.scale).toBeCloseTo(scale);
  expect(factors.alpha).toBeCloseTo(alpha);
});

test('never fades an aircraft away altogether, and writes only what changed', () => {
  const billboard = { scale: 1, color: Color.WHITE.clone() } as Billboard;
  const treatment = {
    billboard,
    baseScale: 0.7,
    baseAlpha: 1,
    baseColor: Color.CYAN,
    focusFactor: 0.25,
    cameraHeightM: 1_000_000,
    cameraDistanceM: cameraLimbDistanceM(1_000_000),
  };
  expect(applyAircraftBillboardTreatment(treatment)).toMatchObject({ alpha: 0.2, scaleWrites: 1, alphaWrites: 1 });
  expect(billboard.color).toMatchObject({ red: 0, green: 1, blue: 1, alpha: 0.2 });
  expect(applyAircraftBillboardTreatment(treatment)).toMatchObject({ scaleWrites: 0, alphaWrites: 0 });
});

test('keeps the heights between which the effect goes in order', () => {
  expect(setAircraftRecessionParams({ globeViewBlendStartM: 5_000_000 })).toMatchObject({
    globeViewBlendStartM: 4_499_999,
    globeViewBlendEndM: 4_500_000,
  });
});
