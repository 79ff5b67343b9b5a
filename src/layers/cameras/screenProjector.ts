import { type Cartesian3, Matrix4 } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { StyleLens } from '../../overlay/styleLens.ts';
import { Horizon } from '../../overlay/world/horizon.ts';

/** Finds many places on the canvas for one pose of the camera, without garbage. */
export class ScreenProjector {
  readonly horizon = new Horizon();
  width = 0;
  height = 0;
  /** The result of the last `project`, in CSS pixels. */
  x = 0;
  y = 0;
  readonly #matrix = new Matrix4();
  readonly #lens = new StyleLens();

  /** Takes the camera's present pose. */
  aim({ camera, scene }: GlobeViewer): this {
    const { canvas } = scene;
    this.#lens.read(scene);
    Matrix4.multiply(camera.frustum.projectionMatrix, camera.viewMatrix, this.#matrix);
    this.horizon.setCamera(camera.positionWC);
    this.width = canvas.clientWidth || canvas.width;
    this.height = canvas.clientHeight || canvas.height;
    return this;
  }

  /** False behind the camera. */
  project({ x, y, z }: Cartesian3): boolean {
    const m = this.#matrix as unknown as Float64Array;
    const w = m[3]! * x + m[7]! * y + m[11]! * z + m[15]!;
    if (!(w > 0)) return false;
    const right = (m[0]! * x + m[4]! * y + m[8]! * z + m[12]!) / w;
    const up = (m[1]! * x + m[5]! * y + m[9]! * z + m[13]!) / w;
    const half = 0.5 * this.#lens.shrinkAt(right, up);
    this.x = (0.5 + right * half) * this.width;
    this.y = (0.5 - up * half) * this.height;
    return true;
  }

  /** Before the horizon and on the canvas, or beyond its edges by at most this share of its size. */
  isInView(position: Cartesian3, marginRatio = 0): boolean {
    return (
      this.horizon.isPointVisible(position) &&
      this.project(position) &&
      Math.abs(this.x / this.width - 0.5) <= 0.5 + marginRatio &&
      Math.abs(this.y / this.height - 0.5) <= 0.5 + marginRatio
    );
  }
}
