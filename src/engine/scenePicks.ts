import type { Cartesian2 } from '@cesium/engine';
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
