/** What the resolver's lookups share: their cache, and how they fail. */

import type { AreaFeature } from '../../app/serverClient/areaFeatures.ts';
import type {
  FeatureSourceOutcome,
  FeatureSourceRateLimited,
  FeatureSourceUnavailable,
} from '../../app/serverClient/featureOutcome.ts';
import { RecentMap } from '../../lib/recentMap.ts';

const RESOLVER_MISS_TTL_MS = 60_000;
const MAX_CACHED = 2_000;

/** A lookup failed, timed out or was cancelled; it is worth asking again. */
export const OUTLINE_FAILED = Object.freeze({ failed: true } as const);

/** Why it is not known whether there is an outline. */
export type LookupSetback = typeof OUTLINE_FAILED | FeatureSourceUnavailable | FeatureSourceRateLimited;

export function isRateLimitedOutcome(value: unknown): value is FeatureSourceRateLimited {
  return (value as Partial<FeatureSourceRateLimited> | null)?.rateLimited === true;
}

/** Carries a setback from the query that met it to the outline step, past every cache on the way. */
export class SetbackError extends Error {
  readonly setback: LookupSetback;

  constructor(setback: LookupSetback) {
    super('A map query gave no answer');
    this.setback = setback;
  }
}

/** The features of a query; throws a `SetbackError` for every other outcome. */
export async function featuresOf(query: Promise<FeatureSourceOutcome<AreaFeature>>): Promise<readonly AreaFeature[]> {
  const outcome = await query;
  if (outcome && 'length' in outcome) return outcome;
  throw new SetbackError(outcome ?? OUTLINE_FAILED);
}

/** For `catch`: null after a plain failure; every other error goes on. */
export function nullIfFailed(error: unknown): null {
  if (error instanceof SetbackError && error.setback === OUTLINE_FAILED) return null;
  throw error;
}

/** Keeps hits for good, misses for a minute, and nothing of a lookup that throws. */
export class ResolverCache<Value> {
  readonly #entries = new RecentMap<string, { value: Value | null; at: number }>(MAX_CACHED);

  async get(key: string, lookUp: () => Promise<Value | null>): Promise<Value | null> {
    const entry = this.#entries.get(key);
    if (entry && (entry.value !== null || Date.now() - entry.at <= RESOLVER_MISS_TTL_MS)) return entry.value;
    const value = await lookUp();
    this.#entries.set(key, { value, at: Date.now() });
    return value;
  }
}

export function cellKey({ lat, lon }: { lat: number; lon: number }, decimals: number): string {
  return `${lat.toFixed(decimals)},${lon.toFixed(decimals)}`;
}
