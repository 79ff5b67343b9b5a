import type { TerrainHeight } from '../../../contract/core.ts';
import { joinSignals } from '../../lib/abort.ts';
import { RecentMap } from '../../lib/recentMap.ts';
import type { TerrainSource } from '../serverClient/requestServices.ts';
import { type Geoid, geoid as sharedGeoid } from './geoid.ts';

const BATCH_SIZE = 64;
const BATCH_TIMEOUT_MS = 30_000;
/** A point that the source failed to answer isn't asked for again before. */
const RETRY_MS = 60_000;
/** The same, when not even an estimate could be made. */
const UNKNOWN_RETRY_MS = 10_000;
const MAX_CACHE_ENTRIES = 20_000;

/** Metres above the ellipsoid, and where the number comes from. */
interface GroundHeight {
  readonly ellipsoid: number | null;
  readonly source: 'reearth' | 'geoid-fallback' | 'unresolved';
}

interface GroundPoint {
  readonly lat: number;
  readonly lon: number;
  /** Height above mean sea level that the caller knows; it improves the fallback. */
  readonly sourceOrthometricM?: number | null;
}

export interface TerrainHeights {
  /** The known height, even if it is only an estimate. */
  cachedEllipsoidalGround(lat: number, lon: number): number | null;
  /** Only what the terrain source answered. */
  cachedRealEllipsoidalGround(lat: number, lon: number): number | null;
  /** One answer per point, in order. Fails only when cancelled, or when there is neither an answer nor a geoid. */
  resolveEllipsoidalGround(
    points: readonly GroundPoint[],
    options?: { signal?: AbortSignal | null },
  ): Promise<GroundHeight[]>;
}

export interface TerrainHeightsOptions {
  source: TerrainSource;
  /** When it ends, the heights are forgotten and every later call fails. */
  signal?: AbortSignal | null;
  maxCacheEntries?: number;
  geoid?: Pick<Geoid, 'ensureGeoidReady' | 'geoidHeight'>;
  now?: () => number;
}

interface KnownHeight extends GroundHeight {
  /** Infinite for what the source answered: the ground stays where it is. */
  readonly retryAt: number;
}

const UNRESOLVED: GroundHeight = Object.freeze({ ellipsoid: null, source: 'unresolved' });

/** Asks for the ground's height in batches and remembers it; while the source fails, the geoid stands in. */
export function createTerrainHeights({
  source,
  signal: lifetime,
  maxCacheEntries = MAX_CACHE_ENTRIES,
  geoid = sharedGeoid,
  now = Date.now,
}: TerrainHeightsOptions): TerrainHeights {
  if (typeof source?.getHeights !== 'function') throw new TypeError('Terrain heights require a source');
  lifetime?.throwIfAborted();
  const limit = Math.floor(maxCacheEntries);
  const known = new RecentMap<number, KnownHeight>(limit > 0 && Number.isFinite(limit) ? limit : MAX_CACHE_ENTRIES);
  lifetime?.addEventListener('abort', () => known.clear(), { once: true });

  /** Null when the source fails, or leaves a single point open. */
  async function askSource(
    batch: readonly GroundPoint[],
    signal: AbortSignal | undefined,
  ): Promise<readonly TerrainHeight[] | null> {
    try {
      const limit = AbortSignal.timeout(BATCH_TIMEOUT_MS);
      const heights = await source.getHeights(batch, { signal: joinSignals(signal, limit) });
      const complete =
        heights?.length === batch.length && heights.every((height) => Number.isFinite(height?.ellipsoid));
      return complete ? heights : null;
    } catch {
      return null;
    }
  }

  async function resolveBatch(
    batch: readonly GroundPoint[],
    signal: AbortSignal | undefined,
    remember: (point: GroundPoint, height: KnownHeight) => void,
  ): Promise<void> {
    const heights = await askSource(batch, signal);
    signal?.throwIfAborted();
    if (heights) {
      heights.forEach(({ ellipsoid }, index) => {
        remember(batch[index]!, { ellipsoid, source: 'reearth', retryAt: Number.POSITIVE_INFINITY });
      });
      return;
    }
    try {
      await geoid.ensureGeoidReady();
    } catch (error) {
      const retryAt = now() + UNKNOWN_RETRY_MS;
      if (!signal?.aborted) for (const point of batch) remember(point, { ...UNRESOLVED, retryAt });
      throw error;
    }
    signal?.throwIfAborted();
    const retryAt = now() + RETRY_MS;
    for (const point of batch) {
      const { lat, lon, sourceOrthometricM: elevation } = point;
      const ellipsoid = geoid.geoidHeight(lat, lon) + (Number.isFinite(elevation) ? elevation! : 0);
      remember(point, { ellipsoid, source: 'geoid-fallback', retryAt });
    }
  }

  return {
    cachedEllipsoidalGround: (lat, lon) => known.get(keyOf(lat, lon))?.ellipsoid ?? null,

    cachedRealEllipsoidalGround(lat, lon) {
      const height = known.get(keyOf(lat, lon));
      return height?.source === 'reearth' ? height.ellipsoid : null;
    },

    async resolveEllipsoidalGround(points, { signal: call } = {}) {
      const signal = joinSignals(lifetime, call);
      signal?.throwIfAborted();
      const startedAt = now();
      const pending = new Map<number, GroundPoint>();
      for (const point of points) {
        const key = keyOf(point.lat, point.lon);
        const retryAt = known.peek(key)?.retryAt ?? 0;
        if (Number.isFinite(key) && retryAt <= startedAt && !pending.has(key)) pending.set(key, point);
      }

      // What this call learnt, should the cache have dropped it again before the end.
      const learnt = new Map<number, KnownHeight>();
      const remember = (point: GroundPoint, height: KnownHeight) => {
        const key = keyOf(point.lat, point.lon);
        learnt.set(key, height);
        known.set(key, height);
      };
      const asked = [...pending.values()];
      for (let start = 0; start < asked.length; start += BATCH_SIZE) {
        await resolveBatch(asked.slice(start, start + BATCH_SIZE), signal, remember);
      }

      return points.map((point) => {
        const key = keyOf(point.lat, point.lon);
        const { ellipsoid, source } = known.peek(key) ?? learnt.get(key) ?? UNRESOLVED;
        return { ellipsoid, source };
      });
    },
  };
}

/** Points within about a metre share one number, which costs a frame less than text would. */
function keyOf(lat: number, lon: number): number {
  return Math.round(lat * 1e5) * 1e8 + Math.round(lon * 1e5);
}
