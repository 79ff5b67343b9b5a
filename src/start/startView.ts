import { Cartesian3, EasingFunction, Math as EngineMath } from '@cesium/engine';
import type { GlobeViewer } from '../engine/globeViewer.ts';

/** Austin, Texas. */
const START = { lon: -97.7431, lat: 30.2672 };
const HIGH_M = 25_000;
const LOW_M = 600;
const PAUSE_MS = 500;

/**
 * Starts high above the first city and flies down to it, unless somebody takes the camera first. Returns a function
 * that cancels the flight.
 */
export function flyInToStartView(
  viewer: GlobeViewer,
  onCameraTaken?: (listener: () => void) => () => void,
): () => void {
  viewer.camera.setView({
    destination: Cartesian3.fromDegrees(START.lon, START.lat, HIGH_M),
    orientation: { heading: 0, pitch: EngineMath.toRadians(-90), roll: 0 },
  });
  const timer = setTimeout(() => {
    if (viewer.isDestroyed()) return;
    viewer.camera.flyTo({
      destination: Cartesian3.fromDegrees(START.lon, START.lat, LOW_M),
      orientation: { heading: EngineMath.toRadians(15), pitch: EngineMath.toRadians(-30), roll: 0 },
      duration: 4,
      easingFunction: EasingFunction.CUBIC_IN_OUT,
    });
  }, PAUSE_MS);
  // An embedding page's first view, or a restored follow, may come within the pause.
  const unsubscribe = onCameraTaken?.(() => clearTimeout(timer));
  return () => {
    unsubscribe?.();
    clearTimeout(timer);
    if (!viewer.isDestroyed()) viewer.camera.cancelFlight();
  };
}
