import type { LatLon } from '../../../../contract/geo.ts';
import type { GeocodeAnswer, GeocodeResult, LatLng } from '../../../../contract/places.ts';
import { defaultFetch } from '../../../app/sources/liveSource.ts';
import { raceWithAbort } from '../../../lib/abort.ts';
import { clamp } from '../../../lib/clamp.ts';

const GEOCODE_FALLBACK_HALF_SPAN_DEG = 0.25;

export interface GeocodedPlace {
  readonly name: string | null;
  readonly bounds: Readonly<Record<'west' | 'south' | 'east' | 'north', number>>;
  readonly point: LatLon;
}

export interface GeocodeServiceOptions {
  fetchImpl?: typeof fetch;
  cacheSize?: number;
  /** Counts from the start of a lookup, not from its last use. */
  cacheMs?: number;
  timeoutMs?: number;
  now?: () => number;
}

interface Lookup {
  readonly at: number;
  readonly cancel: AbortController;
  readonly place: Promise<GeocodedPlace | null>;
  waiters: number;
  settled: boolean;
}

/** Place names to boxes. A brief asks for the same name six times at once, so callers share one request. */
export function createGeocodePlaceService({
  fetchImpl = defaultFetch,
  cacheSize = 200,
  cacheMs = 600_000,
  timeoutMs = 15_000,
  now = Date.now,
}: GeocodeServiceOptions = {}) {
  /** The least recently used first. */
  const lookups = new Map<string, Lookup>();

  async function request(text: string, cancelled: AbortSignal) {
    const signal = AbortSignal.any([cancelled, AbortSignal.timeout(timeoutMs)]);
    const response = await fetchImpl(`/api/geocode?${new URLSearchParams({ q: text })}`, { signal });
    if (!response.ok) throw new Error(`Geocode HTTP ${response.status}`);
    return placeFromGeocodeResult(((await response.json()) as Partial<GeocodeAnswer> | null)?.results?.[0]);
  }

  function start(text: string): Lookup {
    const cancel = new AbortController();
    const place = request(text, cancel.signal).finally(() => (lookup.settled = true));
    const lookup: Lookup = { at: now(), cancel, place, waiters: 0, settled: false };
    return lookup;
  }

  return {
    async resolve(text: string, { signal }: { signal?: AbortSignal } = {}): Promise<GeocodedPlace | null> {
      signal?.throwIfAborted();
      const key = text.trim().toLowerCase();
      const known = lookups.get(key);
      const lookup = known && now() - known.at < cacheMs ? known : start(text);
      lookups.delete(key);
      lookups.set(key, lookup);
      if (lookups.size > cacheSize) lookups.delete(lookups.keys().next().value!);

      lookup.waiters++;
      try {
        return await raceWithAbort(lookup.place, signal);
      } catch (cause) {
        // One caller's abort ends the request only when nobody else waits for it.
        const isAbandoned = --lookup.waiters === 0 && !lookup.settled;
        if (isAbandoned) lookup.cancel.abort(cause);
        if ((isAbandoned || !signal?.aborted) && lookups.get(key) === lookup) lookups.delete(key);
        throw cause;
      }
    },
  };
}

function placeFromGeocodeResult(result: Partial<GeocodeResult> | undefined): GeocodedPlace | null {
  const { location, viewport } = result?.geometry ?? {};
  if (!isPlace(location)) return null;
  const corner = (offset: number) => ({
    lat: clamp(location.lat + offset, -90, 90),
    lng: clamp(location.lng + offset, -180, 180),
  });
  const { southwest, northeast } =
    isPlace(viewport?.southwest) && isPlace(viewport.northeast)
      ? viewport
      : { southwest: corner(-GEOCODE_FALLBACK_HALF_SPAN_DEG), northeast: corner(GEOCODE_FALLBACK_HALF_SPAN_DEG) };
  return {
    name: result?.formatted_address || null,
    bounds: { west: southwest.lng, south: southwest.lat, east: northeast.lng, north: northeast.lat },
    point: { lat: location.lat, lon: location.lng },
  };
}

function isPlace(point: LatLng | undefined): point is LatLng {
  return Number.isFinite(point?.lat) && Number.isFinite(point?.lng);
}
