import type { TerrainHeight } from '../../../contract/core.ts';
import { joinSignals, raceWithAbort } from '../../lib/abort.ts';
import { defaultFetch } from '../sources/liveSource.ts';
import {
  type FeatureSourceOutcome,
  featureSourceUnavailable,
  isFeatureSourceUnavailable,
  type OsmElement,
  retryAfterDelayMs,
} from './featureOutcome.ts';
import { createFeatureQueries, FEATURE_QUERY_METHODS } from './featureQueries.ts';
import { createReplaceableSource } from './replaceableSource.ts';
import type { CallOptions, RequestResult, RequestServices } from './requestServices.ts';

const ENDPOINTS = {
  boundaries: '/api/overpass',
  terrain: '/api/terrain/heights',
  regional: '/api/regional-brief',
  weather: '/api/weather-effects',
  summary: '/api/openai/hud-summary',
};

/** How long to wait for the news whether map outlines can be had … */
const BOUNDARY_PROBE_TIMEOUT_MS = 3_000;
/** … and for the next try after a failure. */
const BOUNDARY_PROBE_RETRY_MS = 30_000;

export interface BackendClientOptions {
  /** Looked up at each call, so that a wrapped page fetch is honoured. */
  fetchImpl?: typeof fetch;
  /** Ends every request, and fails later ones. */
  signal?: AbortSignal | null;
  endpoints?: Partial<typeof ENDPOINTS>;
  now?: () => number;
}

/** Speaks to the companion server. Sets no time limits: callers bring theirs in the signal. */
export function createBackendClient({
  fetchImpl = defaultFetch,
  signal: lifetime,
  endpoints,
  now = Date.now,
}: BackendClientOptions = {}): RequestServices {
  const paths = { ...ENDPOINTS, ...endpoints };

  async function request(path: string, { signal: call, ...init }: RequestInit = {}): Promise<RequestResult> {
    const signal = joinSignals(lifetime, call);
    signal?.throwIfAborted();
    const response = await fetchImpl(path, { ...init, signal, redirect: 'error' });
    signal?.throwIfAborted();
    const data: unknown = await response.json().catch(() => null);
    signal?.throwIfAborted();
    return { ok: response.ok, status: response.status, headers: response.headers, data };
  }

  async function requestFor(what: string, path: string, lat: number, lon: number, options?: CallOptions) {
    if (!(Math.abs(lat) <= 90 && Math.abs(lon) <= 180)) throw new TypeError('Valid coordinates are required');
    const query = `latitude=${lat.toFixed(5)}&longitude=${lon.toFixed(5)}`;
    const { ok, status, data } = await request(`${path}?${query}`, options);
    if (!ok) throw new Error(`${what} unavailable (${status})`);
    return data;
  }

  let probe: Promise<boolean | null> | null = null;
  let nextProbeAt = 0;

  /** Whether the server can reach a map interpreter, asked once; null while nobody knows. */
  function canQueryBoundaries(): Promise<boolean | null> {
    if (probe) return probe;
    if (now() < nextProbeAt) return Promise.resolve(null);
    probe = request(`${paths.boundaries}/status`, { signal: AbortSignal.timeout(BOUNDARY_PROBE_TIMEOUT_MS) }).then(
      ({ ok, data }) => {
        const configured = (data as { configured?: unknown } | null)?.configured;
        return ok && typeof configured === 'boolean' ? configured : null;
      },
      (error) => {
        if (lifetime?.aborted) throw error;
        probe = null;
        nextProbeAt = now() + BOUNDARY_PROBE_RETRY_MS;
        return null;
      },
    );
    return probe;
  }

  const boundaries = {
    async query(queryText: string, { signal }: CallOptions = {}): Promise<FeatureSourceOutcome> {
      const call = joinSignals(lifetime, signal);
      if ((await raceWithAbort(canQueryBoundaries(), call)) === false) {
        call?.throwIfAborted();
        return featureSourceUnavailable();
      }
      const result = await request(paths.boundaries, {
        method: 'POST',
        headers: { 'content-type': 'application/x-www-form-urlencoded' },
        body: `data=${encodeURIComponent(queryText)}`,
        signal,
      });
      return readFeatureAnswer(result);
    },
  };

  return Object.freeze({
    boundaries,
    terrain: {
      async getHeights(points, options) {
        const text = points.map(({ lat, lon }) => `${lon.toFixed(5)},${lat.toFixed(5)}`).join(';');
        const { ok, status, data } = await request(`${paths.terrain}?points=${encodeURIComponent(text)}`, options);
        if (!ok) throw new Error(`Terrain heights unavailable (${status})`);
        return (data as { results?: TerrainHeight[] } | null)?.results;
      },
    },
    regional: {
      getBrief: (lat, lon, options) => requestFor('Regional brief', paths.regional, lat, lon, options),
    },
    weather: {
      getConditions: (lat, lon, options) => requestFor('Weather', paths.weather, lat, lon, options),
    },
    summary: {
      summarize: (context, options) =>
        request(paths.summary, {
          ...options,
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body: JSON.stringify(context),
        }),
    },
    features: createFeatureQueries({ boundarySource: boundaries, signal: lifetime }),
  } satisfies RequestServices);
}

function readFeatureAnswer({ ok, status, headers, data }: RequestResult): FeatureSourceOutcome {
  if (isFeatureSourceUnavailable(data)) return featureSourceUnavailable();
  const retryAfter = headers.get('retry-after');
  if (status === 406 || status === 429 || (status === 503 && retryAfter !== null)) {
    return { rateLimited: true, retryAfterMs: retryAfterDelayMs(retryAfter) };
  }
  const { elements, remark } = (data ?? {}) as { elements?: unknown; remark?: unknown };
  // The interpreter also answers 200 when it gave up half-way.
  const gaveUp = /runtime error|timed out|out of memory/i.test(String(remark ?? ''));
  return ok && !gaveUp && Array.isArray(elements) ? (elements as OsmElement[]) : null;
}

function replaceableServices(client: RequestServices) {
  const boundaries = createReplaceableSource(client.boundaries, ['query'], 'boundaries service');
  const features = createFeatureQueries({ boundarySource: boundaries.source });
  return {
    boundaries,
    terrain: createReplaceableSource(client.terrain, ['getHeights'], 'terrain service'),
    regional: createReplaceableSource(client.regional, ['getBrief'], 'regional service'),
    weather: createReplaceableSource(client.weather, ['getConditions'], 'weather service'),
    summary: createReplaceableSource(client.summary, ['summarize'], 'summary service'),
    features: createReplaceableSource(features, FEATURE_QUERY_METHODS, 'features service'),
  };
}

/** `requestServiceSlots.terrain.configure(…)` puts another implementation behind `requestServices.terrain`. */
const requestServiceSlots = replaceableServices(createBackendClient());

/** The client of everyone who is built without the application's scene. */
export const requestServices: RequestServices = Object.freeze({
  boundaries: requestServiceSlots.boundaries.source,
  terrain: requestServiceSlots.terrain.source,
  regional: requestServiceSlots.regional.source,
  weather: requestServiceSlots.weather.source,
  summary: requestServiceSlots.summary.source,
  features: requestServiceSlots.features.source,
});
