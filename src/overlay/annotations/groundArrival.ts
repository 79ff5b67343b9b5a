import type { Scene } from '@cesium/engine';
import { shownTileset } from '../../app/ground/meshFloor.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';

/**
 * Calls each time that the ground in view has arrived in full, terrain and 3D tiles. Returns a function that unsubscribes.
 */
export function onGroundArrival(scene: Scene, listener: () => void): () => void {
  let isThere = true;
  return listenToScene(scene.postRender, 'Ground arrival', () => {
    const wasThere = isThere;
    isThere = (!scene.globe.show || scene.globe.tilesLoaded) && (shownTileset(scene)?.tilesLoaded ?? true);
    if (isThere && !wasThere) listener();
  });
}
