import {
  CesiumTerrainProvider,
  Ellipsoid,
  EllipsoidTerrainProvider,
  IonResource,
  Resource,
  type Terrain,
  type TerrainProvider,
} from '@cesium/engine';
import { limitTerrainRequests } from '../../engine/tileRequests.ts';
import { outsideAddress } from '../clientEnvironment.ts';
import { answerWithin } from './answerWithin.ts';
import { createTerrainRetry } from './terrainRetry.ts';

const ANSWER_LIMIT_MS = 10_000;
/** Long enough for a throttled tile to wait and come. Meanwhile the globe shows coarser ground. */
const TILE_LIMIT_MS = 60_000;
const ION_WORLD_TERRAIN = 1;

export type TerrainResult = StandingTerrain | { terrain: Terrain };

export interface StandingTerrain {
  provider: TerrainProvider;
  /** Only where `provider` is a makeshift: asks for the real one again, and fails while that can't be had. */
  retry?: () => Promise<TerrainProvider>;
}

export interface TerrainOptions {
  signal?: AbortSignal | null;
}

export async function createWorldTerrain(token: string, { signal }: TerrainOptions = {}): Promise<TerrainResult> {
  if (!token.trim()) throw new Error('World terrain requires an explicit ion token');
  signal?.throwIfAborted();
  const asset = IonResource.fromAssetId(ION_WORLD_TERRAIN, { accessToken: token });
  const resource = await answerWithin(ANSWER_LIMIT_MS, 'Cesium ion', asset, signal);
  signal?.throwIfAborted();
  const provider = CesiumTerrainProvider.fromUrl(resource, {
    requestVertexNormals: true,
    requestWaterMask: false,
    ellipsoid: Ellipsoid.WGS84,
  });
  return { provider: await proven(provider, 'Cesium ion', signal) };
}

/** The keyless terrain server, or flat ground when it does not answer. Never fails. */
export async function createKeylessTerrain({ signal }: TerrainOptions = {}): Promise<TerrainResult> {
  const { retryCallback, retryAttempts } = createTerrainRetry({
    onThrottle({ statusCode, delayMs, inWindow }) {
      if (inWindow > 1) return;
      const waitMs = Math.round(delayMs);
      console.warn(`[MapStack] Re:Earth terrain answered ${statusCode}; retrying throttled tiles after ${waitMs} ms`);
    },
  });
  const ask = () => {
    const resource = new Resource({ url: outsideAddress('keylessTerrain'), retryCallback, retryAttempts });
    return proven(CesiumTerrainProvider.fromUrl(resource), 'The terrain server', signal);
  };
  try {
    return { provider: await ask() };
  } catch (error) {
    if (!signal?.aborted) {
      console.warn('[MapStack] Re:Earth terrain unavailable, falling back to flat ellipsoid terrain:', error);
    }
    return { provider: new EllipsoidTerrainProvider(), retry: ask };
  }
}

/** Without its first tile the globe would stay away altogether, so that one is asked for beforehand. */
async function proven(
  building: Promise<TerrainProvider>,
  who: string,
  signal?: AbortSignal | null,
): Promise<TerrainProvider> {
  const provider = await answerWithin(ANSWER_LIMIT_MS, who, building, signal);
  limitTerrainRequests(provider, TILE_LIMIT_MS);
  const tile = provider.requestTileGeometry(0, 0, 0);
  if (tile) await answerWithin(ANSWER_LIMIT_MS, who, tile, signal);
  return provider;
}
