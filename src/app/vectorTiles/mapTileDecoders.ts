import { classifyRings, VectorTile, type VectorTileFeature, type VectorTileLayer } from '@mapbox/vector-tile';
import Pbf from 'pbf';
import type { LonLat } from '../../../contract/geo.ts';
import type { MilitaryArea } from './militaryAreas.ts';
import { ringCentroid } from './polygons.ts';
import { type Bounds, clipPolylineToBounds, clipRingToBounds, type Tile, tileBounds } from './tileMaths.ts';

/** More than any honest tile holds. */
const MAX_FEATURES = 40_000;
const BORDER_DEG = 1e-8;

export type RoadType = 'motorway' | 'trunk' | 'primary' | 'secondary' | 'tertiary' | 'residential';

/** By class of the OpenMapTiles schema. */
const ROAD_TYPES = new Map<unknown, RoadType>([
  ['motorway', 'motorway'],
  ['trunk', 'trunk'],
  ['primary', 'primary'],
  ['secondary', 'secondary'],
  ['tertiary', 'tertiary'],
  ['minor', 'residential'],
]);

const CLOSED_ACCESS = new Set(['no', 'private', 'destination', 'customers', 'delivery', 'agricultural', 'forestry']);

/** Kinds of geometry, as tiles number them. */
const LINE = 2;
const POLYGON = 3;

/** A road that anyone may drive, or the piece of it in one tile. */
interface Road {
  /** In driving order where the road is one-way. */
  readonly coordinates: readonly LonLat[];
  readonly type: RoadType;
  readonly drivable: true;
  readonly roadClass: string;
  readonly roadProperties: Readonly<VectorTileFeature['properties']>;
  readonly oneway: 0 | 1;
  readonly ramp: boolean;
  /** "bridge", "ford" or null. */
  readonly brunnel: string | null;
}

export interface DecodedMapTile {
  readonly roads: Road[];
  readonly military: MilitaryArea[];
}

export function decodeRoadsAndMilitaryAreas(bytes: Uint8Array, z: number, x: number, y: number): DecodedMapTile {
  const { transportation, landuse } = new VectorTile(new Pbf(bytes)).layers;
  const place = { z, x, y, bounds: tileBounds(z, x, y) };
  return { roads: decodeLayer(transportation, place, roadsOf), military: decodeLayer(landuse, place, militaryAreasOf) };
}

export function decodeMilitaryAreas(bytes: Uint8Array, z: number, x: number, y: number): DecodedMapTile {
  const { landuse } = new VectorTile(new Pbf(bytes)).layers;
  return { roads: [], military: decodeLayer(landuse, { z, x, y, bounds: tileBounds(z, x, y) }, militaryAreasOf) };
}

interface TilePlace extends Tile {
  readonly bounds: Bounds;
}

function decodeLayer<Item>(
  layer: VectorTileLayer | undefined,
  place: TilePlace,
  read: (feature: VectorTileFeature, place: TilePlace, index: number) => Item[],
): Item[] {
  if (!layer) return [];
  if (layer.length > MAX_FEATURES) throw new Error('Vector tile feature limit exceeded');
  const items: Item[] = [];
  for (let index = 0; index < layer.length; index++) items.push(...read(layer.feature(index), place, index));
  return items;
}

function roadsOf(feature: VectorTileFeature, place: TilePlace): Road[] {
  const { properties } = feature;
  const type = ROAD_TYPES.get(properties.class);
  if (!type || !isOpenToAll(properties) || feature.type !== LINE) return [];
  const { oneway, ramp, brunnel } = properties;
  return feature
    .loadGeometry()
    .flatMap((line) => clipPolylineToBounds(toDegrees(line, feature.extent, place), place.bounds))
    .map((piece) => ({
      coordinates: oneway === -1 ? piece.reverse() : piece,
      type,
      drivable: true,
      roadClass: String(properties.class),
      roadProperties: { ...properties },
      oneway: oneway === 1 || oneway === -1 ? 1 : 0,
      ramp: ramp === 1,
      brunnel: brunnel === undefined ? null : String(brunnel),
    }));
}

function isOpenToAll({ subclass, service, access, brunnel, indoor }: VectorTileFeature['properties']): boolean {
  return !subclass && !service && !indoor && brunnel !== 'tunnel' && !CLOSED_ACCESS.has(String(access));
}

function militaryAreasOf(feature: VectorTileFeature, place: TilePlace, index: number): MilitaryArea[] {
  if (feature.properties.class !== 'military' || feature.type !== POLYGON) return [];
  const { z, x, y, bounds } = place;
  const tile = `${z}/${x}/${y}`;
  return classifyRings(feature.loadGeometry()).flatMap((polygon, part): MilitaryArea[] => {
    const rings = polygon
      .map((ring) => clipRingToBounds(toDegrees(ring, feature.extent, place), bounds))
      .filter((ring) => ring.length >= 4);
    const [footprint] = rings;
    if (!footprint) return [];
    const [longitude, latitude] = ringCentroid(footprint).place;
    return [
      {
        id: `ofm:${tile}:${feature.id ?? index}:${part}`,
        kind: 'installation',
        class: 'military_land',
        name: 'Military area',
        latitude,
        longitude,
        footprint,
        rings,
        featureKey: feature.id === undefined ? `tile:${tile}:${index}` : String(feature.id),
        tileEpsilon: (bounds.east - bounds.west) / feature.extent,
        tileBounds: bounds,
        tileZoom: z,
        outlineLines: rings.flatMap((ring) => withoutBorder(ring, bounds)),
        validation: 'unreviewed',
        sources: [{ name: 'OpenStreetMap', id: `tile:${tile}` }],
      },
    ];
  });
}

/** From the tile's own grid, which ends at `extent`, to degrees. */
function toDegrees(points: readonly { x: number; y: number }[], extent: number, { z, x, y }: Tile): LonLat[] {
  const count = 2 ** z;
  return points.map((point) => {
    const northing = Math.PI * (1 - (2 * (y + point.y / extent)) / count);
    return [((x + point.x / extent) / count) * 360 - 180, (Math.atan(Math.sinh(northing)) * 180) / Math.PI];
  });
}

/** Cuts a ring where it runs along the tile's border, which isn't the area's own outline. */
function withoutBorder(ring: readonly LonLat[], { south, west, north, east }: Bounds): LonLat[][] {
  const isOn = (axis: 0 | 1, side: number, from: LonLat, to: LonLat) =>
    Math.abs(from[axis] - side) <= BORDER_DEG && Math.abs(to[axis] - side) <= BORDER_DEG;
  const lines: LonLat[][] = [];
  let line: LonLat[] | null = null;
  for (let index = 1; index < ring.length; index++) {
    const [from, to] = [ring[index - 1]!, ring[index]!];
    if (isOn(0, west, from, to) || isOn(0, east, from, to) || isOn(1, south, from, to) || isOn(1, north, from, to)) {
      line = null;
      continue;
    }
    if (!line) {
      line = [from];
      lines.push(line);
    }
    line.push(to);
  }
  return lines;
}
