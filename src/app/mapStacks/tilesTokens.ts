import type { TilesToken } from '../../../contract/core.ts';
import { defaultFetch } from '../sources/liveSource.ts';

const TILES_TOKEN_PATH = '/api/google/tiles-token';
const ANSWER_LIMIT_MS = 8_000;
/** A token that expires sooner is renewed before it is used. */
const TILES_TOKEN_REFRESH_MARGIN_MS = 60_000;

/**
 * Every refused tile asks for a new token. When new ones are refused as well, or expire at once, tiles and token
 * service would keep each other busy for ever.
 */
const MAX_FETCHES = 5;
const FETCHES_WITHIN_MS = 5 * 60_000;

export interface TilesTokenClient {
  /** A usable token, or null. One that equals `replacing` is not given again from memory. */
  token(options?: { replacing?: string }): Promise<string | null>;
}

export interface TilesTokenClientOptions {
  fetchImpl?: typeof fetch;
  now?: () => number;
}

/** Keeps one short-lived token for the photorealistic tiles, minted by the companion server. */
export function createTilesTokenClient({
  fetchImpl = defaultFetch,
  now = Date.now,
}: TilesTokenClientOptions = {}): TilesTokenClient {
  let cached: TilesToken | null = null;
  let pending: Promise<TilesToken | null> | null = null;
  let fetchedAt: number[] = [];

  async function fetchToken(): Promise<TilesToken | null> {
    try {
      const response = await fetchImpl(TILES_TOKEN_PATH, {
        headers: { Accept: 'application/json' },
        cache: 'no-store',
        signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
      });
      const reply: unknown = await response.json(); // also of a refusal: unread, it would keep its connection
      return response.ok ? parseTilesToken(reply, now()) : null;
    } catch {
      return null;
    }
  }

  return {
    async token({ replacing } = {}) {
      if (cached && cached.expiresAt - now() > TILES_TOKEN_REFRESH_MARGIN_MS && cached.accessToken !== replacing) {
        return cached.accessToken;
      }
      if (!pending) {
        fetchedAt = fetchedAt.filter((time) => now() - time < FETCHES_WITHIN_MS);
        if (fetchedAt.length >= MAX_FETCHES) return null;
        fetchedAt.push(now());
        pending = fetchToken().then((token) => {
          cached = token;
          pending = null;
          return token;
        });
      }
      return (await pending)?.accessToken ?? null;
    },
  };
}

export function parseTilesToken(reply: unknown, nowMs: number): TilesToken | null {
  const { accessToken, expiresAt } = (reply ?? {}) as Partial<Record<keyof TilesToken, unknown>>;
  if (typeof accessToken !== 'string' || !accessToken) return null;
  if (typeof expiresAt !== 'number' || !Number.isFinite(expiresAt) || expiresAt <= nowMs) return null;
  return { accessToken, expiresAt };
}
