import { type LatLon, type LonLat, METRES_PER_DEGREE, radians } from '../../../contract/geo.ts';
import { pointInLonLatRing, takeChain } from '../../../contract/rings.ts';
import { simplifyLine } from '../../../contract/simplifyLine.ts';
import { flatDistanceM } from '../../lib/flatEarth.ts';

export { flatDistanceM, type LonLat };

const SIMPLE_RING_POINTS = 24;
const MAX_RING_POINTS = 4000;
const WAYS_TOUCH_M = 2;

/** Measured on a plane, which is good enough for anything up to a city. */
export function polygonAreaM2(ring: readonly LatLon[]): number {
  if (ring.length < 3) return 0;
  const origin = ring[0]!;
  const metresPerLon = METRES_PER_DEGREE * Math.cos(radians(origin.lat));
  let twice = 0;
  let from = ring.at(-1)!;
  for (const to of ring) {
    twice += (from.lon - origin.lon) * (to.lat - origin.lat) - (to.lon - origin.lon) * (from.lat - origin.lat);
    from = to;
  }
  return Math.abs(twice / 2) * metresPerLon * METRES_PER_DEGREE;
}

export function lonLatRingAreaM2(ring: readonly LonLat[]): number {
  return polygonAreaM2(ring.map(([lon, lat]) => ({ lat, lon })));
}

export function pointInRing(lon: number, lat: number, ring: readonly LatLon[]): boolean {
  return pointInLonLatRing(lon, lat, ring.map(toLonLat));
}

function toLonLat({ lat, lon }: LatLon): LonLat {
  return [lon, lat];
}

/** Repeats the first point at the end of the same list, unless it stands there. */
export function closeRing(ring: LonLat[]): LonLat[] {
  const first = ring[0];
  const last = ring.at(-1);
  if (ring.length >= 3 && first && last && (first[0] !== last[0] || first[1] !== last[1])) ring.push(first);
  return ring;
}

/** The middle of the corners; not of the area. */
export function ringCentroid(ring: readonly LonLat[]): LatLon | null {
  if (ring.length < 3) return null;
  const mean = (axis: 0 | 1) => ring.reduce((sum, point) => sum + point[axis], 0) / ring.length;
  return { lat: mean(1), lon: mean(0) };
}

/** One line out of the first way and all that continue it; ways that never touch it are dropped. */
export function stitchWays(ways: readonly (readonly LonLat[])[]): LonLat[] {
  return takeChain([...ways], ([lonA, latA], [lonB, latB]) => flatDistanceM(latA, lonA, latB, lonB) < WAYS_TOUCH_M);
}

/** The polygon that a line covers when it is drawn `2 × halfWidthM` wide. */
export function bufferLine(line: readonly LonLat[], halfWidthM: number): LonLat[] {
  if (line.length === 0) return [];
  const metresPerLon = METRES_PER_DEGREE * Math.cos(radians(line[0]![1]));
  const points = line.map(([lon, lat]) => ({ x: lon * metresPerLon, y: lat * METRES_PER_DEGREE }));
  const left: LonLat[] = [];
  const right: LonLat[] = [];
  for (const [index, { x, y }] of points.entries()) {
    const before = points[index - 1] ?? points[index]!;
    const after = points[index + 1] ?? points[index]!;
    const length = Math.hypot(after.x - before.x, after.y - before.y) || 1;
    const east = (-(after.y - before.y) / length) * halfWidthM;
    const north = ((after.x - before.x) / length) * halfWidthM;
    left.push([(x + east) / metresPerLon, (y + north) / METRES_PER_DEGREE]);
    right.push([(x - east) / metresPerLon, (y - north) / METRES_PER_DEGREE]);
  }
  return [...left, ...right.reverse(), left[0]!];
}

/** Fewer points, none of them farther from the old outline than the tolerance. */
export function simplifyLonLatRing(ring: readonly LonLat[], toleranceM: number): readonly LonLat[] {
  if (ring.length <= SIMPLE_RING_POINTS) return ring;
  const stride = Math.ceil(ring.length / MAX_RING_POINTS);
  const points = ring.filter((_, index) => index % stride === 0 || index === ring.length - 1);
  const simple = simplifyLine(points, toleranceM / (METRES_PER_DEGREE * Math.cos(radians(points[0]![1]))));
  return simple.length >= 4 ? simple : ring;
}
