import { Cartesian3, Matrix4 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { buildCatalogFromSources, seedCatalog } from './catalog.ts';
import {
  activationProbeClampRange,
  computeFrustumGeometry,
  footprintPoseHash,
  frustumCartesians,
  planeMatrixFor,
} from './frustum.ts';
import { ensureCameraPose, isHeadingEstimated, normalizeCalibration } from './pose.ts';

const cameraOf = (row: object) => buildCatalogFromSources([{ id: 'a', lat: 30, lon: -97, ...row }])[0]!;

test('null and empty text are absent, and numbers out of range are clamped', () => {
  expect(cameraOf({ fovDeg: null, pitchDeg: '', rangeM: 50, mountHeightM: '500', type: 'stream' })).toMatchObject({
    ...{ fovDeg: 74, pitchDeg: -17, rangeM: 120, mountHeightM: 120, feedType: 'hls' },
  });
  const rows = [{ id: 'a', lat: null, lon: 1 }, { id: 'b', lat: 1, lon: '' }, { id: ' ', lat: 1, lon: 1 }, null];
  expect(buildCatalogFromSources(rows)).toEqual([]);
});

test('a seed fills the gaps of a row with its id', () => {
  expect(seedCatalog()).toHaveLength(18);
  const [camera] = buildCatalogFromSources([{ id: 'nyc-midtown-w' }]);
  expect(camera).toMatchObject({ city: 'New York', headingDeg: 206, headingConfidence: 'high', sourceKind: 'seed' });
  expect(camera!.lat).toBeCloseTo(40.7484 + 120 / 111_320, 6);
});

test('a calibration always starts from the base pose, and stays within limits', () => {
  const camera = cameraOf({ headingDeg: 300, pitchDeg: -40, rangeM: 2000 });
  camera.calibration = normalizeCalibration({ headingDeg: 170, pitchDeg: -90, rangeScale: 3 });
  ensureCameraPose(camera);
  ensureCameraPose(camera);
  expect(camera).toMatchObject({ headingDeg: 110, pitchDeg: -70, rangeM: 5000 });
  expect([camera, { ...camera, calSource: 'manual' as const }].map(isHeadingEstimated)).toEqual([true, false]);
});

test('the cap clears flat ground by 2 m, and measured ground lifts it by at most 60 m more', () => {
  const camera = cameraOf({});
  const bottomOver = (supports?: Record<string, number>) =>
    computeFrustumGeometry(camera, 100, supports).corners.bl.alt;
  expect(bottomOver()).toBeCloseTo(102);
  expect(bottomOver({ bm: 120 })).toBeCloseTo(122);
  expect(bottomOver({ bm: 400 })).toBeCloseTo(162);
  expect([300, 10, 700].map((hitM) => activationProbeClampRange(700, hitM))).toEqual([296, 12, null]);
  expect(footprintPoseHash({ ...camera, headingDeg: camera.headingDeg + 0.1 })).not.toBe(footprintPoseHash(camera));
});

test.each([
  [30, -97],
  [-45, 179.9999],
])("the picture's top left corner is the frustum's, at %d, %d", (lat, lon) => {
  const camera = cameraOf({ lat, lon, headingDeg: 80 });
  const geometry = computeFrustumGeometry(camera, 0);
  const { capCenter, tl } = frustumCartesians(geometry);
  const matrix = planeMatrixFor(camera, geometry, capCenter);
  const corner = Matrix4.multiplyByPoint(matrix, new Cartesian3(-0.5, 0.5, 0), new Cartesian3());
  expect(Cartesian3.distance(corner, tl)).toBeLessThan(3);
});
