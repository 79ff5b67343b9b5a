import { readBoundedBody } from '../../app/sources/boundedReaders.ts';
import { defaultFetch } from '../../app/sources/liveSource.ts';
import { expectAssetPath, throwDocumentError } from '../document/checks.ts';
import { DATA_PACK_LIMITS } from '../document/sceneProject.ts';

export interface SceneAsset {
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** In lower case, without parameters. */
  readonly mimeType: string;
}

export type AssetSource = (request: { path: string; signal?: AbortSignal; maxBytes?: number }) => Promise<SceneAsset>;

export const GEOJSON_TYPES = ['application/json', 'application/geo+json'];
export const MEDIA_TYPES = ['video/mp4', 'video/webm', 'audio/mpeg', 'audio/ogg', 'audio/wav', 'audio/webm'];

/** Reads pack files from one directory, and from nowhere else: redirects are refused too. */
export function createSceneAssetSource({
  baseUrl,
  fetchImpl = defaultFetch,
}: {
  baseUrl: string | URL;
  fetchImpl?: typeof fetch;
}): AssetSource {
  const base = URL.canParse(baseUrl) ? new URL(baseUrl) : null;
  const isPlain = base && !(base.username || base.password || base.search || base.hash);
  if (!isPlain || !['https:', 'http:'].includes(base.protocol) || !base.pathname.endsWith('/')) {
    throw new TypeError('Asset source requires an explicit HTTP(S) directory URL');
  }
  return async ({ path, signal, maxBytes = DATA_PACK_LIMITS.bytes }) => {
    const url = new URL(expectAssetPath(path), base);
    signal?.throwIfAborted();
    const response = await fetchImpl(url.href, {
      signal,
      credentials: 'omit',
      redirect: 'error',
      referrerPolicy: 'no-referrer',
      cache: 'no-store',
    });
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error('Asset unavailable');
    }
    if (!response.body) throw new Error('Asset stream unavailable');
    const bytes = await readBoundedBody(response, maxBytes, signal).catch((error) => {
      throw error?.code === 'RESPONSE_TOO_LARGE' ? new Error('Asset exceeds byte limit') : error;
    });
    return { bytes, mimeType: (response.headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase() };
  };
}

export async function sha256Hex(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  // Browsers offer it only over HTTPS and on localhost.
  if (!crypto.subtle)
    throwDocumentError('sha256', 'cannot be checked over plain HTTP — open this page over HTTPS or on localhost');
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
}
