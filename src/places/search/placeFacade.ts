import { isValidPoint, ROUTE_PROFILES } from '../../../contract/places.ts';
import type { CallOptions } from '../../app/serverClient/requestServices.ts';
import { joinSignals, raceWithAbort } from '../../lib/abort.ts';
import type { GeospatialOperations, GeospatialProviders } from './geospatialProviders.ts';

const TIMEOUT_MS = 5_000;
const ROUTE_TIMEOUT_MS = 13_000;

/** Invalid arguments find nothing; a failed or late service rejects. */
export interface PlaceFacade extends GeospatialOperations {
  readonly capabilities: Readonly<Record<keyof GeospatialOperations, boolean>>;
  readonly attribution: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal | null;
}

export function createPlaceFacade({
  providers,
  signal: lifetime,
}: {
  providers: GeospatialProviders;
  signal?: AbortSignal | null;
}): PlaceFacade {
  const { reverseGeocode, textSearch, nearby, route, routeProfiles = ROUTE_PROFILES } = providers;

  async function call<T>(
    timeoutMs: number,
    options: CallOptions | undefined,
    ask: (options: CallOptions) => Promise<T> | undefined,
  ) {
    const signal = joinSignals(lifetime, options?.signal, AbortSignal.timeout(timeoutMs))!;
    signal.throwIfAborted();
    return (await raceWithAbort(Promise.resolve(ask({ ...options, signal })), signal)) ?? null;
  }

  return {
    capabilities: Object.freeze({
      reverseGeocode: !!reverseGeocode,
      textSearch: !!textSearch,
      nearby: !!nearby,
      route: !!route,
    }),
    attribution: Object.freeze({ ...providers.attribution }),
    signal: lifetime,
    async reverseGeocode(lat, lon, options) {
      return isValidPoint(lat, lon)
        ? call(TIMEOUT_MS, options, (limited) => reverseGeocode?.(lat, lon, limited))
        : null;
    },
    async textSearch(text, location, options) {
      if (!text.trim() || !isValidPoint(location.latitude, location.longitude)) return [];
      return (await call(TIMEOUT_MS, options, (limited) => textSearch?.(text.trim(), location, limited))) ?? [];
    },
    async nearby(location, options) {
      if (!isValidPoint(location.latitude, location.longitude)) return [];
      return (await call(TIMEOUT_MS, options, (limited) => nearby?.(location, limited))) ?? [];
    },
    async route(points, profile = 'foot', options) {
      const isValid = points.length >= 2 && points.length <= 12 && points.every(([lon, lat]) => isValidPoint(lat, lon));
      if (!isValid || !routeProfiles.some((name) => name === profile)) return null;
      return call(ROUTE_TIMEOUT_MS, options, (limited) => route?.(points, profile, limited));
    },
  };
}
