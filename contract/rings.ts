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

/** Takes the first line, and every line that continues it at either end, out of the list and joins them. */
export function takeChain<Point>(lines: (readonly Point[])[], touch: (a: Point, b: Point) => boolean): Point[] {
  const chain = [...(lines.shift() ?? [])];
  for (let index = 0; index < lines.length; index++) {
    if (!extendChain(chain, lines[index]!, touch)) continue;
    lines.splice(index, 1);
    index = -1;
  }
  return chain;
}

function extendChain<Point>(chain: Point[], line: readonly Point[], touch: (a: Point, b: Point) => boolean): boolean {
  const [start, end, first, last] = [chain[0], chain.at(-1), line[0], line.at(-1)];
  if (start === undefined || end === undefined || first === undefined || last === undefined) return false;
  if (touch(end, first)) chain.push(...line.slice(1));
  else if (touch(end, last)) chain.push(...line.slice(0, -1).reverse());
  else if (touch(start, last)) chain.unshift(...line.slice(0, -1));
  else if (touch(start, first)) chain.unshift(...line.slice(1).reverse());
  else return false;
  return true;
}
