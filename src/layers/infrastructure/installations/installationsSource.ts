import * as v from 'valibot';
import { featureQueryError, isFeatureSourceUnavailable } from '../../../app/serverClient/featureOutcome.ts';
import { fetchJson, goodRows } from '../../../app/sources/fetchJson.ts';
import type { MapTileClient } from '../../../app/vectorTiles/mapTileClient.ts';
import { type AreaAliases, anchorAreaInView, mergeMilitaryAreas } from '../../../app/vectorTiles/militaryAreas.ts';
import { type Bounds, tilesForBounds } from '../../../app/vectorTiles/tileMaths.ts';
import { raceWithAbort } from '../../../lib/abort.ts';
import type { InstallationRecord } from './installationRecord.ts';
import { attachNameRecord, createNamesPackLoader, type LoadedNames, selectNamedSites } from './namesPack.ts';
import {
  InstallationsAnswer,
  installationResponseSaturated,
  parseOverpassInstallations,
} from './overpassInstallations.ts';

export const MIN_INSTALLATION_TILE_ZOOM = 9;
const MAX_INSTALLATION_TILES = 16;
const MAX_TILE_FEATURES = 2_048;
const MAX_QUERY_DEG = 10;

export interface MappedSites {
  readonly records: readonly InstallationRecord[];
  readonly status: string;
  /** The list is known to be incomplete. */
  readonly saturated: boolean;
  readonly droppedCount: number;
  readonly source?: string;
  /** From map tiles or the pack of names: asking again for more is of no use. */
  readonly tileSource?: boolean;
  /** An overview from the pack of names. */
  readonly wide?: boolean;
  readonly isSample?: boolean;
  readonly namedInView?: number;
  /** The same answer with names, when they hadn't arrived yet. */
  readonly enrichment?: Promise<MappedSites | null>;
}

export interface MappedSitesOptions {
  exact?: boolean;
  thinned?: boolean;
  signal?: AbortSignal | null;
}

const Place = v.object({
  id: v.pipe(v.string(), v.nonEmpty()),
  name: v.pipe(v.string(), v.trim(), v.nonEmpty()),
  latitude: v.number(),
  longitude: v.number(),
  primaryType: v.nullish(v.string(), null),
  types: v.nullish(v.array(v.string()), []),
});
export type NearbyPlace = v.InferOutput<typeof Place>;

export interface InstallationsSourceOptions {
  mapTiles: Pick<MapTileClient, 'fetchBounds'>;
  fetchImpl?: typeof fetch;
  loadNames?: () => Promise<LoadedNames>;
}

export type InstallationsSource = ReturnType<typeof createInstallationsSource>;

export function isWideBox({ south, west, north, east }: Bounds): boolean {
  return east < west || north - south > MAX_QUERY_DEG || east - west > MAX_QUERY_DEG;
}

export function fitsInTiles(box: Bounds, zoom: number): boolean {
  return tilesForBounds(box, zoom, { maxTiles: MAX_INSTALLATION_TILES + 1 }).length <= MAX_INSTALLATION_TILES;
}

