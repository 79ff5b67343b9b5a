/** Places and ways on a round Earth, in degrees. Bearings run clockwise from north. */

export interface LatLon {
  readonly lat: number;
  readonly lon: number;
}

/** Degrees. Across the antimeridian, west is greater than east. */
export interface Box {
  readonly west: number;
  readonly south: number;
  readonly east: number;
  readonly north: number;
}

/** A place as GeoJSON writes it. */
export type LonLat = readonly [lon: number, lat: number];

export const EARTH_RADIUS_KM = 6_371;
export const EARTH_RADIUS_M = 6_371_000;
/** Of latitude, and of longitude at the equator. */
export const METRES_PER_DEGREE = 111_320;
/** As far as the camera goes: the Earth is a small disc from there. */
export const MAX_CAMERA_HEIGHT_M = 100_000_000;

export function radians(degrees: number): number {
  return (degrees * Math.PI) / 180;
}

export function degrees(radians: number): number {
  return (radians * 180) / Math.PI;
}

/** The same angle, from 0 up to 360. */
export function wrapDeg360(angle: number): number {
  if (angle >= 0 && angle < 360) return angle; // nearly always, and a remainder is slow
  return ((angle % 360) + 360) % 360;
}

/** The same meridian, named from -180 up to 180. */
export function wrapLongitude(lon: number): number {
  return lon >= -180 && lon < 180 ? lon : ((((lon + 180) % 360) + 360) % 360) - 180;
}

/** Along the Earth's surface, however far. */
export function haversineKm(lat1: number, lon1: number, lat2: number, lon2: number): number {
  const north = Math.sin(radians(lat2 - lat1) / 2);
  const east = Math.sin(radians(lon2 - lon1) / 2);
  const h = north * north + Math.cos(radians(lat1)) * Math.cos(radians(lat2)) * east * east;
  return 2 * EARTH_RADIUS_KM * Math.asin(Math.min(1, Math.sqrt(h)));
}

/** The course on which the great circle leaves the first place, from -π to π. */
export function initialBearingRad(lat1: number, lon1: number, lat2: number, lon2: number): number {
  const [from, to, east] = [radians(lat1), radians(lat2), radians(lon2 - lon1)];
  return Math.atan2(
    Math.sin(east) * Math.cos(to),
    Math.cos(from) * Math.sin(to) - Math.sin(from) * Math.cos(to) * Math.cos(east),
  );
}

/** The same from 0 up to 360. */
export function bearingDeg(lat1: number, lon1: number, lat2: number, lon2: number): number {
  return (degrees(initialBearingRad(lat1, lon1, lat2, lon2)) + 360) % 360;
}

const COMPASS_16 = ['N', 'NNE', 'NE', 'ENE', 'E', 'ESE', 'SE', 'SSE', 'S', 'SSW', 'SW', 'WSW', 'W', 'WNW', 'NW', 'NNW'];

/** The nearest of the 16 points of the compass. */
export function compassName(bearing: number): string {
  return COMPASS_16[Math.round(((bearing % 360) + 360) / 22.5) % 16]!;
}

/** Where one arrives on the great circle that leaves a place on this bearing. */
export function destinationOf(lat: number, lon: number, bearing: number, distanceM: number): LatLon {
  const [from, course, way] = [radians(lat), radians(bearing), distanceM / EARTH_RADIUS_M];
  const sine = Math.sin(from) * Math.cos(way) + Math.cos(from) * Math.sin(way) * Math.cos(course);
  const east = Math.atan2(Math.sin(course) * Math.sin(way) * Math.cos(from), Math.cos(way) - Math.sin(from) * sine);
  return { lat: degrees(Math.asin(Math.max(-1, Math.min(1, sine)))), lon: wrapLongitude(lon + degrees(east)) };
}
