import type { LonLat } from '../../../../contract/geo.ts';
import { type NameRecord, osmElementRef } from '../../../app/vectorTiles/militaryAreas.ts';
import { boundsOf, boundsTouch, type Polygon } from '../../../app/vectorTiles/polygons.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';

export const INSTALLATIONS_LAYER_ID = 'military-installations';

/** One mapped military site, whoever told of it. */
export interface InstallationRecord {
  readonly id: string;
  /** A candidate is what a place search found, and nobody mapped as military. */
  readonly kind: 'installation' | 'place_candidate';
  readonly class: string;
  readonly name: string;
  readonly latitude: number;
  readonly longitude: number;
  readonly sources: readonly { readonly name: string; readonly id: string; readonly retrievedAt?: string }[];
  readonly validation: 'unreviewed';
  readonly retrievedAt?: string;
  readonly osmType?: string;
  readonly osmKey?: string;
  readonly footprint?: readonly LonLat[] | null;
  readonly footprints?: readonly Polygon[];
  readonly outlineLines?: readonly (readonly LonLat[])[];
  /** Other ids that a merged area answers to. */
  readonly aliasIds?: readonly string[];
  /** Its name comes from the pack of names. */
  readonly namedArea?: boolean;
  readonly pointOnly?: boolean;
  readonly areaM2?: number;
  readonly namedMembers?: readonly NameRecord[];
  readonly memberNames?: readonly string[];
  readonly primaryType?: string | null;
  readonly placeTypes?: readonly string[];
}

const INSTALLATION_CLASS_COLORS: Readonly<Record<string, string>> = {
  airfield: '#5aa9ff',
  naval_base: '#48c7d5',
  range: '#d9a85d',
  places_candidate: '#c58cff',
};

export function colorFor(record: InstallationRecord): string {
  return INSTALLATION_CLASS_COLORS[record.class] ?? '#9ca6b0';
}

export function detailsOf(record: InstallationRecord): string[] {
  return [record.class.replaceAll('_', ' ').toUpperCase() || 'INSTALLATION', ...(record.memberNames ?? []).slice(0, 3)];
}

export function polygonsOf({ footprints, footprint }: InstallationRecord): readonly Polygon[] {
  return footprints ?? (footprint ? [[footprint]] : []);
}

export function installationSourceLabel({ sources }: InstallationRecord): string {
  return [...new Set(sources.map(({ name }) => name.trim()))].filter(Boolean).join(' + ') || 'Unknown mapped source';
}

function isInBox({ latitude, longitude }: InstallationRecord, { south, west, north, east }: Bounds): boolean {
  return latitude >= south && latitude <= north && longitude >= west && longitude <= east;
}

export function installationWithinViewport(record: InstallationRecord, box: Bounds): boolean {
  if (isInBox(record, box)) return true;
  const polygons = polygonsOf(record);
  if (polygons.length === 0) return record.osmType !== 'node';
  return polygons.some(([outer]) => outer && boundsTouch(boundsOf(outer), box));
}

/** Keeps the names of a wide view when a closer one comes from a provider that lacks them. */
export function mergeNamedPoints(
  previous: readonly InstallationRecord[],
  next: readonly InstallationRecord[],
  box: Bounds,
): InstallationRecord[] {
  const named = previous.filter(({ namedArea }) => namedArea).sort((a, b) => (b.areaM2 ?? 0) - (a.areaM2 ?? 0));
  const covered = new Set(next.flatMap(idsOf));
  const renamed = next.map((record) => {
    if (record.name) return record;
    const known = named.find(({ id }) => id === record.id) ?? named.find(({ id }) => record.aliasIds?.includes(id));
    return known ? { ...record, name: known.name, class: known.class, areaM2: known.areaM2, namedArea: true } : record;
  });
  // A sample's sites have no key in common with the map's; they are known by lying inside a mapped one.
  const isMapped = (point: InstallationRecord) =>
    covered.has(point.id) ||
    (!point.osmKey &&
      next.some((record) => polygonsOf(record).some(([outer]) => outer && isInBox(point, boundsOf(outer)))));
  return [...renamed, ...named.filter((record) => record.pointOnly && isInBox(record, box) && !isMapped(record))];
}

function idsOf({ id, aliasIds = [], namedMembers = [], sources, osmKey }: InstallationRecord): string[] {
  const keys = [osmKey, ...sources.map((source) => osmElementRef(source.id))].filter(Boolean);
  return [id, ...aliasIds, ...namedMembers.map((member) => member.id), ...keys.map((key) => `osm:military:${key}`)];
}
