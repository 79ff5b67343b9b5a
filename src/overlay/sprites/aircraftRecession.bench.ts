import { BillboardCollection, Cartesian3, Color } from '@cesium/engine';
import { bench } from 'vitest';
import { applyAircraftBillboardTreatment, type BillboardTreatment, cameraLimbDistanceM } from './aircraftRecession.ts';

// Between two camera heights every aircraft near the horizon changes its size and its strength.
const HEIGHTS_M = [1_000_000, 1_400_000];
const AIRCRAFT = 10_000;

const collection = new BillboardCollection();
const billboards = Array.from({ length: AIRCRAFT }, (_, index) =>
  collection.add({ position: Cartesian3.fromDegrees(index % 360, (index % 170) - 85, 10_000) }),
);
const distances = billboards.map((_, index) => cameraLimbDistanceM(HEIGHTS_M[0]!) * (0.8 + (0.2 * index) / AIRCRAFT));

const treatment: BillboardTreatment = {
  billboard: billboards[0]!,
  baseScale: 0.7,
  baseAlpha: 1,
  baseColor: Color.WHITE,
  focusFactor: 1,
  cameraDistanceM: 0,
  cameraHeightM: 0,
};
const colour = new Color();
let frame = 0;

bench('floor: sizes and colours written to 10,000 billboards', () => {
  frame += 1;
  const strength = 0.4 + 0.2 * (frame % 2);
  for (const billboard of billboards) {
    billboard.scale = strength;
    billboard.color = Color.fromAlpha(Color.WHITE, strength, colour);
  }
});

bench('recession of 10,000 aircraft while the camera climbs', () => {
  frame += 1;
  treatment.cameraHeightM = HEIGHTS_M[frame % 2]!;
  for (let index = 0; index < AIRCRAFT; index++) {
    treatment.billboard = billboards[index]!;
    treatment.cameraDistanceM = distances[index]!;
    applyAircraftBillboardTreatment(treatment);
  }
});

bench('recession of 10,000 aircraft under a still camera', () => {
  for (let index = 0; index < AIRCRAFT; index++) {
    treatment.billboard = billboards[index]!;
    treatment.cameraDistanceM = distances[index]!;
    applyAircraftBillboardTreatment(treatment);
  }
});
