import { hasDrawnTiles } from '../../engine/drawnTiles.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { shownTileset } from '../ground/meshFloor.ts';

/** A slow map, or a view without ground, must not keep the rest of the page waiting. */
const MAX_WAIT_MS = 10_000;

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
      const ground = scene.globe.show ? scene.globe : shownTileset(scene);
      if (ground?.tilesLoaded && hasDrawnTiles(ground)) finish();
    }),
  );
  return () => waiting.destroy();
}
