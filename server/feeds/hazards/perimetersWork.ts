import type { PerimeterRecord } from '../../../contract/fires.ts';
import { type PackedJson, packJson } from '../../http/packedJson.ts';
import { type Feature, readFeatures } from './arcGis.ts';
import { toPolygons } from './perimeterRings.ts';

/** Our fields, each with theirs; the first that holds a value counts. */
const TEXTS = {
  stableId: ['attr_UniqueFireIdentifier', 'poly_IRWINID'],
  name: ['poly_IncidentName', 'attr_IncidentName'],
  state: ['attr_POOState'],
  county: ['attr_POOCounty'],
  category: ['attr_IncidentTypeCategory'],
  cause: ['attr_FireCause'],
  behavior: ['attr_FireBehaviorGeneral'],
  complexity: ['attr_IncidentComplexityLevel', 'attr_FireMgmtComplexity'],
  complexName: ['attr_CpxName'],
};
const NUMBERS = {
  acres: ['poly_GISAcres', 'attr_IncidentSize'],
  containedPct: ['attr_PercentContained'],
  personnel: ['attr_TotalIncidentPersonnel'],
  costToDate: ['attr_EstimatedCostToDate'],
  discoveredTime: ['attr_FireDiscoveryDateTime'],
  updatedTime: ['poly_DateCurrent'],
};

/** The service has 120 fields; these are the ones to ask for. */
export const PERIMETER_FIELDS = Object.values({ ...TEXTS, ...NUMBERS }).flat();

/** Like `packPerimeters`, this runs in a worker thread. */
export function countFeatures(page: Uint8Array): number {
  return parse(page).features.length;
}

export function packPerimeters(pages: readonly Uint8Array[]): PackedJson {
  return packJson({ rows: readPerimeters(pages.flatMap((page) => readFeatures(parse(page)))) });
}

/** Incidents without a usable ring are left out. */
export function readPerimeters(features: readonly Feature[]): PerimeterRecord[] {
  const uses = new Map<string, number>();
  return features.flatMap(({ geometry, properties }) => {
    const polygons = toPolygons(geometry.coordinates);
    if (polygons.length === 0) return [];
    const texts = pick(TEXTS, properties, (value) => (typeof value === 'string' && value.trim()) || undefined);
    const numbers = pick(NUMBERS, properties, (value) => (typeof value === 'number' ? value : undefined));
    const id = (texts.stableId ?? texts.name ?? 'fire').replace(/[:~]/g, '-');
    const use = (uses.get(id) ?? 0) + 1;
    uses.set(id, use);
    return [{ ...texts, ...numbers, stableId: use > 1 ? `${id}~${use}` : id, polygons }];
  });
}

function pick<Name extends string, Value>(
  names: Record<Name, string[]>,
  properties: Feature['properties'],
  read: (value: unknown) => Value | undefined,
) {
  const fields = Object.entries<string[]>(names).map(([ours, theirs]) => [
    ours,
    theirs.map((name) => read(properties[name])).find((value) => value !== undefined),
  ]);
  return Object.fromEntries(fields) as Partial<Record<Name, Value>>;
}

const parse = (page: Uint8Array) => JSON.parse(new TextDecoder().decode(page));
