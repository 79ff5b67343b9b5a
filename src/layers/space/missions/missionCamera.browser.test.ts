import { Cartesian3, Matrix4 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { createTestGlobe, drawnFrames } from '../../../engine/testing/testGlobe.ts';
import { freeCamera } from '../../../overlay/camera/takeCamera.ts';
import type { Mission } from './mission.ts';
import { MissionCamera } from './missionCamera.ts';

test('shows the launch pad clear of a sheet and upright, also while the user zooms, until somebody takes the camera', async () => {
  const viewer = createTestGlobe({ width: 300, height: 400 });
  document.body.insertAdjacentHTML(
    'beforeend',
    '<div id="command-dock" style="position: absolute; inset: 160px auto auto 0; width: 300px; height: 240px"></div>',
  );
  const { camera, scene } = viewer;
  const site = Cartesian3.fromDegrees(-80, 28);
  const missionCamera = new MissionCamera(viewer);
  const isAnchored = () => !Matrix4.equals(camera.transform, Matrix4.IDENTITY);
  const orbitPath = [Cartesian3.negate(site, new Cartesian3())];
  missionCamera.focusMission({ site, flight: { orbitPath } } as unknown as Mission);
  await expect.poll(isAnchored, { timeout: 20_000 }).toBe(true);
  const expectInSight = () => {
    const { x, y } = scene.cartesianToCanvasCoordinates(site)!;
    expect(x).toBeCloseTo(150, 0);
    expect(y).toBeGreaterThan(80);
    expect(y).toBeLessThan(150);
    expect(Math.cos(camera.heading)).toBeCloseTo(1);
  };
  expectInSight();
  for (const zoomM of [9_000_000, 6_000_000, 2_000_000]) {
    camera.zoomIn(zoomM);
    await drawnFrames(viewer, 1);
    expectInSight();
    expect(camera.position.z / Cartesian3.magnitude(camera.position)).toBeGreaterThan(0.7); // still from above
  }
  freeCamera();
  expect(isAnchored()).toBe(false);
  viewer.destroy();
});
