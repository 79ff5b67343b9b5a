import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test } from 'vitest';
import { createTestGlobe, drawnFrames } from './testing/testGlobe.ts';

test.each([
  ['after a flight, although the pointer has not moved', 300_000, [30, 52]],
  // Rounding decides whether the engine finds a way from the pointer to the middle.
  ['from high up', 1_500_000, [10, 20, 30, 40, 50]],
] as const)('a zoom at the exact middle stays where the camera is: %s', async (_when, heightM, latitudes) => {
  const viewer = createTestGlobe({ width: 300, height: 200 });
  onTestFinished(() => viewer.destroy());
  const { canvas, camera, scene } = viewer;
  scene.globe.show = true;
  scene.screenSpaceCameraController.inertiaZoom = 1; // none: no zoom goes on after its turn
  const { left, top } = canvas.getBoundingClientRect();
  const pointer = { clientX: left + 150, clientY: top + 100 };
  let timeStamp = 0;
  canvas.dispatchEvent(new PointerEvent('pointermove', { pointerType: 'mouse', ...pointer }));
  for (const latitude of latitudes) {
    camera.setView({ destination: Cartesian3.fromDegrees(4, latitude, heightM) });
    do await drawnFrames(viewer);
    while (!scene.globe.tilesLoaded);
    timeStamp += 5_000;
    const turn = new WheelEvent('wheel', { deltaY: 120, ...pointer });
    canvas.dispatchEvent(Object.defineProperty(turn, 'timeStamp', { value: timeStamp }));
    viewer.render();
    const { positionCartographic: at } = camera;
    expect(at.height).toBeGreaterThan(1.03 * heightM);
    expect((at.longitude * 180) / Math.PI).toBeCloseTo(4, 1);
    expect((at.latitude * 180) / Math.PI).toBeCloseTo(latitude, 1);
  }
});
