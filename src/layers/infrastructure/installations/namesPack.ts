import { INFRASTRUCTURE_PACK_URLS, type InstallationNamesPack } from '../../../../contract/infrastructurePacks.ts';
import { type MilitaryArea, type NameRecord, osmElementRef } from '../../../app/vectorTiles/militaryAreas.ts';
import { boundsOf, boundsTouch } from '../../../app/vectorTiles/polygons.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import { singleFlight } from '../../../lib/singleFlight.ts';
import { readPack } from '../readPack.ts';
import type { InstallationRecord } from './installationRecord.ts';

export const NAMED_SITES_CAP = 512;
const NAMES_PACK_TIMEOUT_MS = 10_000;
const GRID_COLUMNS = 32;
const GRID_ROWS = 16;

interface NamedSite extends InstallationRecord {
  readonly areaM2: number;
  readonly box: Bounds;
}

export interface LoadedNames {
  /** The largest first. */
  readonly records: readonly NamedSite[];
  /** By OpenStreetMap key. */
  readonly byId: ReadonlyMap<string, NamedSite>;
  /** Where the names come from, for the user. */
  readonly source: string;
  readonly isSample: boolean;
}

/** All callers share one load, whose result stays. */
export function createNamesPackLoader(fetchImpl?: typeof fetch): () => Promise<LoadedNames> {
  return singleFlight(async () => {
    const request = { label: 'Names', timeoutMs: NAMES_PACK_TIMEOUT_MS, fetchImpl };
    return readNames(JSON.parse(await readPack(INFRASTRUCTURE_PACK_URLS.names, request)));
  });
}

export function readNames({ release, classes, records: rows }: InstallationNamesPack): LoadedNames {
  const sample = /^sample: (.+)/.exec(release)?.[1];
  const source = sample ? `Sample · ${sample}` : 'OpenStreetMap';
  const records = rows
    .map(
      ([key, name, longitude, latitude, west, south, east, north, classIndex, areaM2]): NamedSite => ({
        id: `osm:military:${key}`,
        kind: 'installation',
        class: classes[classIndex] ?? 'military_land',
        name,
        latitude,
        longitude,
        areaM2,
        box: { west, south, east, north },
        osmKey: sample ? undefined : key,
        namedArea: true,
        pointOnly: true,
        validation: 'unreviewed',
        sources: [{ name: source, id: key }],
      }),
    )
    .sort((a, b) => b.areaM2 - a.areaM2 || (a.id < b.id ? -1 : 1));
  const byId = new Map(records.flatMap((record) => (record.osmKey ? [[record.osmKey, record] as const] : [])));
  return { records, byId, source, isSample: sample !== undefined };
}

/** Thinned, it gives the largest site of each cell of a grid over the box; `count` is of all that lie in it. */
export function selectNamedSites({ records: all }: LoadedNames, { south, west, north, east }: Bounds, thin = true) {
  const width = east < west ? 360 + east - west : east - west;
  const cells = new Set<number>();
  const records: NamedSite[] = [];
  let count = 0;
  for (const record of all) {
    const offset = (record.longitude - west + 360) % 360;
    if (offset > width || record.latitude < south || record.latitude > north) continue;
    count += 1;
    const column = Math.min(GRID_COLUMNS - 1, Math.floor((offset / width) * GRID_COLUMNS));
    const row = Math.min(GRID_ROWS - 1, Math.floor(((record.latitude - south) / (north - south)) * GRID_ROWS));
    const cell = row * GRID_COLUMNS + column;
    if (thin && cells.has(cell)) continue;
    cells.add(cell);
    records.push(record);
  }
  return { records, count };
}

/** Map tiles know no names. One from the pack is taken only if it lies where the tile has the area. */
export function attachNameRecord(area: MilitaryArea, names: LoadedNames | null): MilitaryArea {
  const osmKey = osmElementRef(area.featureKey) ?? '';
  const site = names?.byId.get(osmKey);
  if (!site || !area.footprint) return area;
  const margin = 2 * area.tileEpsilon + 0.0001;
  const { south, west, north, east } = site.box;
  const around = { south: south - margin, west: west - margin, north: north + margin, east: east + margin };
  if (!boundsTouch(boundsOf(area.footprint), around)) return area;
  const nameRecord: NameRecord = { ...site, osmKey };
  return { ...area, name: site.name, class: site.class, areaM2: site.areaM2, osmKey, namedArea: true, nameRecord };
}
