import { VectorTile } from '@mapbox/vector-tile';
import Pbf from 'pbf';
import { radians } from '../../../../contract/geo.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';

const MAX_FEATURES_PER_TILE = 40_000;

/** A licence plate reader as volunteers have mapped it in OpenStreetMap. */
export interface AlprCamera {
  /** "alpr:" and the node's id. */
  readonly id: string;
  readonly osmId: number;
  readonly latitude: number;
  readonly longitude: number;
  readonly operator: string | null;
  readonly manufacturer: string | null;
  readonly cameraType: string | null;
  readonly zone: string | null;
  /** From 0 up to 360. */
  readonly directionDeg: number | null;
  readonly ref: string | null;
  readonly lastVerified: string | null;
  readonly source: string | null;
  readonly osmTimestamp: string | null;
}

export interface AlprTile {
  readonly records: readonly AlprCamera[];
  /** It has points, but none with properties: the service strips them at low zooms. */
  readonly isBare: boolean;
}

export function decodeAlprTile(bytes: Uint8Array, z: number, x: number, y: number): AlprTile {
  const layer = new VectorTile(new Pbf(bytes)).layers.cameras;
  const count = layer?.length ?? 0;
  if (count > MAX_FEATURES_PER_TILE) throw new Error('Camera tile feature limit exceeded');
  const features = Array.from({ length: count }, (_, index) => layer!.feature(index));
  const records = features.flatMap((feature) => {
    const { geometry } = feature.toGeoJSON(x, y, z);
    return (geometry.type === 'Point' && alprRecordFromFeature(feature.properties, geometry.coordinates)) || [];
  });
  return { records, isBare: count > 0 && features.every(({ properties }) => properties.osmId === undefined) };
}

function alprRecordFromFeature(tags: Readonly<Record<string, unknown>>, [lon, lat]: number[]): AlprCamera | null {
  const osmId = Number(tags.osmId);
  if (tags.osmType !== 'node' || !Number.isSafeInteger(osmId) || osmId <= 0 || !(Math.abs(lon!) <= 180)) return null;
  return {
    id: `alpr:${osmId}`,
    osmId,
    latitude: lat!,
    longitude: lon!,
    operator: text(tags.operator),
    manufacturer: text(tags.brand),
    cameraType: text(tags.cameraType),
    zone: text(tags.surveillanceZone),
    directionDeg: parseAlprDirection(tags.direction),
    ref: text(tags.ref),
    lastVerified: text(tags.check_date),
    source: null,
    osmTimestamp: text(tags.osmTimestamp),
  };
}

/** Compass letters and lists of directions count as unknown. */
function parseAlprDirection(value: unknown): number | null {
  const direction = Number(text(value) ?? Number.NaN);
  return direction >= 0 && direction <= 360 ? direction % 360 : null;
}

const text = (value: unknown) => String(value ?? '').trim() || null;

/** All of them, or as many as the limit allows from the middle of the box outwards. */
export function nearestToCentre(records: readonly AlprCamera[], box: Bounds, limit: number): readonly AlprCamera[] {
  if (records.length <= limit) return records;
  const [lat, lon] = [(box.south + box.north) / 2, (box.west + box.east) / 2];
  const shrink = Math.cos(radians(lat));
  const distance = ({ latitude, longitude }: AlprCamera) => (latitude - lat) ** 2 + ((longitude - lon) * shrink) ** 2;
  return records.toSorted((a, b) => distance(a) - distance(b)).slice(0, limit);
}

export function alprCameraTitle({ osmId }: AlprCamera): string {
  return `ALPR-${String(osmId).padStart(4, '0').slice(-4)}`;
}

export function alprCameraDetails({ directionDeg, manufacturer, operator, cameraType }: AlprCamera, origin: string) {
  const isOsm = origin === 'OpenStreetMap';
  const facts = new Set([manufacturer, operator, cameraType].flatMap((fact) => fact?.toUpperCase() ?? []));
  return [
    isOsm ? 'OSM MAPPED' : `Source: ${origin}`,
    directionDeg === null ? '' : `DIRECTION ${Math.round(directionDeg)}°`,
    [...facts].join(' · '),
    isOsm ? 'PUBLIC MAP DATA' : '',
  ].filter(Boolean);
}
