import type { Scene } from '@cesium/engine';

interface UntypedScene {
  readonly tweens: { readonly length: number };
  readonly globeHeight: number | undefined;
}

/** Whether the engine is flying the camera somewhere. */
export function isCameraFlying(scene: Scene): boolean {
  return (scene as unknown as UntypedScene).tweens.length > 0;
}

/** How high above the ellipsoid the ground under the camera is drawn; unknown where nothing is loaded. */
export function groundUnderCamera(scene: Scene): number | undefined {
  const terrainM = scene.globe?.show ? scene.globe.getHeight(scene.camera.positionCartographic) : undefined;
  // 3D tiles are slow to measure. The engine does it once a frame, for where the camera was a moment ago.
  return terrainM ?? (scene as unknown as UntypedScene).globeHeight;
}
