/** A geocoder's answer far from what the user looks at is most likely a namesake. */

import type { LatLon } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import { flatDistanceM } from '../../lib/flatEarth.ts';

export const PROXIMITY_MIN_KM = 50;
const PROXIMITY_RADIUS_FACTOR = 8;

export interface CameraViewPoint extends LatLon {
  readonly radiusKm: number;
}

export function cameraViewPoint({ camera: { positionCartographic: place } }: GlobeViewer): CameraViewPoint {
  return { ...latLonOf(place), radiusKm: Math.max((3 * place.height) / 1000, 5) };
}

export function distanceKm(a: LatLon, b: LatLon): number {
  return flatDistanceM(a.lat, a.lon, b.lat, b.lon) / 1000;
}

/** Null when the point is near enough. */
export function driftBeyondGate(camera: CameraViewPoint, point: LatLon): { driftKm: number; limitKm: number } | null {
  const driftKm = distanceKm(camera, point);
  const limitKm = Math.max(PROXIMITY_RADIUS_FACTOR * camera.radiusKm, PROXIMITY_MIN_KM);
  return driftKm > limitKm ? { driftKm, limitKm } : null;
}
