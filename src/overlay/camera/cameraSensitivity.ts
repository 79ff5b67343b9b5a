/**
 * Several layers want the camera to report smaller movements than it does by itself. Each claims
 * the threshold that it needs, and the camera uses the smallest.
 */
import type { Camera } from '@cesium/engine';

/** The engine's own threshold, for a camera that has none. */
const CAMERA_BASE_SENSITIVITY = 0.5;

type SensitiveCamera = Pick<Camera, 'percentageChanged'>;

interface Sensitivity {
  base: number;
  claims: Map<string, number>;
}

const sensitivities = new WeakMap<SensitiveCamera, Sensitivity>();

/** Returns the camera's new threshold, or null when the value is not a finite number. */
export function claimCameraSensitivity(camera: SensitiveCamera, owner: string, value: number): number | null {
  if (!Number.isFinite(value)) return null;
  const sensitivity = sensitivities.get(camera) ?? {
    base: Number.isFinite(camera.percentageChanged) ? camera.percentageChanged : CAMERA_BASE_SENSITIVITY,
    claims: new Map(),
  };
  sensitivities.set(camera, sensitivity);
  sensitivity.claims.set(owner, value);
  return apply(camera, sensitivity);
}

/** Returns the camera's new threshold, or null when nobody has a claim on this camera. */
export function releaseCameraSensitivity(camera: SensitiveCamera, owner: string): number | null {
  const sensitivity = sensitivities.get(camera);
  if (!sensitivity) return null;
  if (!sensitivity.claims.delete(owner)) return camera.percentageChanged;
  if (sensitivity.claims.size === 0) sensitivities.delete(camera);
  return apply(camera, sensitivity);
}

function apply(camera: SensitiveCamera, { base, claims }: Sensitivity): number {
  camera.percentageChanged = Math.min(base, ...claims.values());
  return camera.percentageChanged;
}
