import { EARTH_RADIUS_KM, haversineKm, initialBearingRad } from '../../../contract/geo.ts';

/** So near its origin or destination an aircraft fits the route … */
const ROUTE_ENDPOINT_NEAR_KM = 130;
/** … and elsewhere when it keeps to the great circle between them. */
const ROUTE_CROSS_TRACK_MAX_KM = 200;
/** Low down, an aircraft climbs only near its origin and descends only near its destination. */
const ROUTE_PHASE_MAX_ALTITUDE_M = 3_700;
const ROUTE_PHASE_MIN_VERTICAL_RATE_MPS = 2;
const ROUTE_PHASE_ENDPOINT_KM = 150;

interface Airport {
  readonly lat: number;
  readonly lon: number;
}

export interface RouteCheck {
  readonly latDeg: number;
  readonly lonDeg: number;
  readonly altitudeM: number | null;
  readonly verticalRateMps: number | null;
  readonly origin: Airport | null;
  readonly destination: Airport | null;
}

/** Callsigns are used again, so the route found for one may be yesterday's: whether the aircraft could be on it. */
export function isRoutePlausible({
  latDeg,
  lonDeg,
  altitudeM,
  verticalRateMps,
  origin,
  destination,
}: RouteCheck): boolean {
  const from = known(origin);
  const to = known(destination);
  /** Infinitely far from an airport that isn't known. */
  const distanceKm = (airport: Airport | null) =>
    airport ? haversineKm(latDeg, lonDeg, airport.lat, airport.lon) : Number.POSITIVE_INFINITY;

  if (from && to && Math.min(distanceKm(from), distanceKm(to)) > ROUTE_ENDPOINT_NEAR_KM) {
    const offKm = crossTrackDistanceKm(latDeg, lonDeg, from.lat, from.lon, to.lat, to.lon);
    if (Math.abs(offKm) >= ROUTE_CROSS_TRACK_MAX_KM) return false;
  }
  const isLow = altitudeM !== null && altitudeM < ROUTE_PHASE_MAX_ALTITUDE_M;
  if (!isLow || verticalRateMps === null || !(Math.abs(verticalRateMps) > ROUTE_PHASE_MIN_VERTICAL_RATE_MPS)) {
    return true;
  }
  const airport = verticalRateMps > 0 ? from : to;
  return !airport || distanceKm(airport) <= ROUTE_PHASE_ENDPOINT_KM;
}

/** How far a place lies off the great circle through two others; negative to its left. */
function crossTrackDistanceKm(
  lat: number,
  lon: number,
  lat1: number,
  lon1: number,
  lat2: number,
  lon2: number,
): number {
  const along = haversineKm(lat1, lon1, lat, lon) / EARTH_RADIUS_KM;
  const off = initialBearingRad(lat1, lon1, lat, lon) - initialBearingRad(lat1, lon1, lat2, lon2);
  return Math.asin(Math.sin(along) * Math.sin(off)) * EARTH_RADIUS_KM;
}

function known(airport: Airport | null): Airport | null {
  return airport && Number.isFinite(airport.lat) && Number.isFinite(airport.lon) ? airport : null;
}