/** Military sites in a box: from Overpass, from map tiles where the server has none, and by name alone in wide views. */
export function createInstallationsSource({
  mapTiles,
  fetchImpl,
  loadNames = createNamesPackLoader(fetchImpl),
}: InstallationsSourceOptions) {
  const aliases: AreaAliases = new Map();
  let isTileMode = false;

  async function getMappedSites(box: Bounds, options: MappedSitesOptions = {}): Promise<MappedSites> {
    const { south, west, north, east } = box;
    if (
      !(
        south >= -90 &&
        north <= 90 &&
        north > south &&
        Math.max(Math.abs(west), Math.abs(east)) <= 180 &&
        east !== west
      )
    ) {
      throw new TypeError('A bounded installation viewport is required');
    }
    options.signal?.throwIfAborted();
    if (isWideBox(box)) return fromPack(box, options);
    if (!isTileMode) {
      try {
        return await fromServer(box, options);
      } catch (error) {
        if (!isFeatureSourceUnavailable(error)) throw error;
        isTileMode = true;
      }
    }
    return fromTiles(box, options);
  }

  async function fromServer(box: Bounds, { exact, signal }: MappedSitesOptions): Promise<MappedSites> {
    const sides = (['south', 'west', 'north', 'east'] as const).map((side) => `${side}=${box[side].toFixed(5)}`);
    const { data } = await fetchJson(`/api/military-installations?${sides.join('&')}${exact ? '&exact=1' : ''}`, {
      label: 'Overpass',
      schema: InstallationsAnswer,
      timeoutMs: 35_000,
      signal,
      fetchImpl,
      async httpError(response) {
        const body = await response.json().catch(() => null);
        const failureReason = ['rate_limited', 'timeout', 'query_failed'].includes(body?.reason)
          ? body.reason
          : 'unavailable';
        return Object.assign(featureQueryError(body, response, 'Installation context unavailable'), { failureReason });
      },
    });
    return { ...parseOverpassInstallations(data), status: data.status, saturated: installationResponseSaturated(data) };
  }

  async function fromTiles(box: Bounds, options: MappedSitesOptions): Promise<MappedSites> {
    const { signal } = options;
    const zoom = installationTileZoom(box);
    if (zoom === null) return fromPack(box, options);
    let names: LoadedNames | null = null;
    const naming = raceWithAbort(loadNames(), signal).then(
      (loaded) => (names = loaded),
      () => null,
    );
    const { tiles, partial } = await mapTiles.fetchBounds(box, { zoom, signal }).catch((error) => {
      signal?.throwIfAborted();
      throw Object.assign(error, { failureReason: 'tiles_unavailable' });
    });

    function answer(): MappedSites {
      const areas = tiles.flatMap(({ military }) => military);
      const named = areas.slice(0, MAX_TILE_FEATURES).map((area) => attachNameRecord(area, names));
      const retrievedAt = new Date().toISOString();
      const records = mergeMilitaryAreas(named, aliases).map((area) => ({
        ...anchorAreaInView(area, box),
        retrievedAt,
        sources: area.sources.map((source) => ({ ...source, retrievedAt })),
      }));
      const saturated = partial || areas.length > MAX_TILE_FEATURES;
      return { records, saturated, status: 'ready', droppedCount: 0, source: 'OpenStreetMap tiles', tileSource: true };
    }
    return names
      ? answer()
      : { ...answer(), enrichment: naming.then((loaded) => (loaded && !signal?.aborted ? answer() : null)) };
  }

  async function fromPack(box: Bounds, { thinned = true, signal }: MappedSitesOptions): Promise<MappedSites> {
    const names = await raceWithAbort(loadNames(), signal).catch((cause) => {
      signal?.throwIfAborted();
      throw Object.assign(new Error('Mapped names temporarily unavailable', { cause }), {
        failureReason: 'names_unavailable',
      });
    });
    const { records, count } = selectNamedSites(names, box, thinned);
    const { source, isSample } = names;
    return {
      records,
      namedInView: count,
      source,
      isSample,
      wide: true,
      status: 'ready',
      tileSource: true,
      saturated: false,
      droppedCount: 0,
    };
  }

  /** What a place search calls a military installation. */
  async function searchNearby(
    { latitude, longitude, radiusM }: { latitude: number; longitude: number; radiusM: number },
    { signal }: { signal?: AbortSignal | null } = {},
  ): Promise<{ places: NearbyPlace[] }> {
    if (!(Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180 && radiusM >= 1_000 && radiusM <= 50_000)) {
      throw new TypeError('Invalid nearby installation search');
    }
    const query = new URLSearchParams({
      q: 'military installation',
      lat: latitude.toFixed(5),
      lon: longitude.toFixed(5),
      radiusM: String(radiusM),
    });
    const schema = v.object({ places: goodRows(Place), configured: v.optional(v.boolean()) });
    const { data } = await fetchJson(`/api/google/text-search?${query}`, {
      label: 'Google Places',
      schema,
      signal,
      fetchImpl,
    });
    if (data.configured === false) throw new Error('Google Places needs a key');
    return data;
  }

  return { getMappedSites, searchNearby };
}

/** Null when the box needs too many tiles even at the coarsest zoom that shows military land. */
function installationTileZoom(box: Bounds): number | null {
  const finest = Math.max(box.north - box.south, box.east - box.west) > 0.2 ? 10 : 12;
  for (let zoom = finest; zoom >= MIN_INSTALLATION_TILE_ZOOM; zoom--) if (fitsInTiles(box, zoom)) return zoom;
  return null;
}
