import { type Box, destinationOf, haversineKm, type LatLon } from '../../contract/geo.ts';

export interface Circle extends LatLon {
  readonly radiusKm: number;
}

/**
 * Where a layer knows everything that its source has. In other places the layer may show nothing although there is
 * something, so nobody may say "none" there.
 */
export interface LoadedArea {
  /** Empty while nothing is loaded. */
  readonly parts: 'world' | readonly (Circle | Box)[];
  /** What would load more, for the user: "Bases load closer to the ground". */
  readonly hint?: string;
}

/** Whether one part holds the whole outline. Neighbouring parts aren't joined. */
export function holdsOutline({ parts }: LoadedArea, outline: readonly LatLon[]): boolean {
  return parts === 'world' || parts.some((part) => outline.every((point) => isWithin(part, point)));
}

export function holdsCircle(loaded: LoadedArea, circle: Circle): boolean {
  return holdsOutline(loaded, [circle, ...rimOf(circle)]);
}

function rimOf({ lat, lon, radiusKm }: Circle): LatLon[] {
  // A hair inside, so that a circle holds itself.
  return Array.from({ length: 16 }, (_, index) => destinationOf(lat, lon, index * 22.5, radiusKm * 999));
}

export function isWithin(part: Circle | Box, { lat, lon }: LatLon): boolean {
  if ('radiusKm' in part) return haversineKm(part.lat, part.lon, lat, lon) <= part.radiusKm;
  const { west, south, east, north } = part;
  const isBetween = west <= east ? lon >= west && lon <= east : lon >= west || lon <= east;
  return isBetween && lat >= south && lat <= north;
}
