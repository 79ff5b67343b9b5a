import * as v from 'valibot';
import { haversineKm } from '../../contract/geo.ts';
import {
  INSTALLATION_CLASSES,
  type InstallationNamesPack,
  type NamesPackRow,
} from '../../contract/infrastructurePacks.ts';

/** The tags that the page shows or the agent tells. */
const SITE_TAGS =
  /^(name(:en)?|official_name|operator(:short)?|capacity(:it_load)?|it_load|(associated_)?river|river:name|plant:output:electricity)$/;

const Element = v.object({
  type: v.string(),
  id: v.number(),
  tags: v.record(v.string(), v.string()),
  lat: v.optional(v.number()),
  lon: v.optional(v.number()),
  bounds: v.optional(v.object({ minlat: v.number(), minlon: v.number(), maxlat: v.number(), maxlon: v.number() })),
});
const Answer = v.object({ elements: v.array(v.unknown()), remark: v.optional(v.string(), '') });

/** An Overpass answer as GeoJSON lines: a point for each element. */
export function siteLines(bytes: Uint8Array): string {
  const lines = readElements(bytes).map(({ type, id, tags, lon, lat }) => {
    const kept = Object.fromEntries(Object.entries(tags).filter(([key]) => SITE_TAGS.test(key)));
    const geometry = { type: 'Point', coordinates: [lon, lat] };
    return JSON.stringify({ type: 'Feature', id: `${type}/${id}`, properties: { osm_id: id, tags: kept }, geometry });
  });
  return lines.join('\n');
}

export function namesPackText(bytes: Uint8Array): string {
  const records = readElements(bytes).map(({ type, id, tags, lon, lat, box }): NamesPackRow => {
    const [west, south, east, north] = box;
    const classIndex = Math.max(0, (INSTALLATION_CLASSES as readonly string[]).indexOf(tags.military ?? ''));
    // Only the box is known; it serves to tell the large from the small.
    const areaM2 = Math.round(haversineKm(lat, west, lat, east) * haversineKm(south, lon, north, lon) * 1e6);
    return [`${type[0]}${id}`, tags.name ?? '', lon, lat, west, south, east, north, classIndex, areaM2];
  });
  const snapshots = [new Date().toISOString().slice(0, 10)];
  return JSON.stringify({
    release: 'OpenStreetMap',
    snapshots,
    classes: INSTALLATION_CLASSES,
    records,
  } satisfies InstallationNamesPack);
}

function readElements(bytes: Uint8Array) {
  const { elements, remark } = v.parse(Answer, JSON.parse(new TextDecoder().decode(bytes)));
  if (/runtime error/i.test(remark)) throw new Error('Overpass gave up on this query.');
  const round = (degrees: number) => Number(degrees.toFixed(5));
  const placed = elements.flatMap((element) => {
    if (!v.is(Element, element)) return [];
    const { lat = Number.NaN, lon = Number.NaN, bounds } = element;
    const { minlon = lon, minlat = lat, maxlon = lon, maxlat = lat } = bounds ?? {};
    // What lies across the antimeridian has a box round the whole Earth.
    if (!(maxlon - minlon < 180)) return [];
    const box = [round(minlon), round(minlat), round(maxlon), round(maxlat)] as const;
    return [{ ...element, box, lon: round((minlon + maxlon) / 2), lat: round((minlat + maxlat) / 2) }];
  });
  if (placed.length === 0) throw new Error('Overpass found nothing.');
  return placed;
}
