import { outsideAddress } from '../../../app/clientEnvironment.ts';
import { type Bounds, isValidBounds, tileBounds, tilesForBounds } from '../../../app/vectorTiles/tileMaths.ts';
import { createVectorTileSource, type VectorTileSource } from '../../../app/vectorTiles/vectorTileSource.ts';
import { isAbort } from '../../../lib/abort.ts';
import { RecentMap } from '../../../lib/recentMap.ts';
import { type AlprCamera, type AlprTile, decodeAlprTile, nearestToCentre } from './alprCamera.ts';

export const ALPR_MAX_VIEW_DEG = 3;
export const ALPR_BOX_SNAP_DEG = 0.05;
const ALPR_DETAIL_ZOOMS = [12, 11, 10, 9];
const ALPR_MAX_TILES = 16;
const ALPR_RECORD_CAP = 6000;
const ALPR_POSITION_CACHE_SIZE = 20_000;
/** They are rebuilt each hour. */
const TILE_LIFETIME_MS = 3_600_000;

/** Outside its window a tile set isn't even asked for its bounds. */
const COUNTRIES = [
  { code: 'us', window: { west: -180, south: 17, east: -50, north: 84 } },
  { code: 'ca', window: { west: -142, south: 41, east: -52, north: 84 } },
];

export interface AlprSnapshot {
  readonly records: readonly AlprCamera[];
  readonly stale: boolean;
  /** Some tiles failed, or the list was cut. */
  readonly saturated: boolean;
  /** No tile set covers the box. */
  readonly noCoverage?: boolean;
  /** The box is too large for tiles that name their cameras. */
  readonly zoomIn?: boolean;
  /** The area for which the answer is complete. */
  readonly coverage?: Bounds;
  readonly zoom?: number;
}

export interface AlprSource {
  readonly label: string;
  readonly attribution: {
    readonly name: string;
    readonly description: string;
    readonly text: string;
    readonly href: string;
  };
  fetch(box: Bounds, signal?: AbortSignal | null): Promise<AlprSnapshot>;
  /** The zoom that `fetch` would use. */
  detailZoom(box: Bounds): number | null;
  destroy(): void;
}

const NOTHING: AlprSnapshot = { records: [], stale: false, saturated: false };
const CREDIT = '© OpenStreetMap contributors, ODbL';

/** Answers which mapped plate readers lie in a box, from vector tiles of the United States and Canada. */
export function createAlprSource({
  tileFetchImpl,
  origins = [outsideAddress('alprTiles'), outsideAddress('alprSpareTiles')],
}: {
  tileFetchImpl?: typeof fetch;
  /** Each has the same tiles; a later one is asked when those before it fail. */
  origins?: readonly string[];
} = {}): AlprSource {
  const sets = COUNTRIES.map(({ code, window }) => ({
    window,
    hosts: origins.map((origin) =>
      createVectorTileSource({
        tileJsonUrl: `${origin}/cameras-${code}-hourly.json`,
        decode: decodeAlprTile,
        fetchImpl: tileFetchImpl,
        maxTiles: ALPR_MAX_TILES,
        ttlMs: TILE_LIFETIME_MS,
        missingIsEmpty: true,
      }),
    ),
  }));
  const positions = new RecentMap<string, { zoom: number; latitude: number; longitude: number }>(
    ALPR_POSITION_CACHE_SIZE,
  );

  /** Coarse tiles round positions: a camera keeps the finest position that was read of it. */
  function withBestPosition(record: AlprCamera, zoom: number): AlprCamera {
    const known = positions.peek(record.id);
    if (known && known.zoom > zoom) return { ...record, latitude: known.latitude, longitude: known.longitude };
    positions.set(record.id, { zoom, latitude: record.latitude, longitude: record.longitude });
    return record;
  }

  return {
    label: 'OpenStreetMap · community mapped',
    attribution: {
      name: 'OpenStreetMap',
      description: CREDIT,
      text: CREDIT,
      href: 'https://www.openstreetmap.org/copyright',
    },
    detailZoom: alprDetailZoom,

    async fetch(box, signal) {
      const maxSideDeg = ALPR_MAX_VIEW_DEG + 2 * ALPR_BOX_SNAP_DEG + 1e-9;
      if (!isValidBounds(box) || Math.max(box.north - box.south, box.east - box.west) > maxSideDeg) {
        throw new TypeError('ALPR requires a bounded city viewport');
      }
      signal?.throwIfAborted();
      const nearSets = sets.filter(({ window }) => overlaps(box, window));
      if (nearSets.length === 0) return { ...NOTHING, noCoverage: true };
      const zoom = alprDetailZoom(box);
      if (zoom === null) return { ...NOTHING, zoomIn: true };

      const answers = [];
      for (const { hosts } of nearSets) {
        const answer = await askInTurn(hosts, async (tiles) => {
          const { bounds } = await tiles.getMetadata(signal);
          const [west, south, east, north] = Array.isArray(bounds) ? bounds : [];
          if (![west, south, east, north].every(Number.isFinite)) throw new Error('Camera coverage unavailable');
          return overlaps(box, { west, south, east, north }) && tiles.fetchBounds(box, { zoom, signal });
        });
        if (answer) answers.push(answer);
      }
      signal?.throwIfAborted();
      const decoded = answers.flatMap(({ tiles }) => tiles);
      const byId = new Map(
        decoded.flatMap(({ records }) => records).map((each) => [each.id, withBestPosition(each, zoom)]),
      );
      if (byId.size === 0 && decoded.some(({ isBare }) => isBare)) return { ...NOTHING, zoomIn: true };
      const saturated = answers.some(({ partial }) => partial) || byId.size > ALPR_RECORD_CAP;
      return {
        records: nearestToCentre([...byId.values()], box, ALPR_RECORD_CAP),
        stale: false,
        saturated,
        noCoverage: answers.length === 0,
        coverage: saturated ? { ...box } : boundsOfTiles(box, zoom),
        zoom,
      };
    },

    destroy() {
      for (const tiles of sets.flatMap(({ hosts }) => hosts)) tiles.clear();
      positions.clear();
    },
  };
}

type Host = VectorTileSource<AlprTile>;

/** The first host that answers is the first to be asked from then on: one that is down may take long to fail. */
async function askInTurn<Answer>(hosts: Host[], ask: (host: Host) => Promise<Answer>): Promise<Answer> {
  const failures: unknown[] = [];
  for (const host of [...hosts]) {
    try {
      const answer = await ask(host);
      hosts.sort((a, b) => Number(b === host) - Number(a === host));
      return answer;
    } catch (error) {
      if (isAbort(error)) throw error;
      failures.push(error);
    }
  }
  throw failures[0];
}

/** The finest zoom at which few enough tiles cover the box. */
function alprDetailZoom(box: Bounds): number | null {
  const fits = (zoom: number) => tilesForBounds(box, zoom, { maxTiles: ALPR_MAX_TILES + 1 }).length <= ALPR_MAX_TILES;
  return ALPR_DETAIL_ZOOMS.find(fits) ?? null;
}

function boundsOfTiles(box: Bounds, zoom: number): Bounds {
  const all = tilesForBounds(box, zoom).map(({ z, x, y }) => tileBounds(z, x, y));
  const [{ north, west }, { south, east }] = [all[0]!, all.at(-1)!];
  return { south, west, north, east };
}

const overlaps = (a: Bounds, b: Bounds) =>
  a.east >= b.west && a.west <= b.east && a.north >= b.south && a.south <= b.north;
