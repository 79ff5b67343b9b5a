import { readBoundedBody } from '../sources/boundedReaders.ts';
import { defaultFetch } from '../sources/liveSource.ts';
import { createBoundedRequest } from './boundedRequest.ts';
import { SharedWork } from './sharedWork.ts';
import { type Bounds, isValidBounds, type Tile, tilesForBounds } from './tileMaths.ts';
import { createTileSet, type TileSetMetadata, type TileSetOptions } from './tileSet.ts';

const MAX_ZOOM = 14;
/** What a decoded tile takes of memory, for each byte that was sent. */
const DECODED_PER_BYTE = 4;
/** A tile may be missing because the whole set has moved. Only a description no older than this tells. */
const MISSING_CHECK_MS = 60_000;

export interface VectorTileSourceOptions<Value> extends TileSetOptions {
  decode(bytes: Uint8Array<ArrayBuffer>, z: number, x: number, y: number): Value;
  fetchImpl?: typeof fetch;
  /** The most tiles that one box may need. */
  maxTiles?: number;
  /** The most requests at the same time, for all callers together. */
  concurrency?: number;
  maxEntries?: number;
  maxCacheBytes?: number;
  maxResponseBytes?: number;
  /** For services that have no file for an empty tile: "not found" is no failure there. */
  missingIsEmpty?: boolean;
}

interface FetchBoundsOptions<Value> {
  zoom: number;
  signal?: AbortSignal | null;
  /** Hears of each tile as it arrives, those in the middle of the box first. */
  onTile?(value: Value, tile: Tile): void;
  /** Exactly these, in place of those that cover the box. */
  tiles?: readonly Tile[];
}

interface TilesAnswer<Value> {
  readonly tiles: Value[];
  readonly loadedTiles: Tile[];
  /** Some tile failed. */
  readonly partial: boolean;
  /** A box that needs too many tiles fails instead of being cut. */
  readonly limited: false;
}

export interface VectorTileSource<Value> {
  getMetadata(signal?: AbortSignal | null): Promise<TileSetMetadata>;
  fetchBounds(bounds: Bounds, options: FetchBoundsOptions<Value>): Promise<TilesAnswer<Value>>;
  getStats(): { tilesFetched: number; cacheEntries: number; cacheBytes: number };
  /** Forgets everything and cancels what is under way. */
  clear(): void;
}

interface DecodedTile<Value> {
  readonly value: Value;
  readonly at: number;
  readonly size: number;
}

type Outcome<Value> = { readonly tile: Tile; readonly value: Value } | { readonly error: unknown };

