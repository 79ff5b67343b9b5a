import { Cartesian2, Cartesian3, Color } from '@cesium/engine';
import { expect, test } from 'vitest';
import { pickDrawnPosition } from './scenePicks.ts';
import { createTestGlobe, drawnFrames } from './testing/testGlobe.ts';

test('a drawn position stays the same after something else was picked', async () => {
  const viewer = createTestGlobe();
  const { camera, scene } = viewer;
  scene.globe.show = false;
  const dimensions = new Cartesian3(4_000, 4_000, 4_000);
  viewer.entities.add({ position: Cartesian3.fromDegrees(0, 0.1), box: { dimensions, material: Color.RED } });
  // The frame reaches this far, and a pick of the box does not.
  viewer.entities.add({ position: Cartesian3.fromDegrees(0, 40, 3_000_000), point: { pixelSize: 5 } });
  const destination = Cartesian3.fromDegrees(0, 0, 2_000);
  camera.setView({ destination, orientation: { heading: 0, pitch: 0, roll: 0 } });

  const distanceM = () => {
    const position = pickDrawnPosition(scene, new Cartesian2(150, 115));
    return position && Cartesian3.distance(position, camera.positionWC);
  };
  const inNewFrame = () => drawnFrames(viewer).then(distanceM);
  await expect.poll(inNewFrame, { timeout: 20_000 }).toBeGreaterThan(0);
  const before = await inNewFrame();
  await drawnFrames(viewer);
  scene.pick(new Cartesian2(110, 115));
  expect(distanceM()).toBeCloseTo(before!, -2);
  viewer.destroy();
});
