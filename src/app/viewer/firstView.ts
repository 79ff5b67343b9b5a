import type { Scene } from '@cesium/engine';
import { hasDrawnTiles } from '../../engine/drawnTiles.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { mapPixelWidth, pickGroundInView, TOO_COARSE_PX } from '../../engine/pictureDetail.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { shownTileset } from '../ground/meshFloor.ts';

/** A slow map must not keep the rest of the page waiting. */
const MAX_WAIT_MS = 10_000;

/**
 * Resolves when there is something to see: a map that may still be coarse, or all that will come of one that stays coarser.
 * Never while no frames are drawn, as in a tab in the background.
 */
export function untilMapShows({ scene }: Pick<GlobeViewer, 'scene'>, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const stop = listenToScene(scene.postRender, 'First map', () => {
      const tileset = scene.globe.show ? null : shownTileset(scene);
      if (mapPixelWidth(scene, tileset) > TOO_COARSE_PX && !isGroundWhole(scene)) return;
      stop();
      resolve();
    });
    signal.addEventListener('abort', stop, { once: true });
    scene.requestRender();
  });
}

/** Calls once, when the ground in view has been drawn in full: for work that would delay that. Returns the removal. */
export function afterFirstView({ scene }: Pick<GlobeViewer, 'scene'>, listener: () => void): () => void {
  const waiting = new Lifetime();
  function finish(): void {
    waiting.destroy();
    listener();
  }
  waiting.timeout(finish, MAX_WAIT_MS);
  waiting.add(
    listenToScene(scene.postRender, 'First view', () => {
      if (isGroundWhole(scene)) finish();
    }),
  );
  return () => waiting.destroy();
}

/** Also true for a view of nothing but the sky. */
function isGroundWhole(scene: Scene): boolean {
  const ground = scene.globe.show ? scene.globe : shownTileset(scene);
  return ground?.tilesLoaded === true && (hasDrawnTiles(ground) || !pickGroundInView(scene));
}
