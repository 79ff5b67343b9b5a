import type { Camera } from '@cesium/engine';

/** Two equal keys mean that the camera has not moved. Null while it has no position. */
export function cameraKey({ camera }: { readonly camera: Camera }): string | null {
  const { x, y, z } = camera.positionWC;
  if (!Number.isFinite(x + y + z)) return null;
  return [x, y, z, camera.heading * 1000, camera.pitch * 1000, camera.roll * 1000].map(Math.round).join(',');
}
