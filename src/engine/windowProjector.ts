import { type Cartesian2, type Cartesian3, Matrix4, type Scene } from '@cesium/engine';

const MARGIN_PX = 100;

/**
 * Finds where many places lie on the canvas. The engine's `worldToWindowCoordinates` measures the canvas anew for each,
 * which takes 80 ms for 12,000.
 */
export class WindowProjector {
  readonly #matrix = new Matrix4();
  width = 0;
  height = 0;

  /** Once before each pass. */
  setView({ camera, canvas }: Pick<Scene, 'camera' | 'canvas'>): this {
    Matrix4.multiply(camera.frustum.projectionMatrix, camera.viewMatrix, this.#matrix);
    this.width = canvas.clientWidth;
    this.height = canvas.clientHeight;
    return this;
  }

  /** In CSS pixels from the top left corner; null behind the camera. */
  project({ x, y, z }: Cartesian3, result: Cartesian2): Cartesian2 | null {
    const m = this.#matrix;
    const w = m[3]! * x + m[7]! * y + m[11]! * z + m[15]!;
    if (w <= 0) return null;
    result.x = ((1 + (m[0]! * x + m[4]! * y + m[8]! * z + m[12]!) / w) * this.width) / 2;
    result.y = ((1 - (m[1]! * x + m[5]! * y + m[9]! * z + m[13]!) / w) * this.height) / 2;
    return result;
  }

  /** Whether a point, or the box from it to a second one, comes within 100 pixels of the canvas. */
  isNearCanvas(least: Cartesian2, most = least): boolean {
    return (
      most.x >= -MARGIN_PX &&
      least.x <= this.width + MARGIN_PX &&
      most.y >= -MARGIN_PX &&
      least.y <= this.height + MARGIN_PX
    );
  }
}
