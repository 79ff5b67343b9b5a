/** Lines and polygons against an area. */
import { type LatLon, type LonLat, radians, wrapLongitude } from '../../../../contract/geo.ts';
import { type LonLatRing, pointInLonLatRing } from '../../../../contract/rings.ts';
import { clamp } from '../../../lib/clamp.ts';
import { areaCenter, areaContains, distanceKm, longitudeSpans, type ResolvedArea } from './areas.ts';

const CHORD_STEPS = 16;
const EDGE_HALVINGS = 20;

export function lineTouchesArea(line: readonly LonLat[], area: ResolvedArea): boolean {
  const points = line.filter(([lon, lat]) => Number.isFinite(lon + lat));
  return points.some(
    (point, i) => areaContains(area, toLatLon(point)) || (i > 0 && segmentCrossesArea(points[i - 1]!, point, area)),
  );
}

/** Each polygon has its outline first, then its holes. */
export function polygonTouchesArea(polygons: readonly (readonly LonLatRing[])[], area: ResolvedArea): boolean {
  const { lat, lon } = areaCenter(area);
  return polygons.some((rings) => {
    if (rings.some((ring) => lineTouchesArea([...ring, ...ring.slice(0, 1)], area))) return true;
    return rings.length > 0 && rings.every((ring, i) => pointInLonLatRing(lon, lat, ring) === (i === 0));
  });
}

/** The pieces of a line that lie in a circle. For a box, the line as it is. */
export function clipLineToArea(line: readonly LonLat[], area: ResolvedArea): (readonly LonLat[])[] {
  if (!area.center) return [line];
  const isInside = (point: LonLat) => areaContains(area, toLatLon(point));
  const edgeBetween = (inside: LonLat, outside: LonLat) => {
    for (let i = 0; i < EDGE_HALVINGS; i++) {
      const middle = along(inside, outside, 0.5);
      if (isInside(middle)) inside = middle;
      else outside = middle;
    }
    return inside;
  };

  const pieces: LonLat[][] = line[0] && isInside(line[0]) ? [[line[0]]] : [];
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1]!, line[i]!];
    if (isInside(from)) pieces.at(-1)!.push(isInside(to) ? to : edgeBetween(from, to));
    else if (isInside(to)) pieces.push([edgeBetween(to, from), to]);
    else {
      const within = Array.from({ length: CHORD_STEPS - 1 }, (_, step) =>
        along(from, to, (step + 1) / CHORD_STEPS),
      ).find(isInside);
      if (within) pieces.push([edgeBetween(within, from), edgeBetween(within, to)]);
    }
  }
  return pieces.filter((piece) => piece.length >= 2);
}

export function lineLengthKm(line: readonly LonLat[]): number {
  return line.slice(1).reduce((km, point, i) => km + distanceKm(toLatLon(line[i]!), toLatLon(point)), 0);
}

export function toLatLon([lon, lat]: LonLat): LatLon {
  return { lat, lon };
}

function segmentCrossesArea(from: LonLat, [toLon, toLat]: LonLat, area: ResolvedArea): boolean {
  // The shorter way round, so the end may lie beyond ±180.
  const to: LonLat = [Math.abs(toLon - from[0]) > 180 ? toLon + (toLon < from[0] ? 360 : -360) : toLon, toLat];
  const crossesBox = longitudeSpans(area).some(([west, east]) =>
    [-360, 0, 360].some((shift) => segmentCrossesBox(from, to, west + shift, area.south, east + shift, area.north)),
  );
  return crossesBox && (!area.center || distanceToSegmentKm(area.center, from, to) <= area.center.radiusKm);
}

/** Liang–Barsky clipping. Touching counts. */
function segmentCrossesBox(
  [x, y]: LonLat,
  [toX, toY]: LonLat,
  west: number,
  south: number,
  east: number,
  north: number,
): boolean {
  let [enter, leave] = [0, 1];
  const survives = (towards: number, room: number) => {
    if (towards === 0) return room >= 0;
    if (towards < 0) enter = Math.max(enter, room / towards);
    else leave = Math.min(leave, room / towards);
    return enter <= leave;
  };
  return (
    survives(x - toX, x - west) &&
    survives(toX - x, east - x) &&
    survives(y - toY, y - south) &&
    survives(toY - y, north - y)
  );
}

/** Finds the nearest point on a flat map around the centre, and measures to it on the sphere. */
function distanceToSegmentKm(center: LatLon, from: LonLat, to: LonLat): number {
  const scale = Math.cos(radians(center.lat));
  const middleLon = (from[0] + to[0]) / 2;
  const [x, y] = [(wrapLongitude(center.lon - middleLon) + middleLon - from[0]) * scale, center.lat - from[1]];
  const [dx, dy] = [(to[0] - from[0]) * scale, to[1] - from[1]];
  return distanceKm(center, toLatLon(along(from, to, clamp((x * dx + y * dy) / (dx * dx + dy * dy || 1), 0, 1))));
}

function along(from: LonLat, to: LonLat, share: number): LonLat {
  return [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
}
