import type { LonLat } from '../../../contract/geo.ts';
import { pointInLonLatRing } from '../../../contract/rings.ts';
import { distanceToSegment } from '../../../contract/simplifyLine.ts';
import type { Bounds } from './tileMaths.ts';

/** Closed rings: the outer one, then the holes. */
export type Polygon = readonly (readonly LonLat[])[];

const TOUCH_DEG = 1e-10;
/** Twice the area of a ring that is no more than a line. */
const NO_AREA = 1e-15;

export interface Centroid {
  readonly place: LonLat;
  /** Square degrees. */
  readonly area: number;
}

/** The middle of a ring's area; its first point when it has none. */
export function ringCentroid(ring: readonly LonLat[]): Centroid {
  const origin = ring[0]!;
  let twice = 0;
  let x = 0;
  let y = 0;
  // Measured from the first point, because small differences between large numbers lose their digits.
  let [fromX, fromY] = [0, 0];
  for (const [lon, lat] of ring) {
    const [toX, toY] = [lon - origin[0], lat - origin[1]];
    const cross = fromX * toY - toX * fromY;
    twice += cross;
    x += (fromX + toX) * cross;
    y += (fromY + toY) * cross;
    [fromX, fromY] = [toX, toY];
  }
  if (Math.abs(twice) <= NO_AREA) return { place: origin, area: 0 };
  return { place: [origin[0] + x / (3 * twice), origin[1] + y / (3 * twice)], area: Math.abs(twice / 2) };
}

/** The middle of several polygons together, holes taken out; null when they have no area. */
export function polygonsCentroid(polygons: readonly Polygon[]): LonLat | null {
  let total = 0;
  let lon = 0;
  let lat = 0;
  for (const polygon of polygons) {
    for (const [index, ring] of polygon.entries()) {
      const { place, area } = ringCentroid(ring);
      const weight = index === 0 ? area : -area;
      total += weight;
      lon += place[0] * weight;
      lat += place[1] * weight;
    }
  }
  return total > 0 ? [lon / total, lat / total] : null;
}

export function isInPolygon([lon, lat]: LonLat, [outer = [], ...holes]: Polygon): boolean {
  return pointInLonLatRing(lon, lat, outer) && !holes.some((hole) => pointInLonLatRing(lon, lat, hole));
}

export function boundsOf(ring: readonly LonLat[]): Bounds {
  let [south, west, north, east] = [90, 180, -90, -180];
  for (const [lon, lat] of ring) {
    south = Math.min(south, lat);
    north = Math.max(north, lat);
    west = Math.min(west, lon);
    east = Math.max(east, lon);
  }
  return { south, west, north, east };
}

export function boundsTouch(a: Bounds, b: Bounds): boolean {
  return (
    a.west <= b.east + TOUCH_DEG &&
    b.west <= a.east + TOUCH_DEG &&
    a.south <= b.north + TOUCH_DEG &&
    b.south <= a.north + TOUCH_DEG
  );
}

/** Whether two polygons overlap or share a piece of their edges. */
export function polygonsTouch(a: Polygon, b: Polygon): boolean {
  return (
    a[0]!.some((corner) => isInPolygon(corner, b)) ||
    b[0]!.some((corner) => isInPolygon(corner, a)) ||
    a.some((ringA) => b.some((ringB) => ringsMeet(ringA, ringB)))
  );
}

function ringsMeet(a: readonly LonLat[], b: readonly LonLat[]): boolean {
  const reach = boundsOf(b);
  for (let i = 1; i < a.length; i++) {
    const edge = [a[i - 1]!, a[i]!] as const;
    if (!boundsTouch(boundsOf(edge), reach)) continue;
    for (let j = 1; j < b.length; j++) {
      if (segmentsMeet(...edge, b[j - 1]!, b[j]!)) return true;
    }
  }
  return false;
}

function segmentsMeet(a: LonLat, b: LonLat, c: LonLat, d: LonLat): boolean {
  const cross = sideOf(a, b, c) * sideOf(a, b, d) < 0 && sideOf(c, d, a) * sideOf(c, d, b) < 0;
  return (
    cross ||
    distanceToSegment(a, c, d) <= TOUCH_DEG ||
    distanceToSegment(b, c, d) <= TOUCH_DEG ||
    distanceToSegment(c, a, b) <= TOUCH_DEG ||
    distanceToSegment(d, a, b) <= TOUCH_DEG
  );
}

/** Positive to the left of the line from `from` to `to`, negative to its right. */
function sideOf(from: LonLat, to: LonLat, point: LonLat): number {
  return (to[0] - from[0]) * (point[1] - from[1]) - (to[1] - from[1]) * (point[0] - from[0]);
}

/** Points inside a polygon, on the middle line across it. */
export function innerPoints(polygon: Polygon): LonLat[] {
  const { south, north } = boundsOf(polygon[0] ?? []);
  const lat = (south + north) / 2;
  const crossings: number[] = [];
  for (const ring of polygon) {
    for (let index = 1; index < ring.length; index++) {
      const [from, to] = [ring[index - 1]!, ring[index]!];
      if (from[1] > lat === to[1] > lat) continue;
      crossings.push(from[0] + ((to[0] - from[0]) * (lat - from[1])) / (to[1] - from[1]));
    }
  }
  crossings.sort((a, b) => a - b);
  return crossings
    .slice(1)
    .map((lon, index): LonLat => [(lon + crossings[index]!) / 2, lat])
    .filter((point) => isInPolygon(point, polygon));
}
