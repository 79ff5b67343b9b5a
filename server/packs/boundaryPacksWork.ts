import * as v from 'valibot';
import type { NeighbourhoodPack, PlainRingPack } from '../../contract/boundaryPacks.ts';
import type { LonLat } from '../../contract/geo.ts';
import { ringAreaKm2 } from '../../contract/rings.ts';
import { simplifyLine } from '../../contract/simplifyLine.ts';

/** Natural Earth's GeoJSON as the text of a pack of plain rings. */
export function plainRingPackText(bytes: Uint8Array, url: string): string {
  return packText(plainRingPack(parse(bytes), url));
}

/** San Francisco's "Analysis Neighborhoods" as the text of a neighbourhood pack. */
export function neighbourhoodPackText(bytes: Uint8Array): string {
  const round = (ring: LonLat[]) => ring.map(([lon, lat]): LonLat => [Number(lon.toFixed(6)), Number(lat.toFixed(6))]);
  const features = v.parse(Collection, parse(bytes)).features.flatMap(({ properties, geometry }) => {
    const name = readName(properties.nhood ?? properties.name);
    if (!name || !geometry) return [];
    const parts = geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates;
    const coordinates = parts.map((rings) => rings.map(round));
    return [{ type: 'Feature', properties: { name }, geometry: { type: 'MultiPolygon', coordinates } } as const];
  });
  return packText({
    type: 'FeatureCollection',
    city: 'San Francisco',
    source: 'DataSF Analysis Neighborhoods',
    features,
  });
}

function parse(bytes: Uint8Array): unknown {
  return JSON.parse(new TextDecoder().decode(bytes));
}

function packText(pack: PlainRingPack | NeighbourhoodPack): string {
  if (pack.features.length === 0) throw new Error('The source holds no named outline.');
  return JSON.stringify(pack);
}

const Position = v.pipe(
  v.array(v.number()),
  v.minLength(2),
  v.transform(([lon, lat]): LonLat => [lon!, lat!]),
);
const Polygon = v.array(v.array(Position));
const Collection = v.object({
  features: v.array(
    v.object({
      // Their letter case has changed over the years.
      properties: v.pipe(
        v.record(v.string(), v.unknown()),
        v.transform((tags) =>
          Object.fromEntries(Object.entries(tags).map(([key, value]) => [key.toLowerCase(), value])),
        ),
      ),
      geometry: v.nullable(
        v.variant('type', [
          v.object({ type: v.literal('Polygon'), coordinates: Polygon }),
          v.object({ type: v.literal('MultiPolygon'), coordinates: v.array(Polygon) }),
        ]),
      ),
    }),
  ),
});

const CURATION = { toleranceDeg: 0.01, coordDecimals: 3, minPartKm2: 20, outerRingsOnly: true };

function plainRingPack(collection: unknown, url: string): PlainRingPack {
  const features = v.parse(Collection, collection).features.flatMap(({ properties, geometry }) => {
    const name = readName(properties.name);
    const namealt = readName(properties.namealt);
    const featurecla = String(properties.featurecla ?? '');
    const parts = geometry?.type === 'Polygon' ? [geometry.coordinates] : (geometry?.coordinates ?? []);
    const polygons = parts
      .flatMap(([outline]) => (outline && ringAreaKm2(outline) >= CURATION.minPartKm2 ? [simplified(outline)] : []))
      .filter((ring) => ring.length >= 3);
    return name && polygons.length > 0 ? [{ name, ...(namealt && { namealt }), featurecla, polygons }] : [];
  });
  const meta = {
    source: 'Natural Earth 10m',
    url,
    license: 'public domain',
    fetched: new Date().toISOString(),
    curation: CURATION,
    featureCount: features.length,
  };
  return { meta, features };
}

/** Many names are written in capitals throughout. */
function readName(value: unknown): string {
  const name = typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '';
  if (name !== name.toUpperCase()) return name;
  return name
    .toLowerCase()
    .replace(/(^|[\s\-(/.])(\p{L})/gu, (_, before, letter) => before + letter.toUpperCase())
    .replace(/ (?:Of|The|And|De|Da|Do|Du|Des|Del) /g, (word) => word.toLowerCase());
}

/** For a closed ring; the result doesn't repeat its first corner. */
function simplified(ring: readonly LonLat[]): LonLat[] {
  const scale = 10 ** CURATION.coordDecimals;
  const corners = simplifyLine(ring, CURATION.toleranceDeg).slice(0, -1);
  return corners.map(([lon, lat]) => [Math.round(lon * scale) / scale, Math.round(lat * scale) / scale]);
}
