import { EARTH_RADIUS_KM, type LonLat, radians } from './geo.ts';

/** An outline, which may repeat its first point at the end. */
export type LonLatRing = readonly LonLat[];

export function pointInLonLatRing(lon: number, lat: number, ring: LonLatRing): boolean {
  let isInside = false;
  let from = ring.at(-1);
  for (const to of ring) {
    if (from && from[1] > lat !== to[1] > lat) {
      const crossing = from[0] + ((to[0] - from[0]) * (lat - from[1])) / (to[1] - from[1]);
      if (lon < crossing) isInside = !isInside;
    }
    from = to;
  }
  return isInside;
}

/** Positive for a ring that runs clockwise. */
export function signedRingAreaKm2(ring: LonLatRing): number {
  if (ring.length < 3) return 0;
  let sum = 0;
  let [lastLon, lastLat] = ring.at(-1)!;
  for (const [lon, lat] of ring) {
    sum += radians(lon - lastLon) * (2 + Math.sin(radians(lastLat)) + Math.sin(radians(lat)));
    [lastLon, lastLat] = [lon, lat];
  }
  return (sum * EARTH_RADIUS_KM ** 2) / 2;
}

export function ringAreaKm2(ring: LonLatRing): number {
  return Math.abs(signedRingAreaKm2(ring));
}
