import type { LatLon, LonLat } from '../../../../contract/geo.ts';
import { cutText } from '../siteCard.ts';

export type SiteLayerId = 'local-datacenters' | 'local-dams';

type Values = Readonly<Record<string, unknown>>;
export type SiteProperties = Values & { readonly tags?: Values };

export type SiteGeometry =
  | { readonly type: 'Point'; readonly coordinates: LonLat }
  | { readonly type: 'LineString'; readonly coordinates: readonly LonLat[] }
  | { readonly type: 'Polygon'; readonly coordinates: readonly (readonly LonLat[])[] }
  | { readonly type: 'MultiPolygon'; readonly coordinates: readonly (readonly (readonly LonLat[])[])[] };

export interface SiteFeature {
  readonly id?: string | number;
  readonly geometry?: SiteGeometry | null;
  readonly properties?: SiteProperties | null;
}

export interface InfrastructureRecord extends LatLon {
  readonly id: string;
  readonly name: string | null;
  readonly operator: string | null;
  readonly capacity: string | null;
  readonly river: string | null;
  readonly output: string | null;
}

const localInfraKindNoun = (layerId: SiteLayerId) => (layerId === 'local-dams' ? 'Dam' : 'Datacenter');

/** Throws a `SyntaxError` at the first line that is no JSON. */
export function parseGeoJsonLines(text: string): SiteFeature[] {
  return text.split('\n').flatMap((line) => (line.trim() ? [JSON.parse(line) ?? {}] : []));
}

/** The mean of the first outline's corners. */
export function featureCentroid({ geometry }: SiteFeature): LatLon | null {
  const corners = firstOutline(geometry).filter((corner) => Number.isFinite(corner?.[0]) && Number.isFinite(corner[1]));
  if (corners.length === 0) return null;
  const mean = (axis: 0 | 1) => corners.reduce((sum, corner) => sum + corner[axis], 0) / corners.length;
  return { lat: mean(1), lon: mean(0) };
}

function firstOutline(geometry: SiteFeature['geometry']): readonly LonLat[] {
  if (!Array.isArray(geometry?.coordinates)) return [];
  if (geometry.type === 'Point') return [geometry.coordinates];
  if (geometry.type === 'LineString') return geometry.coordinates;
  const ring = geometry.type === 'Polygon' ? geometry.coordinates[0] : geometry.coordinates[0]?.[0];
  return Array.isArray(ring) ? ring : [];
}

export function normalizeInfrastructureRecord(
  layerId: SiteLayerId,
  featureId: unknown,
  { lat, lon }: LatLon,
  properties: SiteProperties,
): InfrastructureRecord {
  const tags = properties.tags ?? {};
  const isDam = layerId === 'local-dams';
  const name = firstText(properties.name, tags.name, tags['name:en'], tags.official_name);
  return {
    id: name ?? firstText(featureId) ?? localInfraKindNoun(layerId),
    name,
    lat,
    lon,
    operator: firstText(tags.operator, properties.operator, tags['operator:short']),
    capacity: isDam ? null : firstText(tags['capacity:it_load'], tags.it_load, tags.capacity, properties.capacity),
    river: isDam
      ? firstText(tags.associated_river, properties.associated_river, tags.river, properties.river, tags['river:name'])
      : null,
    output: isDam ? firstText(properties.output, tags['plant:output:electricity']) : null,
  };
}

/** What is better described gets a card sooner. */
export function infrastructureLabelPriority(layerId: SiteLayerId, properties: SiteProperties): number {
  const tags = properties.tags ?? {};
  return (
    (firstText(properties.name, tags.name) ? 1_000 : 0) +
    (firstText(tags['name:en']) ? 700 : 0) +
    (firstText(tags.operator, properties.operator) ? 180 : 0) +
    (properties.output || tags['plant:output:electricity'] ? 120 : 0) +
    (layerId === 'local-dams' ? 80 : 60)
  );
}

export function infrastructureCardText(layerId: SiteLayerId, record: InfrastructureRecord, properties: SiteProperties) {
  const tags = properties.tags ?? {};
  const title =
    record.name ??
    firstText(tags.operator, tags['operator:short'], properties.operator) ??
    `${localInfraKindNoun(layerId)} ${firstText(properties.output, properties.osm_id) ?? ''}`.trim();
  const facts = new Set(layerId === 'local-dams' ? [record.river] : [record.operator, record.capacity]);
  const detail = [...facts].filter((fact) => fact && fact.toLowerCase() !== title.toLowerCase()).join(' · ');
  return { title: cutText(title, 34), details: detail ? [cutText(detail, 48)] : [] };
}

function firstText(...values: unknown[]): string | null {
  return values.map((value) => String(value).trim()).find((text) => !['', 'undefined', 'null'].includes(text)) ?? null;
}
