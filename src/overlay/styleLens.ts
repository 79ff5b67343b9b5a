/** What labels and picking must know of the visual styles, since some move the picture away from where things are. */

import { Cartesian2, type Cartesian3, type Scene } from '@cesium/engine';

/**
 * The lens of the night-vision style. With c the offset from the screen's centre (-1 to 1), r2 its squared length and
 * k = strength × the stage's intensity, a pixel shows the scene at c × (1 + square × k × r2 + fourth × k × r2²).
 */
export const NVG_LENS = Object.freeze({ strength: 0.5, square: 0.5, fourth: 0.15 });
/** The same `square` for the CRT's glass, at the end of its Distortion slider. */
export const CRT_CURVATURE = 0.4;

/** The name of a style's stage among the scene's post-process stages. */
export function styleStageName(styleId: string): string {
  return `zelmora_${styleId}`;
}

type LensScene = Pick<Scene, 'postProcessStages' | 'canvas'>;

/** For every pick by the pointer: the point of the scene that is seen at a point of the canvas. */
export function scenePointAt(scene: LensScene, point: Cartesian2): Cartesian2 {
  return new StyleLens().read(scene).scenePointAt(point, scene.canvas);
}

/** For a single marker over the globe: where a world position is seen on the canvas. Undefined behind the camera. */
export function projectAsSeen(scene: Scene, position: Cartesian3, result?: Cartesian2): Cartesian2 | undefined {
  const point = scene.cartesianToCanvasCoordinates(position, result);
  return point && new StyleLens().read(scene).moveToSeen(point, scene.canvas.clientWidth, scene.canvas.clientHeight);
}

/** How the styles bend the picture at present. Offsets are from the screen's centre, -1 to 1. */
export class StyleLens {
  #square = 0;
  #fourth = 0;

  read({ postProcessStages: stages }: Pick<Scene, 'postProcessStages'>): this {
    this.#square = this.#fourth = 0;
    for (let index = 0; index < stages.length; index += 1) {
      const { enabled, name, uniforms } = stages.get(index);
      if (!enabled) continue;
      if (name === styleStageName('retro')) this.#square += CRT_CURVATURE * uniforms.distortion * uniforms.intensity;
      if (name !== styleStageName('surveillance')) continue;
      this.#square += NVG_LENS.square * NVG_LENS.strength * uniforms.intensity;
      this.#fourth += NVG_LENS.fourth * NVG_LENS.strength * uniforms.intensity;
    }
    return this;
  }

  /** The factor that takes an offset in the scene to where it is seen. What lies off the screen stays there. */
  shrinkAt(x: number, y: number): number {
    if (this.#square === 0 || Math.abs(x) > 1 || Math.abs(y) > 1) return 1;
    const r2 = x * x + y * y;
    const square = this.#square * r2;
    const fourth = this.#fourth * r2 * r2;
    let factor = 1;
    // Three of Newton's steps come within a pixel.
    for (let step = 0; step < 3; step += 1) {
      const f2 = factor * factor;
      factor -= (factor * (1 + f2 * (square + f2 * fourth)) - 1) / (1 + f2 * (3 * square + 5 * f2 * fourth));
    }
    return factor;
  }

  /** Moves a projected point, in pixels of a canvas of this size, to where it is seen. */
  moveToSeen(point: Cartesian2, width: number, height: number): Cartesian2 {
    if (this.#square === 0) return point;
    const dx = point.x - width / 2;
    const dy = point.y - height / 2;
    const change = this.shrinkAt((2 * dx) / width, (2 * dy) / height) - 1;
    point.x += dx * change;
    point.y += dy * change;
    return point;
  }

  /** The point of the scene that is seen at a point of the canvas. */
  scenePointAt({ x, y }: Cartesian2, canvas: { clientWidth: number; clientHeight: number }): Cartesian2 {
    if (this.#square === 0) return new Cartesian2(x, y);
    const [dx, dy] = [x - canvas.clientWidth / 2, y - canvas.clientHeight / 2];
    const r2 = ((2 * dx) / canvas.clientWidth) ** 2 + ((2 * dy) / canvas.clientHeight) ** 2;
    const growth = r2 * (this.#square + r2 * this.#fourth);
    return new Cartesian2(x + dx * growth, y + dy * growth);
  }
}
