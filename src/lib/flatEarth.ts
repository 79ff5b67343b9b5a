import { METRES_PER_DEGREE, radians } from '../../contract/geo.ts';

/**
 * The distance between two places in degrees, good for the few kilometres over which the Earth looks flat. It goes the
 * shorter way round, also where longitudes jump from 180 to -180.
 */
export function flatDistanceM(lat1: number, lon1: number, lat2: number, lon2: number): number {
  const north = (lat2 - lat1) * METRES_PER_DEGREE;
  const eastDeg = ((lon2 - lon1 + 540) % 360) - 180;
  const east = eastDeg * METRES_PER_DEGREE * Math.cos(radians((lat1 + lat2) / 2));
  return Math.sqrt(north * north + east * east);
}
