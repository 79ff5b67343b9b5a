/** What the server answers about places and routes. */

import type { LonLat } from './geo.ts';

export interface LatLng {
  readonly lat: number;
  readonly lng: number;
}

/** Across the antimeridian, west is greater than east. */
export interface PlaceBox {
  readonly southwest: LatLng;
  readonly northeast: LatLng;
}

/** `/api/geocode` and `/api/google/geocode`, in the shape of Google's geocoder. */
export interface GeocodeAnswer {
  readonly status: 'OK' | 'ZERO_RESULTS';
  readonly results: readonly GeocodeResult[];
}

export interface GeocodeResult {
  readonly formatted_address: string;
  readonly types: readonly string[];
  readonly geometry: { readonly location: LatLng; readonly bounds?: PlaceBox; readonly viewport?: PlaceBox };
  readonly address_components: readonly { long_name: string; short_name?: string; types: readonly string[] }[];
}

export interface LatitudeLongitude {
  readonly latitude: number;
  readonly longitude: number;
}

export interface LowHighBox {
  readonly low: LatitudeLongitude;
  readonly high: LatitudeLongitude;
}

/** `/api/google/text-search` and `/api/google/nearby-places`. */
export interface PlacesAnswer {
  readonly configured: boolean;
  readonly places: readonly PlaceItem[];
}

export interface PlaceItem extends LatitudeLongitude {
  readonly id: string;
  readonly name: string;
  readonly address: string;
  readonly distanceM: number;
  readonly primaryType: string | null;
  readonly types: readonly string[];
  readonly viewport: LowHighBox | null;
}

export const ROUTE_PROFILES = ['foot', 'car', 'bike'] as const;
export type RouteProfile = (typeof ROUTE_PROFILES)[number];

/** `/api/route` */
export type RouteAnswer = FoundRoute | { readonly ok: false; readonly error: string };

export interface FoundRoute {
  readonly ok: true;
  readonly geometry: readonly LonLat[];
  readonly distanceM: number;
  readonly durationS: number;
  readonly steps?: readonly RouteStep[];
  readonly stepsTruncated?: boolean;
}

/** Distance and duration are those of the way after the manoeuvre. */
export interface RouteStep {
  readonly instruction: string;
  readonly lat: number;
  readonly lon: number;
  readonly distanceM: number;
  readonly durationS: number;
}

export function isValidPoint(lat: unknown, lon: unknown): boolean {
  return typeof lat === 'number' && typeof lon === 'number' && Math.abs(lat) <= 90 && Math.abs(lon) <= 180;
}

/** Reads a search bias, `south,west|north,east`; null for any other text. */
export function parseBias(bias: string | null | undefined) {
  const corners = bias?.split('|').map((corner) => corner.split(','));
  if (corners?.length !== 2 || corners.some((corner) => corner.length !== 2)) return null;
  const [south, west, north, east] = corners.flat().map((text) => (/^-?\d+(\.\d+)?$/.test(text) ? Number(text) : null));
  if (!isValidPoint(south, west) || !isValidPoint(north, east)) return null;
  return { south: south!, west: west!, north: north!, east: east! };
}
