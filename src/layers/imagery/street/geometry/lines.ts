import { type LatLon, type LonLat, radians, wrapLongitude } from '../../../../../contract/geo.ts';

export const DENSIFY_STEP_DEG = 0.0005;
/** For lines that follow the 3D tiles. */
export const FINE_DENSIFY_STEP_DEG = 0.0002;
const MAX_PIECES = 64;

/** Inserts points, so that no step is longer than given. A segment goes the shorter way round the Earth. */
export function densifyPolyline(points: readonly LonLat[], stepDeg = DENSIFY_STEP_DEG): LonLat[] {
  const dense = points.slice(0, 1);
  for (let index = 1; index < points.length; index++) {
    const [lon, lat] = points[index - 1]!;
    const end = points[index]!;
    const east = wrapLongitude(end[0] - lon);
    const north = end[1] - lat;
    const pieces = Math.min(MAX_PIECES, Math.ceil(Math.max(Math.abs(east), Math.abs(north)) / stepDeg - 1e-9));
    for (let piece = 1; piece < pieces; piece++) {
      dense.push([wrapLongitude(lon + (east * piece) / pieces), lat + (north * piece) / pieces]);
    }
    dense.push(end);
  }
  return dense;
}

/** On a flat Earth, which is good enough within a town. */
export function streetDistanceM(a: LatLon, b: LatLon): number {
  const eastM = wrapLongitude(b.lon - a.lon) * 111_320 * Math.cos(radians((a.lat + b.lat) / 2));
  return Math.hypot(eastM, (b.lat - a.lat) * 110_540);
}
