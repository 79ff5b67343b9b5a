import { Cartesian2, type Cartesian3, type Scene } from '@cesium/engine';

/** The point of the ellipsoid in the middle of the canvas; undefined when that shows the sky. */
export function pickViewMiddle({ camera, canvas }: Pick<Scene, 'camera' | 'canvas'>): Cartesian3 | undefined {
  return camera.pickEllipsoid(new Cartesian2(canvas.clientWidth / 2, canvas.clientHeight / 2));
}
