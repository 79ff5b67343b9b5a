import { type LonLat, METRES_PER_DEGREE, radians } from '../../contract/geo.ts';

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

/** In degrees, as if both axes had the same scale. */
export function distanceToSegment([x, y]: LonLat, [startX, startY]: LonLat, [endX, endY]: LonLat): number {
  const dx = endX - startX;
  const dy = endY - startY;
  const along = ((x - startX) * dx + (y - startY) * dy) / (dx * dx + dy * dy || 1);
  const t = Math.min(1, Math.max(0, along));
  return Math.hypot(x - startX - t * dx, y - startY - t * dy);
}
