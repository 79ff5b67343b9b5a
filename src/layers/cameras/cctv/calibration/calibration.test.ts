import { Cartesian3, Ray } from '@cesium/engine';
import { expect, test } from 'vitest';
import type { SafeStorage } from '../../../../lib/storage.ts';
import { buildCatalogFromSources } from '../model/catalog.ts';
import { computeFrustumGeometry, frustumCartesians, poseAxes } from '../model/frustum.ts';
import { DEFAULT_CALIBRATION, ensureCameraPose, normalizeCalibration } from '../model/pose.ts';
import { migrateRangeScaleForFloor, readCalibrationStoreV2, storeCalibration } from './calibrationStore.ts';
import { addScaled, startGizmoDrag } from './gizmoDrag.ts';

function storageOf(text: string): SafeStorage {
  return {
    read: () => text,
    write(_, next) {
      text = next;
      return true;
    },
    remove: () => true,
  };
}

test('a broken entry costs only itself, old ones keep their range, and a default one is removed', () => {
  const storage = storageOf(JSON.stringify({ a: { values: { headingDeg: 400 } }, b: 7, c: { values: [] } }));
  storeCalibration(storage, 'd', { ...DEFAULT_CALIBRATION, heightM: 3 });
  const entries = readCalibrationStoreV2(storage);
  expect([...entries.keys()]).toEqual(['a', 'd']);
  expect(migrateRangeScaleForFloor(entries.get('a')!, 150)).toMatchObject({ headingDeg: 180, rangeScale: 1.47 });
  expect(migrateRangeScaleForFloor(entries.get('d')!, 150).rangeScale).toBe(1);
  storeCalibration(storage, 'a', DEFAULT_CALIBRATION);
  expect([...readCalibrationStoreV2(storage).keys()]).toEqual(['d']);
});

test('each part of the gizmo follows the pointer', () => {
  const camera = buildCatalogFromSources([{ id: 'a', lat: 30, lon: -97, headingDeg: 0 }])[0]!;
  const positions = frustumCartesians(computeFrustumGeometry(camera, 0));
  const { mount, capCenter } = positions;
  const { east, north, up, right } = poseAxes(camera, mount);
  const eye = addScaled(addScaled(mount, up, 400), north, -300);
  const rayTo = (point: Cartesian3) => new Ray(eye, addScaled(point, eye, -1));
  const drag = (part: Parameters<typeof startGizmoDrag>[0], from: Cartesian3, to: Cartesian3) =>
    startGizmoDrag(part, camera, positions, 700, rayTo(from))!(rayTo(to))!;
  const ahead = addScaled(mount, north, 40);

  expect(drag('ring-heading', addScaled(ahead, east, -40), addScaled(ahead, east, 40)).headingDeg).toBeCloseTo(90);
  expect(drag('move-east', mount, addScaled(mount, east, 25)).offsetEastM).toBeCloseTo(25);
  expect(
    drag('handle-range', capCenter, Cartesian3.lerp(mount, capCenter, 2, new Cartesian3())).rangeScale,
  ).toBeCloseTo(2);
  expect(drag('handle-fov-l', capCenter, addScaled(capCenter, right, -300)).fovDeg).toBeCloseTo(46.4 - 74, 1);
  // The pitch ring is seen edge-on from here.
  expect(startGizmoDrag('ring-pitch', camera, positions, 700, rayTo(ahead))).toBeNull();
});

test('a drag of the range starts where an obstacle ends the view', () => {
  const camera = buildCatalogFromSources([{ id: 'a', lat: 30, lon: -97, headingDeg: 0 }])[0]!;
  const positions = frustumCartesians(computeFrustumGeometry({ ...camera, rangeM: 77 }, 0));
  const eye = addScaled(positions.mount, poseAxes(camera, positions.mount).right, 400);
  const ray = new Ray(eye, Cartesian3.normalize(addScaled(positions.capCenter, eye, -1), new Cartesian3()));
  camera.calibration = normalizeCalibration(startGizmoDrag('handle-range', camera, positions, 77, ray)!(ray)!);
  ensureCameraPose(camera);
  expect(camera.rangeM).toBeCloseTo(77);
});
