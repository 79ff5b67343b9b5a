import { Cartesian3, type Scene } from '@cesium/engine';
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import { Horizon } from '../../../../overlay/world/horizon.ts';

interface Sprites {
  readonly length: number;
  get(index: number): { readonly position: Cartesian3; show: boolean };
}

/** Hides those sprites of a collection that lie behind the Earth. They ignore depth, and would shine through. */
export function createHorizonCuller(scene: Scene, sprites: Sprites) {
  const horizon = new Horizon();
  const seenFrom = new Cartesian3();
  let stopListening: (() => void) | null = null;

  function cull(): void {
    horizon.setCamera(Cartesian3.clone(scene.camera.positionWC, seenFrom));
    for (let index = 0; index < sprites.length; index++) {
      const sprite = sprites.get(index);
      sprite.show = horizon.isPointVisible(sprite.position);
    }
  }

  function stop(): void {
    stopListening?.();
    stopListening = null;
  }

  return {
    /** Call it after the sprites changed. While there are any, it follows the camera by itself. */
    update(): void {
      cull();
      if (sprites.length === 0) stop();
      else {
        stopListening ??= listenToScene(scene.preRender, 'street-level horizon', () => {
          if (!seenFrom.equals(scene.camera.positionWC)) cull();
        });
      }
    },
    stop,
  };
}
