import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { radians } from '../../../../../contract/geo.ts';
import { tilesForBounds } from '../../../../app/vectorTiles/tileMaths.ts';
import { createTestViewer } from '../../testing/testViewer.ts';
import { viewBoundsOf } from './viewCoverage.ts';

test('a slanted view over high land covers the streets in front of the camera', () => {
  const { scene, camera } = createTestViewer().viewer;
  const [lat, lon] = [19.43, -99.13];
  camera.setView({
    destination: Cartesian3.fromDegrees(lon, lat, 2_500),
    orientation: { heading: 0, pitch: radians(-25), roll: 0 },
  });
  // From 260 m above the city, the middle of the screen lies 560 m to the north.
  const [middle] = tilesForBounds({ south: lat + 0.005, north: lat + 0.0051, west: lon, east: lon + 0.0001 }, 14);
  expect(viewBoundsOf(scene, 0)!.coverage!.detail).not.toContainEqual(middle);
  expect(viewBoundsOf(scene, 2_240)!.coverage!.detail).toContainEqual(middle);
});
