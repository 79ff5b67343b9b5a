import { type LonLat, METRES_PER_DEGREE, radians } from '../../../contract/geo.ts';
import { clamp } from '../../lib/clamp.ts';

/** One square of the usual web map; `y` counts from the north. */
export interface Tile {
  readonly z: number;
  readonly x: number;
  readonly y: number;
}

/** Degrees; `east` is always greater than `west`. */
export interface Bounds {
  readonly south: number;
  readonly west: number;
  readonly north: number;
  readonly east: number;
}

/** What a clip leaves of a road is too short to be drawn. */
const MIN_PIECE_M = 12;

export function tileBounds(z: number, x: number, y: number): Bounds {
  const count = 2 ** z;
  const lonAt = (column: number) => (column / count) * 360 - 180;
  const latAt = (row: number) => (Math.atan(Math.sinh(Math.PI * (1 - (2 * row) / count))) * 180) / Math.PI;
  return { south: latAt(y + 1), west: lonAt(x), north: latAt(y), east: lonAt(x + 1) };
}

export function isValidBounds(bounds: Bounds | null | undefined): bounds is Bounds {
  if (!bounds) return false;
  const { south, west, north, east } = bounds;
  return south >= -90 && north <= 90 && west >= -180 && east <= 180 && north > south && east > west;
}

/** The tiles that cover a box, row by row from the north-west, but no more than `maxTiles`. */
export function tilesForBounds(bounds: Bounds | null | undefined, zoom = 12, { maxTiles = 64 } = {}): Tile[] {
  if (!bounds) return [];
  const { south, west, north, east } = bounds;
  if (![south, west, north, east].every(Number.isFinite)) return [];
  const first = tileAt(Math.min(west, east), Math.max(south, north), zoom);
  const last = tileAt(Math.max(west, east), Math.min(south, north), zoom);
  const tiles: Tile[] = [];
  for (let y = first.y; y <= last.y; y++) {
    for (let x = first.x; x <= last.x; x++) {
      if (tiles.length >= maxTiles) return tiles;
      tiles.push({ z: zoom, x, y });
    }
  }
  return tiles;
}

/** Places beyond the map's edge belong to the tiles along it. */
function tileAt(lon: number, lat: number, z: number): Tile {
  const count = 2 ** z;
  const inside = (index: number) => clamp(Math.floor(index), 0, count - 1);
  const northing = Math.asinh(Math.tan(radians(lat))) / Math.PI;
  return { z, x: inside(((lon + 180) / 360) * count), y: inside(((1 - northing) / 2) * count) };
}

/** The pieces of a line that lie inside a box. */
export function clipPolylineToBounds(line: readonly LonLat[], bounds: Bounds): LonLat[][] {
  const pieces: LonLat[][] = [];
  let piece: LonLat[] | null = null;
  for (let index = 1; index < line.length; index++) {
    const part = clipSegment(line[index - 1]!, line[index]!, bounds);
    if (!part) {
      piece = null;
      continue;
    }
    if (!piece || !isSame(piece.at(-1)!, part[0])) {
      piece = [part[0]];
      pieces.push(piece);
    }
    piece.push(part[1]);
  }
  return pieces.filter((points) => lengthM(points) >= MIN_PIECE_M);
}

/** The part of a segment between the four sides, which each narrow it from one end. */
function clipSegment(from: LonLat, to: LonLat, { south, west, north, east }: Bounds): [LonLat, LonLat] | null {
  const dx = to[0] - from[0];
  const dy = to[1] - from[1];
  let start = 0;
  let end = 1;
  const isCutAway = (towards: number, room: number) => {
    if (towards === 0) return room < 0;
    const at = room / towards;
    if (towards < 0) start = Math.max(start, at);
    else end = Math.min(end, at);
    return start > end;
  };
  if (
    isCutAway(-dx, from[0] - west) ||
    isCutAway(dx, east - from[0]) ||
    isCutAway(-dy, from[1] - south) ||
    isCutAway(dy, north - from[1])
  ) {
    return null;
  }
  const at = (t: number): LonLat => [from[0] + t * dx, from[1] + t * dy];
  return [start === 0 ? from : at(start), end === 1 ? to : at(end)];
}

function isSame(a: LonLat, b: LonLat): boolean {
  return Math.abs(a[0] - b[0]) + Math.abs(a[1] - b[1]) <= 1e-10;
}

function lengthM(points: readonly LonLat[]): number {
  let degrees = 0;
  for (let index = 1; index < points.length; index++) {
    const [from, to] = [points[index - 1]!, points[index]!];
    degrees += Math.hypot((to[0] - from[0]) * Math.cos(radians(to[1])), to[1] - from[1]);
  }
  return degrees * METRES_PER_DEGREE;
}

/** The part of a closed ring inside a box, closed again; empty when there is none. */
export function clipRingToBounds(ring: readonly LonLat[], { south, west, north, east }: Bounds): LonLat[] {
  let corners = ring.slice(0, -1);
  corners = clipToSide(corners, 0, west, 1);
  corners = clipToSide(corners, 0, east, -1);
  corners = clipToSide(corners, 1, south, 1);
  corners = clipToSide(corners, 1, north, -1);
  return corners.length >= 3 ? [...corners, corners[0]!] : [];
}

/** Keeps what lies beyond `limit` on one axis, upwards for `sign` 1 and downwards for −1. */
function clipToSide(corners: readonly LonLat[], axis: 0 | 1, limit: number, sign: 1 | -1): LonLat[] {
  const kept: LonLat[] = [];
  let from = corners.at(-1);
  for (const to of corners) {
    const isInside = (to[axis] - limit) * sign >= 0;
    if (from && isInside !== (from[axis] - limit) * sign >= 0) {
      const t = (limit - from[axis]) / (to[axis] - from[axis]);
      // The cut coordinate is exactly the side's, so that neighbouring tiles meet.
      kept.push(axis === 0 ? [limit, from[1] + t * (to[1] - from[1])] : [from[0] + t * (to[0] - from[0]), limit]);
    }
    if (isInside) kept.push(to);
    from = to;
  }
  return kept;
}
