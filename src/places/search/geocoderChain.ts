import { joinSignals, raceWithAbort } from '../../lib/abort.ts';
import { RecentMap } from '../../lib/recentMap.ts';
import { type GeocodeOutcome, type Geocoder, NOT_FOUND, UNANSWERED } from './place.ts';

const HIT_TTL_MS = 300_000;
const MISS_TTL_MS = 30_000;
const MAX_CACHED = 64;

export interface GeocoderChainOptions {
  providers: readonly Geocoder[];
  signal?: AbortSignal | null;
  /** For all geocoders together. */
  timeoutMs?: number;
  now?: () => number;
}

/** Asks one geocoder after the other, until one finds a place. */
export function createGeocoderChain({
  providers,
  signal: lifetime,
  timeoutMs = 12_000,
  now = Date.now,
}: GeocoderChainOptions): Geocoder {
  const cache = createOutcomeCache(now);

  /** Each has its share of the time that is left, so that one that hangs can't use up the others'. */
  async function askInTurn(text: string, bias: string | null, caller?: AbortSignal): Promise<GeocodeOutcome> {
    const endsAt = now() + timeoutMs;
    let answered = providers.length > 0;
    for (const [index, provider] of providers.entries()) {
      const shareMs = Math.ceil(Math.max(0, endsAt - now()) / (providers.length - index));
      const signal = joinSignals(caller, AbortSignal.timeout(shareMs))!;
      const outcome = await raceWithAbort(provider.geocode(text, { bias, signal }), signal).catch((error) => {
        caller?.throwIfAborted();
        if (signal.aborted) return UNANSWERED;
        throw error;
      });
      if (outcome.place) return { place: outcome.place, answered: true };
      answered &&= outcome.answered;
    }
    return { place: null, answered };
  }

  return {
    async geocode(query, { bias = null, signal } = {}) {
      const caller = joinSignals(lifetime, signal);
      caller?.throwIfAborted();
      const text = query.trim();
      if (!text) return NOT_FOUND;
      const key = `${bias ?? ''}\n${text.toLowerCase()}`;
      const cached = cache.get(key);
      if (cached) return cached;

      return cache.keep(key, await askInTurn(text, bias, caller));
    },
  };
}

/** Keeps places for five minutes, misses for half a minute, and failures not at all. */
export function createOutcomeCache(now: () => number = Date.now) {
  const entries = new RecentMap<string, { outcome: GeocodeOutcome; expiresAt: number }>(MAX_CACHED);
  return {
    get(key: string): GeocodeOutcome | undefined {
      const entry = entries.peek(key);
      return entry && entry.expiresAt > now() ? entry.outcome : undefined;
    },
    keep(key: string, outcome: GeocodeOutcome): GeocodeOutcome {
      if (outcome.answered)
        entries.set(key, { outcome, expiresAt: now() + (outcome.place ? HIT_TTL_MS : MISS_TTL_MS) });
      return outcome;
    },
  };
}
