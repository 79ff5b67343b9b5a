import type { Cesium3DTileset } from '@cesium/engine';
import { hasDrawnTiles } from '../../engine/drawnTiles.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { governorRequestRender } from '../renderGovernor.ts';

/**
 * Seen from low down, air without ground behind it fills the view with glaring white. So it appears with the first
 * piece of the globe, or of the 3D tiles where those are shown. Returns a function that shows it for good.
 */
export function showSkyOverGround({ scene }: GlobeViewer, tileset: Cesium3DTileset | null): () => void {
  const { skyAtmosphere: sky, globe } = scene;
  if (!sky) return () => {};
  const awaited = new Set(tileset ? [globe, tileset] : [globe]);
  const ground = () => (tileset && !globe.show ? tileset : globe);
  const stops = [
    listenToScene(scene.preUpdate, 'sky', () => {
      sky.show = !awaited.has(ground());
    }),
    listenToScene(scene.postRender, 'first ground', () => {
      if (!awaited.has(ground()) || !hasDrawnTiles(ground())) return;
      awaited.delete(ground());
      governorRequestRender('first ground');
      if (awaited.size === 0) showForGood();
    }),
  ];
  function showForGood(): void {
    for (const stop of stops) stop();
    sky!.show = true;
  }
  return showForGood;
}