/** Fetches vector tiles within limits of number, size and time, and decodes each once for everyone who wants it. */
export function createVectorTileSource<Value>({
  decode,
  fetchImpl = defaultFetch,
  maxTiles = 16,
  concurrency = 4,
  maxEntries = 64,
  maxCacheBytes = 24 * 1024 * 1024,
  maxResponseBytes = 4 * 1024 * 1024,
  missingIsEmpty = false,
  ttlMs = Number.POSITIVE_INFINITY,
  now = Date.now,
  ...tileSetOptions
}: VectorTileSourceOptions<Value>): VectorTileSource<Value> {
  const request = createBoundedRequest(fetchImpl);
  const tileSet = createTileSet(request, { ttlMs, now, ...tileSetOptions });
  const cache = new Map<string, DecodedTile<Value>>();
  const loads = new SharedWork<Value>();
  const takeSlot = createSlots(concurrency);
  let generation = 0;
  let cacheBytes = 0;
  let tilesFetched = 0;

  async function getTile(template: string, tile: Tile, signal: AbortSignal | null | undefined): Promise<Value> {
    const key = `${template}:${tile.z}/${tile.x}/${tile.y}`;
    const known = cache.get(key);
    if (!known || now() - known.at >= ttlMs)
      return loads.join(key, signal, (ended) => load(key, template, tile, ended));
    cache.delete(key);
    cache.set(key, known); // now the newest
    return known.value;
  }

  async function load(key: string, template: string, tile: Tile, signal: AbortSignal): Promise<Value> {
    const freeSlot = await takeSlot(signal);
    try {
      tilesFetched += 1;
      const bytes = await fetchTile(template, tile, signal);
      const value = decode(bytes, tile.z, tile.x, tile.y);
      if (!signal.aborted) remember(key, { value, at: now(), size: bytes.byteLength * DECODED_PER_BYTE });
      return value;
    } finally {
      freeSlot();
    }
  }

  async function fetchTile(template: string, tile: Tile, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
    const address = template.replace('{z}', `${tile.z}`).replace('{x}', `${tile.x}`).replace('{y}', `${tile.y}`);
    try {
      return await request(address, signal, (response, ended) => readBoundedBody(response, maxResponseBytes, ended));
    } catch (error) {
      if (!missingIsEmpty || !isGone(error)) throw error;
      const current = await tileSet.getMetadata(signal, MISSING_CHECK_MS);
      return current.template === template ? new Uint8Array() : fetchTile(current.template, tile, signal);
    }
  }

  function remember(key: string, tile: DecodedTile<Value>): void {
    if (tile.size > maxCacheBytes) return;
    forget(key);
    cache.set(key, tile);
    cacheBytes += tile.size;
    for (const oldest of cache.keys()) {
      if (cache.size <= maxEntries && cacheBytes <= maxCacheBytes) return;
      forget(oldest);
    }
  }

  function forget(key: string): void {
    cacheBytes -= cache.get(key)?.size ?? 0;
    cache.delete(key);
  }

  return {
    getMetadata: tileSet.getMetadata,

    async fetchBounds(bounds, { zoom, signal, onTile, tiles: selection }) {
      if (!isValidBounds(bounds) || !Number.isInteger(zoom) || zoom < 0 || zoom > MAX_ZOOM) {
        throw new TypeError('Invalid tile viewport');
      }
      const began = generation;
      const checkWanted = () => {
        signal?.throwIfAborted();
        if (generation !== began) throw sourceCleared();
      };
      const { template } = await tileSet.getMetadata(signal);
      const tiles = selection ?? centreFirst(tilesForBounds(bounds, zoom, { maxTiles: maxTiles + 1 }));
      if (!tiles.every((tile) => isTileOf(zoom, tile))) throw new TypeError('Invalid tile selection');
      if (tiles.length > maxTiles) throw viewTooWide();

      const outcomes: Outcome<Value>[] = [];
      let next = 0;
      const work = async () => {
        while (next < tiles.length) {
          checkWanted();
          const index = next++;
          const tile = tiles[index]!;
          const outcome = await getTile(template, tile, signal).then(
            (value) => ({ tile, value }),
            (error: unknown) => ({ error }),
          );
          checkWanted();
          outcomes[index] = outcome;
          if ('value' in outcome) onTile?.(outcome.value, tile);
        }
      };
      await Promise.all(Array.from({ length: Math.min(concurrency, tiles.length) }, work));

      const loaded = outcomes.filter((outcome) => 'value' in outcome);
      const [first] = outcomes;
      if (loaded.length === 0 && first && 'error' in first) {
        // Tile sets are rebuilt under new addresses: look the address up again before the next try.
        if (isGone(first.error)) tileSet.forget();
        throw first.error;
      }
      return {
        tiles: loaded.map(({ value }) => value),
        loadedTiles: loaded.map(({ tile }) => tile),
        partial: loaded.length < tiles.length,
        limited: false,
      };
    },

    getStats: () => ({ tilesFetched, cacheEntries: cache.size, cacheBytes }),

    clear() {
      generation += 1;
      const reason = sourceCleared();
      tileSet.forget(reason);
      loads.cancelAll(reason);
      cache.clear();
      cacheBytes = 0;
    },
  };
}

/** Lets so many in at the same time, and the others in the order in which they came. */
function createSlots(count: number): (signal: AbortSignal) => Promise<() => void> {
  const queue: (() => void)[] = [];
  let free = count;
  const release = () => {
    const next = queue.shift();
    if (next) next();
    else free += 1;
  };
  return async (signal) => {
    signal.throwIfAborted();
    if (free > 0) {
      free -= 1;
      return release;
    }
    return new Promise((resolve, reject) => {
      const enter = () => {
        signal.removeEventListener('abort', leave);
        resolve(release);
      };
      const leave = () => {
        queue.splice(queue.indexOf(enter), 1);
        reject(signal.reason);
      };
      queue.push(enter);
      signal.addEventListener('abort', leave, { once: true });
    });
  };
}

function centreFirst(tiles: readonly Tile[]): Tile[] {
  const mean = (axis: 'x' | 'y') => tiles.reduce((sum, tile) => sum + tile[axis], 0) / tiles.length;
  const [x, y] = [mean('x'), mean('y')];
  const distance = (tile: Tile) => Math.hypot(tile.x - x, tile.y - y);
  return [...tiles].sort((a, b) => distance(a) - distance(b));
}

function isTileOf(zoom: number, { z, x, y }: Tile): boolean {
  const isIndex = (value: number) => Number.isInteger(value) && value >= 0 && value < 2 ** zoom;
  return z === zoom && isIndex(x) && isIndex(y);
}

function isGone(error: unknown): boolean {
  const status = (error as { status?: number } | null)?.status;
  return status === 404 || status === 410;
}

function viewTooWide(): Error {
  return Object.assign(new Error('Zoom in for vector tile coverage'), {
    retryable: false,
    code: 'TILE_VIEW_TOO_WIDE',
  });
}

function sourceCleared(): Error {
  return new DOMException('Source cleared', 'AbortError');
}
