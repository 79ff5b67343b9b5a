import { Cartesian2, Cartographic } from '@cesium/engine';
import { degrees, haversineKm, type LatLon } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

/** The circle in which ships are asked for. Null stands for the whole world. */
export interface AisQueryArea extends LatLon {
  readonly radiusKm: number;
}

const AIS_QUERY_MIN_RADIUS_KM = 10;
const AIS_QUERY_GLOBAL_ABOVE_KM = 450;
/** Of the previous radius. */
const AREA_CHANGE_FRACTION = 0.25;

function aisQueryRadiusKm(altitudeM: number): number | null {
  const km = altitudeM / 1000;
  return km <= AIS_QUERY_GLOBAL_ABOVE_KM ? Math.max(km, AIS_QUERY_MIN_RADIUS_KM) : null;
}

/** Round the middle of the picture, or under the camera when that shows the sky. */
export function readAisQueryArea({ camera, canvas }: GlobeViewer): AisQueryArea | null {
  const radiusKm = aisQueryRadiusKm(camera.positionCartographic.height);
  if (radiusKm === null) return null;
  const { clientWidth, clientHeight } = canvas;
  const middle = clientWidth && clientHeight && camera.pickEllipsoid(new Cartesian2(clientWidth / 2, clientHeight / 2));
  const { latitude, longitude } = (middle && Cartographic.fromCartesian(middle)) || camera.positionCartographic;
  return Number.isFinite(latitude + longitude) ? { lat: degrees(latitude), lon: degrees(longitude), radiusKm } : null;
}

export function aisQueryAreaChanged(previous: AisQueryArea | null, next: AisQueryArea | null): boolean {
  if (!previous || !next) return previous !== next;
  const movedKm = haversineKm(previous.lat, previous.lon, next.lat, next.lon);
  return Math.max(movedKm, Math.abs(next.radiusKm - previous.radiusKm)) >= AREA_CHANGE_FRACTION * previous.radiusKm;
}
