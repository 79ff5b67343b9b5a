import { type Cartesian2, type Cartesian3, Cartesian4, Matrix4, type Scene } from '@cesium/engine';

const MARGIN_PX = 100;

/** Projects many points with one matrix; `update` reads the camera. */
export class ScreenProjector {
  width = 0;
  height = 0;
  readonly #scene: Scene;
  readonly #matrix = new Matrix4();
  readonly #clip = new Cartesian4();

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  update(): this {
    const { camera, canvas } = this.#scene;
    Matrix4.multiply(camera.frustum.projectionMatrix, camera.viewMatrix, this.#matrix);
    this.width = canvas.clientWidth;
    this.height = canvas.clientHeight;
    return this;
  }

  /** False behind the camera. */
  project(point: Cartesian3, result: Cartesian2): boolean {
    const clip = Cartesian4.fromElements(point.x, point.y, point.z, 1, this.#clip);
    const { x, y, w } = Matrix4.multiplyByVector(this.#matrix, clip, clip);
    result.x = ((x / w + 1) * this.width) / 2;
    result.y = ((1 - y / w) * this.height) / 2;
    return w > 0;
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
