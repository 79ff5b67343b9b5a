import { type Camera, Cartesian3 } from '@cesium/engine';
import { degrees, radians } from '../../contract/geo.ts';

/** Where a camera stands and looks: degrees, and metres above the ellipsoid. */
export interface CameraPose {
  lat: number;
  lon: number;
  alt: number;
  heading: number;
  pitch: number;
  roll: number;
}

/** Null while the camera has no place on Earth. */
export function readCameraPose({ positionCartographic: place, heading, pitch, roll }: Camera): CameraPose | null {
  if (!place) return null;
  const pose = {
    lat: degrees(place.latitude),
    lon: degrees(place.longitude),
    alt: place.height,
    heading: degrees(heading),
    pitch: degrees(pitch),
    roll: degrees(roll),
  };
  return Object.values(pose).every(Number.isFinite) ? pose : null;
}

/** The pose as the engine's `setView` and `flyTo` take it. */
export function engineViewOf({ lat, lon, alt, heading, pitch, roll }: CameraPose) {
  return {
    destination: Cartesian3.fromDegrees(lon, lat, alt),
    orientation: { heading: radians(heading), pitch: radians(pitch), roll: radians(roll) },
  };
}
