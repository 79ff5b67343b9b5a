import type { Cartographic, Scene } from '@cesium/engine';

interface UntypedScene {
  readonly tweens: { readonly length: number };
  getHeight(place: Cartographic): number | undefined;
}

/** Whether the engine is flying the camera somewhere. */
export function isCameraFlying(scene: Scene): boolean {
  return (scene as unknown as UntypedScene).tweens.length > 0;
}

/** How high above the ellipsoid the ground is drawn here, terrain or 3D tiles; unknown where nothing is loaded. */
export function drawnGroundHeight(scene: Scene, place: Cartographic): number | undefined {
  return (scene as unknown as UntypedScene).getHeight(place);
}
