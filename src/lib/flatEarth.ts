/** Metres in a degree of latitude, and of longitude at the equator. */
export const METRES_PER_DEGREE = 111_320;

export function radians(degrees: number): number {
  return (degrees * Math.PI) / 180;
}

/** The distance between two places in degrees, good for the few kilometres over which the Earth looks flat. */
export function flatDistanceM(lat1: number, lon1: number, lat2: number, lon2: number): number {
  const north = (lat2 - lat1) * METRES_PER_DEGREE;
  const east = (lon2 - lon1) * METRES_PER_DEGREE * Math.cos(radians((lat1 + lat2) / 2));
  return Math.sqrt(north * north + east * east);
}
