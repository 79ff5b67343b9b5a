/** Which coverage tiles a view needs. */

import { degrees, type LatLon, type LonLat, radians } from '../../../../../contract/geo.ts';
import { distanceToSegment } from '../../../../../contract/simplifyLine.ts';
import { type Tile, tilesForBounds } from '../../../../app/vectorTiles/tileMaths.ts';
import { clamp } from '../../../../lib/clamp.ts';

const WEB_MERCATOR_MAX_LATITUDE = 85.05112878;

/** Degrees. West is greater than east where it crosses the antimeridian. */
export type ViewBox = readonly [west: number, south: number, east: number, north: number];

/** The line of sight on the ground. */
export interface TileFocus {
  readonly from: LatLon;
  readonly to?: LatLon | null;
}

export function sequenceZoomForHeight(heightM: number): number | null {
  if (!(heightM <= 60_000)) return null;
  return 14 - [1800, 5000, 12_000].filter((limitM) => heightM > limitM).length;
}

export function overviewZoomForHeight(heightM: number): number | null {
  if (!(heightM > 60_000)) return null;
  return 5 - [400_000, 1_200_000, 3_000_000, 7_000_000, 15_000_000].filter((limitM) => heightM > limitM).length;
}

/** The tiles of a box, those nearest to the focus first, or else those nearest to the middle. */
export function listCoverageTiles(
  [west, south, east, north]: ViewBox,
  z: number,
  { limit, focus }: { limit?: number; focus?: TileFocus } = {},
): Tile[] {
  const between = (west: number, east: number) =>
    tilesForBounds({ west, south, east, north }, z, { maxTiles: Number.POSITIVE_INFINITY });
  const tiles = west > east ? [...between(west, 180), ...between(-180, east)] : between(west, east);
  const [first, last] = [tiles[0], tiles.at(-1)];
  if (!first || !last) return [];
  const middle: LonLat = [(first.x + last.x + 1 + (west > east ? 2 ** z : 0)) / 2, (first.y + last.y + 1) / 2];
  const from = focus ? toTileUnits(focus.from, z) : middle;
  const to = focus?.to ? toTileUnits(focus.to, z) : from;
  return tiles
    .map((tile) => ({ tile, distance: tileDistanceToSegment(tile, from, to) }))
    .sort((a, b) => a.distance - b.distance)
    .slice(0, limit)
    .map(({ tile }) => tile);
}

function toTileUnits({ lon, lat }: LatLon, z: number): LonLat {
  const northing = Math.asinh(Math.tan(radians(clamp(lat, -WEB_MERCATOR_MAX_LATITUDE, WEB_MERCATOR_MAX_LATITUDE))));
  return [(lon / 360 + 0.5) * 2 ** z, (0.5 - northing / (2 * Math.PI)) * 2 ** z];
}

/** In tiles, on a map that wraps round. */
function tileDistanceToSegment({ x, y, z }: Tile, from: LonLat, to: LonLat): number {
  const world = 2 ** z;
  const end: LonLat = [to[0] - world * Math.round((to[0] - from[0]) / world), to[1]];
  return Math.min(...[-world, 0, world].map((shift) => distanceToSegment([x + 0.5 + shift, y + 0.5], from, end)));
}

/** From the units of a vector tile to degrees. */
export function tilePointToLonLat(point: { x: number; y: number }, extent: number, { x, y, z }: Tile): LonLat {
  const count = 2 ** z;
  const northing = Math.PI * (1 - (2 * (y + point.y / extent)) / count);
  return [((x + point.x / extent) / count) * 360 - 180, degrees(Math.atan(Math.sinh(northing)))];
}
