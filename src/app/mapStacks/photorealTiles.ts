import type * as CesiumEngine from '@cesium/engine';
import type { Cesium3DTileset, Resource } from '@cesium/engine';
import { answerWithin } from './answerWithin.ts';
import { keepSession } from './tilesSession.ts';
import type { TilesTokenClient } from './tilesTokens.ts';

/** Each route gets so long before the next is tried. */
const ROUTE_LIMIT_MS = 8_000;
const ION_ASSET_ID = 2275207;

const TILESET_OPTIONS = {
  cacheBytes: 1536 * 1024 * 1024,
  maximumCacheOverflowBytes: 1024 * 1024 * 1024,
  enableCollision: true,
  asynchronouslyLoadImagery: true,
};

/** What the routes use of the globe engine. */
export type TilesEngine = Pick<typeof CesiumEngine, 'Cesium3DTileset' | 'GoogleMaps' | 'IonResource' | 'Resource'>;

type PhotorealRoute = 'google-direct' | 'google-token' | 'google-ion';

export interface PhotorealTiles {
  readonly tileset: Cesium3DTileset | null;
  /** "osm" when no tileset loaded. */
  readonly route: PhotorealRoute | 'osm';
  /** Of the routes that failed before, in order. */
  readonly errors: readonly Error[];
}

export interface PhotorealCredentials {
  googleApiKey?: string | null;
  cesiumToken?: string | null;
  googleTokens?: TilesTokenClient | null;
  signal?: AbortSignal | null;
  routeLimitMs?: number;
}

/** Without a key and without an account on the server nobody expects the tiles: that is no failure. */
export class TilesNotOfferedError extends Error {}

/** Loads Google's photorealistic tiles by the first route that the credentials allow and that works. Never fails. */
export async function loadGoogle3dTiles(
  engine: TilesEngine,
  { googleApiKey, cesiumToken, googleTokens, signal, routeLimitMs = ROUTE_LIMIT_MS }: PhotorealCredentials,
): Promise<PhotorealTiles> {
  const key = googleApiKey?.trim();
  const ionToken = cesiumToken?.trim();
  const routes: [PhotorealRoute, () => Promise<Cesium3DTileset>][] = [];
  if (key) routes.push(['google-direct', () => loadGoogleTilesDirect(engine, key)]);
  else if (googleTokens) routes.push(['google-token', () => loadGoogleTilesWithToken(engine, googleTokens)]);
  if (ionToken) routes.push(['google-ion', () => loadGoogleTilesViaIon(engine, ionToken, { signal })]);

  const errors: Error[] = [];
  for (const [route, load] of routes) {
    const loading = load();
    try {
      return { tileset: await answerWithin(routeLimitMs, 'Google 3D', loading, signal), route, errors };
    } catch (error) {
      errors.push(error instanceof Error ? error : new Error(String(error)));
      loading.then((late) => late.destroy()).catch(() => {});
    }
  }
  return { tileset: null, route: 'osm', errors };
}

async function loadGoogleTilesDirect(engine: TilesEngine, key: string): Promise<Cesium3DTileset> {
  if (!key) throw new Error('Google 3D requires an explicit browser key');
  const root = createRoot(engine, { queryParameters: { key } });
  return engine.Cesium3DTileset.fromUrl(keepSession(root), TILESET_OPTIONS);
}

async function loadGoogleTilesWithToken(engine: TilesEngine, tokens: TilesTokenClient): Promise<Cesium3DTileset> {
  const token = await tokens.token();
  if (!token) throw new TilesNotOfferedError('Google 3D tokens are not offered');
  const headers = { Authorization: `Bearer ${token}` };
  const root = createRoot(engine, {
    headers,
    async retryCallback(resource, error) {
      if (error?.statusCode !== 401 && error?.statusCode !== 403) return false;
      const refused = String(resource?.headers.Authorization).replace(/^Bearer /, '');
      const renewed = await tokens.token({ replacing: refused });
      if (!renewed || renewed === refused) return false;
      headers.Authorization = `Bearer ${renewed}`;
      return true;
    },
  });
  return engine.Cesium3DTileset.fromUrl(keepSession(root, headers), TILESET_OPTIONS);
}

function createRoot(engine: TilesEngine, options: Omit<Resource.ConstructorOptions, 'url'>): Resource {
  const { getDefaultCredit } = engine.GoogleMaps as { getDefaultCredit?: () => unknown };
  const credit = getDefaultCredit?.();
  return new engine.Resource({
    ...(credit ? { credits: [credit] } : {}),
    url: `${engine.GoogleMaps.mapTilesApiEndpoint}v1/3dtiles/root.json`,
    ...options,
  });
}

async function loadGoogleTilesViaIon(
  engine: TilesEngine,
  token: string,
  { signal }: { signal?: AbortSignal | null } = {},
): Promise<Cesium3DTileset> {
  if (!token) throw new Error('Google 3D through ion requires an explicit token');
  signal?.throwIfAborted();
  const resource = await engine.IonResource.fromAssetId(ION_ASSET_ID, { accessToken: token });
  signal?.throwIfAborted();
  return engine.Cesium3DTileset.fromUrl(keepSession(resource), TILESET_OPTIONS);
}
