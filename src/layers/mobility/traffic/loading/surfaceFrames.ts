import { Matrix4, type Scene } from '@cesium/engine';
import { shownTileset } from '../../../../app/ground/meshFloor.ts';
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import type { Lifetime } from '../../../../lib/lifetime.ts';

/** Knows whether the last frame shows the present view, so that its depth can be read, and whether it was complete. */
export class SurfaceFrames {
  readonly #scene: Scene;
  readonly #view = new Matrix4();
  #drawnSurface: object | null = null;
  #wasLoaded = false;

  constructor(scene: Scene, on: Lifetime) {
    this.#scene = scene;
    on.add(
      listenToScene(scene.postRender, 'traffic', () => {
        Matrix4.clone(scene.camera.viewMatrix, this.#view);
        this.#drawnSurface = this.surface;
        this.#wasLoaded = scene.globe.show ? scene.globe.tilesLoaded : shownTileset(scene)?.tilesLoaded === true;
      }),
    );
  }

  /** What the ground is drawn from: the terrain, or the 3D tiles. */
  get surface(): object | null {
    const { globe } = this.#scene;
    return globe.show ? globe.terrainProvider : shownTileset(this.#scene);
  }

  get isCurrent(): boolean {
    // The engine's camera trembles in its last digits even at rest.
    return (
      this.#drawnSurface === this.surface && Matrix4.equalsEpsilon(this.#view, this.#scene.camera.viewMatrix, 1e-3)
    );
  }

  get isReady(): boolean {
    return this.#wasLoaded && this.isCurrent;
  }
}
