import { wrapLongitude } from '../../../contract/geo.ts';
import type { LowHighBox, PlaceBox } from '../../../contract/places.ts';

/** What every geocoder finds. Cached places are shared between callers. */
export interface Place {
  readonly lat: number;
  readonly lng: number;
  /** Its own name; empty when the source gives none. */
  readonly name: string;
  readonly label: string;
  /** Google's words: `locality`, `country`, `route` … */
  readonly types: readonly string[];
  /** Known without a web service: coordinates, presets, the Alps. */
  readonly exact?: true;
  readonly viewport: PlaceBox | null;
}

export interface GeocodeOutcome {
  readonly place: Place | null;
  /** False when a service failed, so that a missing place proves nothing. */
  readonly answered: boolean;
}

export interface GeocodeOptions {
  /** The view, as `south,west|north,east`. */
  bias?: string | null;
  signal?: AbortSignal | null;
}

/** Rejects only when its signal ends. */
export interface Geocoder {
  geocode(text: string, options?: GeocodeOptions): Promise<GeocodeOutcome>;
}

export interface ReverseGeocodeRecord {
  readonly formattedAddress: string | null;
  readonly locality: string | null;
  readonly region: string | null;
  readonly country: string | null;
  readonly types: readonly string[];
  readonly labels: readonly string[];
  readonly streetLabels: readonly string[];
}

export const NOT_FOUND: GeocodeOutcome = Object.freeze({ place: null, answered: true });
export const UNANSWERED: GeocodeOutcome = Object.freeze({ place: null, answered: false });

/** Turns every failure of a service into an unanswered outcome. */
export async function unlessFailed(
  signal: AbortSignal | null | undefined,
  ask: () => Promise<GeocodeOutcome>,
): Promise<GeocodeOutcome> {
  signal?.throwIfAborted();
  const outcome = await ask().catch(() => UNANSWERED);
  signal?.throwIfAborted();
  return outcome;
}

export function placeBox(south: number, west: number, north: number, east: number): PlaceBox {
  return { southwest: { lat: south, lng: west }, northeast: { lat: north, lng: east } };
}

export function boxAround(lat: number, lng: number, reachDeg: number): PlaceBox {
  const wrap = (lon: number) => (wrapLongitude(lon) === -180 ? 180 : wrapLongitude(lon));
  return placeBox(
    Math.max(-90, lat - reachDeg),
    wrap(lng - reachDeg),
    Math.min(90, lat + reachDeg),
    wrap(lng + reachDeg),
  );
}

export function toLowHigh({ southwest, northeast }: PlaceBox): LowHighBox {
  return {
    low: { latitude: southwest.lat, longitude: southwest.lng },
    high: { latitude: northeast.lat, longitude: northeast.lng },
  };
}

export function fromLowHigh({ low, high }: LowHighBox): PlaceBox {
  return placeBox(low.latitude, low.longitude, high.latitude, high.longitude);
}

/** Strangers' texts as short single lines, each once. */
export function cleanLabels(values: readonly (string | null | undefined)[], limit: number): string[] {
  const labels = values.map((value) =>
    (value ?? '')
      .replace(/[\p{Cc}\s]+/gu, ' ')
      .trim()
      .slice(0, 120),
  );
  return [...new Set(labels.filter(Boolean))].slice(0, limit);
}

export function withQuery(address: string, query: Readonly<Record<string, string>>): string {
  return `${address}${address.includes('?') ? '&' : '?'}${new URLSearchParams(query)}`;
}
