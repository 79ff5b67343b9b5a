import {
  type ImageryProvider,
  type Request,
  RequestState,
  type TerrainProvider,
  type TileProviderError,
} from '@cesium/engine';
import { pause } from '../lib/abort.ts';

const TILE_LIMIT_MS = 12_000;
const ROOT_PAUSE_MS = 3_000;
const SECOND_TRY_MS = 1_000;
/** The connection limit for a host that has not answered yet, or is failing. */
const MAX_ON_TRIAL = 4;

interface Host {
  waiting: number;
  failuresInARow: number;
  proven: boolean;
}

const hosts = new WeakMap<object, Host>();

/**
 * Gives up on picture tiles that take too long, and asks few at a time of a host that does not answer well. Left alone,
 * a silent host blocks the globe's tiles and keeps the scene drawing. Harmless when called again.
 */
export function limitImageryRequests(provider: ImageryProvider, limitMs = TILE_LIMIT_MS): void {
  if (hosts.has(provider)) return;
  provider.requestImage = limit(provider, twice(provider, provider.requestImage), limitMs);

  // Some providers first fetch the picture that stands for "no picture here", and hold all others back until then.
  const policy = (provider as { tileDiscardPolicy?: { _isReady?: boolean } }).tileDiscardPolicy;
  if (policy?._isReady === false) {
    setTimeout(() => {
      policy._isReady = true;
    }, limitMs);
  }
}

/** Gives up on terrain tiles that take too long, but never on those that all others lie in: half the globe would stay away. */
export function limitTerrainRequests(provider: TerrainProvider, limitMs = TILE_LIMIT_MS): void {
  if (hosts.has(provider)) return;
  const ask = limit(provider, provider.requestTileGeometry, limitMs);
  let pausedUntil = 0;
  provider.requestTileGeometry = (x, y, level, request) => {
    if (level > 0) return ask(x, y, level, request);
    if (performance.now() < pausedUntil) return undefined;
    const tile = ask(x, y, level, request);
    tile?.catch(() => {
      pausedUntil = performance.now() + ROOT_PAUSE_MS;
    });
    return tile;
  };
  provider.errorEvent?.addEventListener((error: TileProviderError) => {
    if (error.level === 0) error.retry = true;
  });
}

/** Whether the last tiles of a limited provider all failed; one that never sent any gets less patience. */
export function seemsDead(provider: ImageryProvider | TerrainProvider, patience = 2): boolean {
  const host = hosts.get(provider);
  return host !== undefined && host.failuresInARow >= (host.proven ? 3 * patience : patience);
}

type TileRequest<Tile> = (x: number, y: number, level: number, request?: Request) => Promise<Tile> | undefined;

/** The engine never asks again for a lost tile, so a moment without network would leave a blurred patch on the map. */
function twice<Tile>(provider: object, ask: TileRequest<Tile>): TileRequest<Tile> {
  return (x, y, level, request) =>
    ask.call(provider, x, y, level, request)?.catch(async (error) => {
      if (!hosts.get(provider)?.proven || request?.state === RequestState.CANCELLED) throw error;
      await pause(SECOND_TRY_MS);
      const answer = ask.call(provider, x, y, level, request);
      if (answer) return answer;
      // Too many others are on their way. Only for a cancelled request does the engine ask again later.
      if (request) Object.assign(request, { state: RequestState.CANCELLED });
      throw error;
    });
}

function limit<Tile>(provider: object, ask: TileRequest<Tile>, limitMs: number): TileRequest<Tile> {
  const host: Host = { waiting: 0, failuresInARow: 0, proven: false };
  hosts.set(provider, host);
  return (x, y, level, request) => {
    // When this returns undefined, the engine asks again later.
    if ((!host.proven || host.failuresInARow > 0) && host.waiting >= MAX_ON_TRIAL) return undefined;
    const tile = ask.call(provider, x, y, level, request);
    if (!tile) return undefined;
    host.waiting += 1;
    return new Promise<Tile>((resolve, reject) => {
      const timer = setTimeout(() => {
        (request as { cancel?: () => void } | undefined)?.cancel?.();
        settle('failed');
        reject(new Error(`Tile ${level}/${x}/${y} took longer than ${limitMs / 1000} s`));
      }, limitMs);
      let settled = false;
      const settle = (outcome: 'came' | 'failed' | 'cancelled') => {
        if (settled) return;
        settled = true;
        clearTimeout(timer);
        host.waiting -= 1;
        host.proven ||= outcome === 'came';
        if (outcome === 'came') host.failuresInARow = 0;
        else if (outcome === 'failed') host.failuresInARow += 1;
      };
      tile.then(
        (value) => {
          settle('came');
          resolve(value);
        },
        (error) => {
          // The engine itself gives up tiles that have gone out of sight.
          settle(request?.state === RequestState.CANCELLED ? 'cancelled' : 'failed');
          reject(error);
        },
      );
    });
  };
}
