import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test } from 'vitest';
import { createTestGlobe } from './testing/testGlobe.ts';

test('fingers that spread threefold bring the camera three times nearer, and back', () => {
  const viewer = createTestGlobe({ width: 300, height: 200 });
  onTestFinished(() => viewer.destroy());
  const { canvas, camera } = viewer;
  canvas.setPointerCapture = () => {}; // it refuses made-up pointers
  camera.setView({ destination: Cartesian3.fromDegrees(8, 47, 900_000) });
  const { left, top } = canvas.getBoundingClientRect();
  function touch(type: string, gap: number): number {
    for (const pointerId of [1, 2]) {
      const clientX = left + 150 + (pointerId - 1.5) * gap;
      canvas.dispatchEvent(new PointerEvent(type, { pointerId, pointerType: 'touch', clientX, clientY: top + 100 }));
    }
    viewer.render();
    return camera.positionCartographic.height;
  }

  touch('pointerdown', 60);
  const heights = [80, 100, 140, 180, 140, 100, 80, 60].map((gap) => touch('pointermove', gap));
  expect(heights[3]! / 300_000).toBeCloseTo(1, 1);
  expect(heights[7]! / 900_000).toBeCloseTo(1, 1);
});
