import * as v from 'valibot';
import type { LatLon, LonLat } from '../../../../contract/geo.ts';
import type { RouteStep } from '../../../../contract/places.ts';
import { numberBetween } from '../../../../contract/schemas.ts';
import { goodRows } from '../../../app/sources/fetchJson.ts';
import { defaultFetch } from '../../../app/sources/liveSource.ts';

export type RouteMode = 'car' | 'foot' | 'bike';

export interface RouteRecord {
  readonly mode: RouteMode;
  readonly geometry: readonly LonLat[];
  readonly distanceM: number;
  readonly durationS: number;
  readonly steps: readonly RouteStep[];
  readonly stepsTruncated: boolean;
}

export interface RouteAnswer {
  /** Why there is no route. */
  readonly error?: string;
  readonly [field: string]: unknown;
}

export interface RouteSource {
  /** An answer that explains its own failure is returned, not thrown. */
  getRoute(ends: { mode: RouteMode; a: LatLon; b: LatLon }, options?: { signal?: AbortSignal }): Promise<RouteAnswer>;
}

const Answer = v.fallback(v.looseObject({ error: v.fallback(v.optional(v.string()), undefined) }), {});

export function createRouteSource({ fetchImpl = defaultFetch }: { fetchImpl?: typeof fetch } = {}): RouteSource {
  return {
    async getRoute({ mode, a, b }, { signal } = {}) {
      signal?.throwIfAborted();
      const headers = { Accept: 'application/json' };
      const response = await fetchImpl(buildRouteRequestUrl(mode, a, b), { signal, headers });
      const body: unknown = await response.json().catch(() => null);
      signal?.throwIfAborted();
      const answer = v.parse(Answer, body);
      if (response.status === 429) {
        throw new Error(`${answer.error || 'Routing is rate limited'} — try again in a moment`);
      }
      if (body === null || (!response.ok && !answer.error)) {
        throw new Error(`Routing unavailable (HTTP ${response.status})`);
      }
      return answer;
    },
  };
}

function buildRouteRequestUrl(mode: RouteMode, a: LatLon, b: LatLon): string {
  const coords = [a, b].map(({ lat, lon }) => `${lon.toFixed(6)},${lat.toFixed(6)}`).join(';');
  return `/api/route?profile=${mode}&coords=${encodeURIComponent(coords)}&steps=1`;
}

const Amount = v.fallback(v.pipe(v.number(), v.minValue(0)), 0);
const Step = v.object({
  instruction: v.string(),
  lat: numberBetween(-90, 90),
  lon: numberBetween(-180, 180),
  distanceM: Amount,
  durationS: Amount,
});
const Route = v.object({
  ok: v.literal(true),
  geometry: v.pipe(goodRows(v.tuple([numberBetween(-180, 180), numberBetween(-90, 90)])), v.minLength(2)),
  distanceM: Amount,
  durationS: Amount,
  steps: v.fallback(goodRows(Step), []),
  stepsTruncated: v.fallback(v.boolean(), false),
});

export function normalizeRoute(answer: RouteAnswer, mode: RouteMode): RouteRecord | null {
  const { success, output } = v.safeParse(Route, answer);
  return success ? { ...output, mode } : null;
}
