import * as v from 'valibot';
import type { LonLat } from '../../../../contract/geo.ts';
import { numberBetween } from '../../../../contract/schemas.ts';
import type { InstallationRecord } from './installationRecord.ts';

const MAX_FOOTPRINT_POINTS = 400;

const MILITARY_TAG_CLASSES: Readonly<Record<string, string>> = {
  airfield: 'airfield',
  naval_base: 'naval_base',
  range: 'range',
  barracks: 'military_land',
  base: 'military_land',
};

const INSTALLATION_CLASS_NAMES: Readonly<Record<string, string>> = {
  airfield: 'Military airfield',
  naval_base: 'Naval base',
  range: 'Firing range',
  military_land: 'Military land',
};

const Point = v.object({ lat: numberBetween(-90, 90), lon: numberBetween(-180, 180) });
const Box = v.object({
  minlat: numberBetween(-90, 90),
  minlon: numberBetween(-180, 180),
  maxlat: numberBetween(-90, 90),
  maxlon: numberBetween(-180, 180),
});
const Outline = v.pipe(v.array(Point), v.minLength(3), v.maxLength(MAX_FOOTPRINT_POINTS));
const Rings = v.pipe(v.array(Outline), v.minLength(1));
const Element = v.looseObject({
  type: v.picklist(['node', 'way', 'relation']),
  id: v.pipe(v.number(), v.safeInteger()),
  tags: v.record(v.string(), v.string()),
});

export const InstallationsAnswer = v.object({
  elements: v.array(v.unknown()),
  status: v.optional(v.string(), 'ready'),
  retrievedAt: v.optional(v.string(), () => new Date().toISOString()),
  saturated: v.optional(v.boolean()),
  elementCap: v.optional(v.number()),
});
type Answer = v.InferOutput<typeof InstallationsAnswer>;

export function installationResponseSaturated({ saturated, elementCap = 0, elements }: Answer): boolean {
  return saturated ?? (elementCap > 0 && elements.length >= elementCap);
}

export function parseOverpassInstallations({ elements, retrievedAt }: Answer) {
  const records = new Map<string, InstallationRecord>();
  for (const element of elements) {
    if (!v.is(Element, element)) continue;
    const { type, tags, geometry, rings } = element;
    const id = `osm:${type}:${element.id}`;
    const tagged = tags.military?.toLowerCase() ?? '';
    const landuse = tags.landuse === 'military' ? 'military_land' : null;
    const klass = Object.hasOwn(MILITARY_TAG_CLASSES, tagged) ? MILITARY_TAG_CLASSES[tagged]! : landuse;
    const place = overpassElementPosition(element);
    if (!klass || !place || records.has(id)) continue;
    const ownName = (tags.name || tags['name:en'])?.trim();
    records.set(id, {
      id,
      kind: 'installation',
      osmType: type,
      osmKey: `${type[0]}${element.id}`,
      class: klass,
      name: ownName || INSTALLATION_CLASS_NAMES[klass]!,
      hasOwnName: Boolean(ownName),
      latitude: place.lat,
      longitude: place.lon,
      footprint: v.is(Outline, geometry) ? geometry.map(toLonLat) : null,
      footprints: v.is(Rings, rings) ? rings.map((ring) => [ring.map(toLonLat)]) : undefined,
      sources: [{ name: 'OpenStreetMap', id: `${type}/${element.id}`, retrievedAt }],
      validation: 'unreviewed',
      retrievedAt,
    });
  }
  return { records: [...records.values()], droppedCount: elements.length - records.size };
}

const toLonLat = ({ lon, lat }: v.InferOutput<typeof Point>): LonLat => [lon, lat];

function overpassElementPosition(element: Record<string, unknown>): v.InferOutput<typeof Point> | null {
  const { center, bounds } = element;
  if (v.is(Point, element)) return element;
  if (v.is(Point, center)) return center;
  if (!v.is(Box, bounds)) return null;
  const { minlat, minlon, maxlat, maxlon } = bounds;
  const isSound = [maxlat - minlat, maxlon - minlon].every((span) => span >= 0 && span <= 10);
  return isSound ? { lat: (minlat + maxlat) / 2, lon: (minlon + maxlon) / 2 } : null;
}
