import { Cartesian3, Math as EngineMath, Matrix4 } from '@cesium/engine';
import type { GlobeViewer } from '../engine/globeViewer.ts';

/** The whole Earth from above. */
export const GLOBE_VIEW = Object.freeze({ heightM: 18_000_000, pitchDeg: -90, durationS: 2.8 });

export interface GlobeFlightOptions {
  duration?: number;
  onComplete?: () => void;
  onCancel?: () => void;
}

/** Rises straight up from wherever the camera is until the whole Earth is in view. */
export function flyToGlobeView(viewer: GlobeViewer, { duration = 0, onComplete, onCancel }: GlobeFlightOptions = {}) {
  const { longitude, latitude } = viewer.camera.positionCartographic;
  viewer.camera.cancelFlight();
  viewer.camera.flyTo({
    destination: Cartesian3.fromRadians(longitude, latitude, GLOBE_VIEW.heightM),
    orientation: { heading: 0, pitch: EngineMath.toRadians(GLOBE_VIEW.pitchDeg), roll: 0 },
    duration: duration > 0 ? duration : GLOBE_VIEW.durationS,
    endTransform: Matrix4.IDENTITY,
    complete: onComplete,
    cancel: onCancel,
  });
  return {
    latitude: EngineMath.toDegrees(latitude),
    longitude: EngineMath.toDegrees(longitude),
    heightM: GLOBE_VIEW.heightM,
  };
}
