import type { LonLat } from '../../../../contract/geo.ts';
import { type NameRecord, osmElementRef } from '../../../app/vectorTiles/militaryAreas.ts';
import { boundsOf, boundsTouch, type Polygon } from '../../../app/vectorTiles/polygons.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import { isWithin } from '../../../data/loadedArea.ts';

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
  /** Its name is the map's, and not just the word for its class. */
  readonly hasOwnName?: boolean;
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

export function isInBox({ latitude: lat, longitude: lon }: InstallationRecord, box: Bounds): boolean {
  return isWithin(box, { lat, lon });
}

export function installationWithinViewport(record: InstallationRecord, box: Bounds): boolean {
  if (isInBox(record, box)) return true;
  const polygons = polygonsOf(record);
  if (polygons.length === 0) return record.osmType !== 'node';
  return polygons.some(([outer]) => outer && boundsTouch(boundsOf(outer), box));
}

/**
 * Keeps the names of a wide view when a closer one comes from a provider that lacks them. An area that takes the place
 * of a named point takes over its card, and answers to its id, so that a selection lasts.
 */
export function mergeNamedPoints(
  previous: readonly InstallationRecord[],
  next: readonly InstallationRecord[],
  box: Bounds,
): InstallationRecord[] {
  const named = previous.filter(({ namedArea }) => namedArea).sort((a, b) => (b.areaM2 ?? 0) - (a.areaM2 ?? 0));
  const byId = new Map(next.flatMap((record) => idsOf(record).map((id) => [id, record] as const)));
  const heirs = new Map<InstallationRecord, InstallationRecord>();
  const unmapped: InstallationRecord[] = [];
  for (const site of named) {
    const isPointInView = site.pointOnly && isInBox(site, box);
    // A sample's sites have no key in common with the map's; they are known by lying inside a mapped one.
    const area = byId.get(site.id) ?? (isPointInView && !site.osmKey ? areaAround(site, next) : undefined);
    if (area) heirs.set(area, inherit(heirs.get(area) ?? area, site));
    else if (isPointInView) unmapped.push(site);
  }
  return [...next.map((record) => heirs.get(record) ?? record), ...unmapped];
}

function areaAround(point: InstallationRecord, records: readonly InstallationRecord[]): InstallationRecord | undefined {
  const around = records.filter((area) => polygonsOf(area).some(([outer]) => outer && isInBox(point, boundsOf(outer))));
  return around.find((area) => area.class === point.class) ?? around[0];
}

function inherit(area: InstallationRecord, site: InstallationRecord): InstallationRecord {
  const aliasIds = site.id === area.id ? area.aliasIds : [...(area.aliasIds ?? []), site.id];
  if (area.namedArea) return { ...area, aliasIds };
  const { name, class: klass } = area.hasOwnName ? area : site;
  return { ...area, aliasIds, name, class: klass, areaM2: site.areaM2, namedArea: true };
}

function idsOf({ id, aliasIds = [], namedMembers = [], sources, osmKey }: InstallationRecord): string[] {
  const keys = [osmKey, ...sources.map((source) => osmElementRef(source.id))].filter(Boolean);
  return [id, ...aliasIds, ...namedMembers.map((member) => member.id), ...keys.map((key) => `osm:military:${key}`)];
}
