import { BoundingSphere, Cartesian3, HeadingPitchRange } from '@cesium/engine';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import { flyToFreeView, freeView, largestGap } from './freeView.ts';

let viewer: GlobeViewer;

beforeAll(() => {
  viewer = createTestGlobe({ width: 300, height: 400 });
  viewer.useDefaultRenderLoop = false;
  // A sheet over the lower part and a panel at the left.
  document.body.insertAdjacentHTML(
    'beforeend',
    `<div id="command-dock" style="position: absolute; top: 206px; left: 0; width: 300px; height: 194px"></div>
    <div id="left-panel-stack" style="position: absolute; top: 0; left: 0; width: 94px; height: 300px"></div>`,
  );
});

afterAll(() => viewer.destroy());

test('finds the part of the view that nothing covers', () => {
  const view = { x: 0, y: 0, w: 1000, h: 800 };
  const left = { x: 10, y: 60, w: 290, h: 500 };
  const right = { x: 700, y: 60, w: 300, h: 700 };
  const dock = { x: 200, y: 700, w: 600, h: 200 };
  expect(largestGap(view, [right, dock, left])).toEqual({ x: 300, y: 0, w: 400, h: 700 });
  expect(largestGap(view, [])).toEqual(view);
  expect(largestGap(view, [view])).toEqual(view);
});

test.each([
  ['seen at a slant', new HeadingPitchRange(0.6, -0.5, 0)],
  ['seen from straight above', new HeadingPitchRange(0, -Math.PI / 2, 50_000)],
])('shows a target in the middle of the free part, %s', (_, offset) => {
  expect(freeView(viewer.canvas)).toEqual({ x: 100, y: 0, w: 200, h: 200 });

  const center = Cartesian3.fromDegrees(12, 47);
  flyToFreeView(viewer, new BoundingSphere(center, 10_000), { offset, duration: 0 });

  const { x, y } = viewer.scene.cartesianToCanvasCoordinates(center)!;
  expect(Math.hypot(x - 200, y - 100)).toBeLessThan(3);
  expect(Math.abs(Math.sin(viewer.camera.roll))).toBeLessThan(0.01);
  if (offset.range) expect(Cartesian3.distance(viewer.camera.positionWC, center)).toBeCloseTo(offset.range, 0);
});
