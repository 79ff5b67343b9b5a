import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test } from 'vitest';
import { createTestGlobe, drawnFrames } from './testing/testGlobe.ts';

test('a zoom after a flight stays where the flight led, although the pointer has not moved', async () => {
  const viewer = createTestGlobe({ width: 300, height: 200 });
  onTestFinished(() => viewer.destroy());
  const { canvas, camera, scene } = viewer;
  scene.globe.show = true;
  scene.screenSpaceCameraController.inertiaZoom = 1; // none: no zoom goes on after its turn
  const { left, top } = canvas.getBoundingClientRect();
  const pointer = { clientX: left + 150, clientY: top + 100 };
  let timeStamp = 0;
  canvas.dispatchEvent(new PointerEvent('pointermove', { pointerType: 'mouse', ...pointer }));
  for (const longitude of [21, 4]) {
    camera.setView({ destination: Cartesian3.fromDegrees(longitude, 52, 300_000) });
    do await drawnFrames(viewer);
    while (!scene.globe.tilesLoaded);
    timeStamp += 5_000;
    const turn = new WheelEvent('wheel', { deltaY: 120, ...pointer });
    canvas.dispatchEvent(Object.defineProperty(turn, 'timeStamp', { value: timeStamp }));
    viewer.render();
    expect(camera.positionCartographic.height).toBeGreaterThan(310_000);
    expect((camera.positionCartographic.longitude * 180) / Math.PI).toBeCloseTo(longitude, 1);
  }
});
