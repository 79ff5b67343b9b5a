/** Pack files come from strangers: their sizes are checked before anything is drawn or decoded. */

import { HEIGHT_RANGE_M } from '../document/checks.ts';
import { DATA_PACK_LIMITS, type DataPackFormat } from '../document/sceneProject.ts';
import { GEOJSON_TYPES, MEDIA_TYPES, type SceneAsset } from './assets.ts';

/** Without a height it lies on the ground. */
export type PackPosition = readonly [lon: number, lat: number, height?: number];

export type PackFeature = { id: string } & (
  | { type: 'Point'; coordinates: PackPosition }
  | { type: 'LineString'; coordinates: PackPosition[] }
  | { type: 'Polygon'; coordinates: PackPosition[][] }
);

const MAX_RINGS = 128;
const MAX_ID_LENGTH = 256;
export const MAX_IMAGE_SIDE_PX = 4096;
/** The signature, and the start of the header chunk. */
const PNG_START = [137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82];

/** Throws the reason when a file can't be shown as a pack of this format. */
export function checkPackFile(format: DataPackFormat, { bytes, mimeType }: SceneAsset): void {
  const fail = (expected: string) => {
    throw new Error(`Expected ${expected}, got ${mimeType || 'a file of unknown type'}`);
  };
  if (format === 'media') {
    if (!MEDIA_TYPES.includes(mimeType)) fail('video or audio');
  } else if (format === 'image') {
    if (mimeType !== 'image/png') fail('a PNG image');
    checkPngHeader(bytes);
  } else {
    if (!GEOJSON_TYPES.includes(mimeType)) fail('GeoJSON');
    readPackGeoJson(bytes);
  }
}

export function readPackGeoJson(bytes: Uint8Array): PackFeature[] {
  const { type, features } = Object(JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)));
  if (type !== 'FeatureCollection' || !Array.isArray(features) || features.length > DATA_PACK_LIMITS.features) {
    throw new Error(`Expected a GeoJSON FeatureCollection of at most ${DATA_PACK_LIMITS.features} features`);
  }
  const ids = new Set<string>();
  let positionCount = 0;

  function position(value: unknown): PackPosition {
    const isNumbers = Array.isArray(value) && value.length <= 3 && value.every(Number.isFinite);
    const [lon = Number.NaN, lat = Number.NaN, height = 0] = isNumbers ? (value as number[]) : [];
    const isOnEarth =
      Math.abs(lon) <= 180 && Math.abs(lat) <= 90 && height >= HEIGHT_RANGE_M[0] && height <= HEIGHT_RANGE_M[1];
    if (!isOnEarth) throw new Error(`Invalid geographic position: ${JSON.stringify(value)?.slice(0, 60)}`);
    if (++positionCount > DATA_PACK_LIMITS.positions)
      throw new Error(`More than ${DATA_PACK_LIMITS.positions} positions`);
    return value as PackPosition;
  }

  function line(value: unknown, minLength = 2): PackPosition[] {
    if (!Array.isArray(value) || value.length < minLength) throw new Error('Invalid line');
    return value.map(position);
  }

  function ring(value: unknown): PackPosition[] {
    const positions = line(value, 4);
    const [first, last] = [positions[0]!, positions.at(-1)!];
    if ([0, 1, 2].some((part) => (first[part] ?? 0) !== (last[part] ?? 0))) throw new Error('Unclosed ring');
    return positions;
  }

  return features.map((feature, index): PackFeature => {
    const id: unknown = feature?.id;
    if (
      feature?.type !== 'Feature' ||
      typeof id !== 'string' ||
      !id.trim() ||
      id.length > MAX_ID_LENGTH ||
      ids.has(id)
    ) {
      throw new Error(
        `Features require distinct string IDs: feature ${index + 1} has ${id === undefined ? 'no "id"' : JSON.stringify(id).slice(0, 60)}`,
      );
    }
    ids.add(id);
    const { type, coordinates } = Object(feature.geometry);
    if (type === 'Point') return { id, type, coordinates: position(coordinates) };
    if (type === 'LineString') return { id, type, coordinates: line(coordinates) };
    if (type === 'Polygon' && Array.isArray(coordinates) && coordinates.length > 0 && coordinates.length <= MAX_RINGS) {
      return { id, type, coordinates: coordinates.map(ring) };
    }
    throw new Error(
      `Unsupported geometry: feature ${index + 1} is no Point, LineString or Polygon${type ? ` but a ${String(type).slice(0, 40)}` : ''}`,
    );
  });
}

export function checkPngHeader(bytes: Uint8Array): void {
  if (bytes.length < 24 || PNG_START.some((byte, index) => bytes[index] !== byte))
    throw new Error('Invalid PNG header');
  const header = new DataView(bytes.buffer, bytes.byteOffset);
  const sides = [header.getUint32(16), header.getUint32(20)];
  if (sides.some((side) => side === 0 || side > MAX_IMAGE_SIDE_PX)) throw new Error('Image dimensions exceed limit');
}
