import type { Cartesian2, Cartesian3 } from '@cesium/engine';
import type { GlobeViewer } from './globeViewer.ts';

type Scene = GlobeViewer['scene'];

interface Picking {
  pick(scene: Scene, point: Cartesian2, widthPx: number, heightPx: number, most: number): unknown[];
}

/** What can be seen around a point of the canvas, nearest to the point first. One pass finds all of it. */
export function pickAround(scene: Scene, point: Cartesian2, reachPx: number, most = 32): unknown[] {
  const { _picking } = scene as unknown as { _picking: Picking };
  const density = scene.drawingBufferWidth / scene.canvas.clientWidth;
  const size = 2 * Math.max(1, Math.round(reachPx * density)) + 1;
  return _picking.pick(scene, point, size, size, most);
}

/**
 * The position that is drawn at a point of the canvas. The engine reads the depth of the last frame by the near and far
 * planes of its last pass. After a pick these differ, and over 3D tiles the position is off by a tenth of its distance.
 * Then the point is picked first, which draws its depth anew.
 */
export function pickDrawnPosition(scene: Scene, point: Cartesian2): Cartesian3 | undefined {
  if (!scene.pickPositionSupported) return undefined;
  const { frameState } = scene as unknown as { frameState?: { passes: { render: boolean } } };
  if (frameState?.passes.render === false) scene.pick(point, 1, 1);
  return scene.pickPosition(point);
}
