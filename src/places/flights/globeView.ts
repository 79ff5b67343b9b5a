import { Cartesian3, Math as EngineMath, Matrix4 } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { beginFlight, type FlightOptions } from './flight.ts';

/** The whole Earth from above. */
export const GLOBE_VIEW = Object.freeze({ heightM: 18_000_000, pitchDeg: -90, durationS: 2.8 });

/** Rises straight up from wherever the camera is until the whole Earth is in view. */
export function flyToGlobeView(viewer: GlobeViewer, { duration = 0, ...callbacks }: FlightOptions = {}) {
  const { longitude, latitude } = viewer.camera.positionCartographic;
  viewer.camera.flyTo({
    destination: Cartesian3.fromRadians(longitude, latitude, GLOBE_VIEW.heightM),
    orientation: { heading: 0, pitch: EngineMath.toRadians(GLOBE_VIEW.pitchDeg), roll: 0 },
    duration: duration > 0 ? duration : GLOBE_VIEW.durationS,
    endTransform: Matrix4.IDENTITY,
    ...beginFlight(viewer, callbacks),
  });
  return {
    latitude: EngineMath.toDegrees(latitude),
    longitude: EngineMath.toDegrees(longitude),
    heightM: GLOBE_VIEW.heightM,
  };
}
