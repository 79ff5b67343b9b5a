/** Turns the `area` and `location` arguments into boxes, circles and points. */

import {
  type Box,
  degrees,
  EARTH_RADIUS_KM,
  haversineKm,
  type LatLon,
  radians,
  wrapLongitude,
} from '../../../../contract/geo.ts';
import type { AreaArgument, LocationArgument } from '../../../../contract/tools/queryArguments.ts';
import { ToolError } from '../../runtime/toolError.ts';
import type { QueryContext } from './queryTool.ts';

export interface ResolvedArea extends Box {
  readonly label: string;
  /** Of a circle, whose box only bounds it. */
  readonly center?: LatLon & { readonly radiusKm: number };
  /** Of a named place: its own location, which is seldom the middle of its box. */
  readonly point?: LatLon;
}

export interface ResolvedLocation extends LatLon {
  readonly label: string;
}

type Lookup = Pick<QueryContext, 'services' | 'signal'>;

/** The tools measure on the mean radius, which is 9 m more than the page's round figure. */
export const MEAN_EARTH_RADIUS_KM = 6371.0088;
const OUTLINE_STEPS = 64;

export async function resolveArea(area: AreaArgument, { services, signal }: Lookup): Promise<ResolvedArea> {
  const { place, bbox, lat, lon, radius_km } = area;
  if ([place, bbox, lat].filter((given) => given != null).length !== 1) {
    throw new ToolError('invalid_arguments', 'area needs exactly one of place, bbox, or lat/lon with radius_km');
  }
  if (bbox) {
    const [west, south, east, north] = bbox as [number, number, number, number];
    if (Math.max(Math.abs(west), Math.abs(east)) > 180 || south < -90 || north > 90 || south >= north) {
      throw new ToolError('invalid_arguments', 'area.bbox must be [west, south, east, north] with south below north');
    }
    return { label: 'the requested box', west, south, east, north };
  }
  if (place == null) {
    if (lat != null && lon != null && radius_km != null) return circleArea(lat, lon, radius_km);
    throw new ToolError('invalid_arguments', 'area with lat also needs lon and radius_km');
  }
  if (!services.places) {
    throw new ToolError('unsupported', 'Place names cannot be resolved here; give a bbox or lat/lon instead');
  }
  const match = await services.places.resolve(place, { signal });
  if (!match)
    throw new ToolError('invalid_arguments', `No place matched "${place}"; try a more specific name or a bbox`);
  return { label: match.name ?? place, ...match.bounds, point: match.point };
}

export async function resolveLocation(
  { place, lat, lon }: LocationArgument,
  lookup: Lookup,
): Promise<ResolvedLocation> {
  if (place != null && lat == null && lon == null) {
    const area = await resolveArea({ place }, lookup);
    return { label: area.label, ...areaCenter(area) };
  }
  if (place == null && lat != null && lon != null) return { label: `${lat.toFixed(4)}, ${lon.toFixed(4)}`, lat, lon };
  throw new ToolError('invalid_arguments', 'A location needs either place, or lat and lon');
}

export function circleArea(lat: number, lon: number, radiusKm: number): ResolvedArea {
  const angle = radiusKm / MEAN_EARTH_RADIUS_KM;
  const halfHeight = degrees(angle);
  const sine = Math.sin(angle) / Math.cos(radians(lat));
  const goesRound = Math.abs(lat) + halfHeight >= 90 || sine >= 1;
  const halfWidth = degrees(Math.asin(sine));
  return {
    label: `${radiusKm} km around ${lat.toFixed(3)}, ${lon.toFixed(3)}`,
    west: goesRound ? -180 : wrapLongitude(lon - halfWidth),
    south: Math.max(-90, lat - halfHeight),
    east: goesRound ? 180 : wrapLongitude(lon + halfWidth),
    north: Math.min(90, lat + halfHeight),
    center: { lat, lon, radiusKm },
  };
}

export function distanceKm(a: LatLon, b: LatLon): number {
  return haversineKm(a.lat, a.lon, b.lat, b.lon) * (MEAN_EARTH_RADIUS_KM / EARTH_RADIUS_KM);
}

export function areaCenter(area: ResolvedArea): LatLon {
  const middle = area.west + widthDeg(area) / 2;
  const { lat, lon } = area.center ??
    area.point ?? { lat: (area.south + area.north) / 2, lon: middle > 180 ? middle - 360 : middle };
  return { lat, lon };
}

export function areaContains({ west, south, east, north, center }: ResolvedArea, point: LatLon): boolean {
  const { lat, lon } = point;
  const isInSpan = west <= east ? lon >= west && lon <= east : lon >= west || lon <= east;
  return isInSpan && lat >= south && lat <= north && (!center || distanceKm(center, point) <= center.radiusKm);
}

/** The distance from the centre that covers the whole area. */
export function areaRadiusKm(area: ResolvedArea): number {
  if (area.center) return area.center.radiusKm;
  const { west, south, east, north } = area;
  const center = areaCenter(area);
  const antipode = { lat: -center.lat, lon: center.lon + (center.lon > 0 ? -180 : 180) };
  if (areaContains(area, antipode)) return Math.PI * MEAN_EARTH_RADIUS_KM;

  const width = widthDeg(area);
  const shares = Array.from({ length: OUTLINE_STEPS + 1 }, (_, step) => step / OUTLINE_STEPS);
  const lats = shares.map((share) => south + (north - south) * share);
  const lons = shares.map((share) => west + width * share);
  if ((antipode.lon - west + 360) % 360 <= width) lons.push(antipode.lon);
  const outline = [
    ...lats.flatMap((lat) => [west, east].map((lon) => ({ lat, lon }))),
    ...lons.flatMap((lon) => [south, north].map((lat) => ({ lat, lon }))),
  ];
  return Math.max(...outline.map((point) => distanceKm(center, point)));
}

export function boxOf({ west, south, east, north }: Box): Box {
  return { west, south, east, north };
}

export function pointOf({ latitude, longitude }: { latitude: number; longitude: number }): LatLon {
  return { lat: latitude, lon: longitude };
}

/** One range of longitudes, or two for a box across the antimeridian. */
export function longitudeSpans({ west, east }: Box): [west: number, east: number][] {
  return west <= east
    ? [[west, east]]
    : [
        [west, 180],
        [-180, east],
      ];
}

/** For feeds that take only a plain box of limited size. */
export function requireSmallBox({ west, south, east, north }: Box, maxSpanDeg: number): void {
  if (west <= east && Math.max(north - south, east - west) <= maxSpanDeg) return;
  throw new ToolError(
    'invalid_arguments',
    `The area must be at most ${maxSpanDeg}° on each side and not cross the antimeridian`,
  );
}

export function requirePlainBox({ west, east }: Box): void {
  if (west > east) throw new ToolError('invalid_arguments', 'The area must not cross the antimeridian');
}

function widthDeg({ west, east }: Box): number {
  return west > east ? east + 360 - west : east - west;
}
