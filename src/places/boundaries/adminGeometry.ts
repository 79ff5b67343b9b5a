import { type AdminFeature, decodeDeltaRing } from '../../../contract/boundaryPacks.ts';
import { haversineKm, type LatLon } from '../../../contract/geo.ts';
import { type LonLatRing, ringAreaKm2 } from '../../../contract/rings.ts';
import { ringCentroid } from '../../app/vectorTiles/polygons.ts';
import { clamp } from '../../lib/clamp.ts';

/** Across the antimeridian it reaches beyond ±180. */
export type Bbox = readonly [west: number, south: number, east: number, north: number];

export interface AdminGeometry {
  /** Each an outline and its holes. */
  readonly polygons: readonly (readonly LonLatRing[])[];
  readonly bbox: Bbox;
  readonly areaKm2: number;
  readonly label: LatLon;
}

export interface PackedFeature {
  readonly feature: AdminFeature;
  /** The pack's precision. */
  readonly decimals: number;
  geometry?: AdminGeometry;
}

/** Decodes a feature once, when it first becomes a candidate. */
export function decodeAdminGeometry(entry: PackedFeature): AdminGeometry {
  if (entry.geometry) return entry.geometry;
  const { feature } = entry;
  const polygons = feature.polygons.map((rings) =>
    rings.map((ring) => decodeDeltaRing(ring, feature.d ?? entry.decimals)),
  );
  const outlines = polygons.map(([outline = []]) => outline);
  const areas = polygons.flatMap((rings) => rings.map((ring, index) => (index === 0 ? 1 : -1) * ringAreaKm2(ring)));
  entry.geometry = {
    polygons,
    bbox: boxOfRings(outlines, outlines[0]?.[0]?.[0] ?? 0),
    areaKm2: Math.max(
      0,
      areas.reduce((sum, area) => sum + area, 0),
    ),
    label: feature.label ? { lon: feature.label[0], lat: feature.label[1] } : areaCentroid(outlines[0] ?? []),
  };
  return entry.geometry;
}

/** With a reference, every longitude is first moved by whole turns to lie nearest to it. */
export function boxOfRings(rings: readonly LonLatRing[], referenceLon?: number): Bbox {
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const ring of rings) {
    for (const [given, lat] of ring) {
      const lon = referenceLon === undefined ? given : nearestTurn(given, referenceLon);
      west = Math.min(west, lon);
      east = Math.max(east, lon);
      south = Math.min(south, lat);
      north = Math.max(north, lat);
    }
  }
  return [west, south, east, north];
}

export function distanceToBoxKm([west, south, east, north]: Bbox, { lat, lon }: LatLon): number {
  const near = nearestTurn(lon, (west + east) / 2);
  return haversineKm(lat, near, clamp(lat, south, north), clamp(near, west, east));
}

const MAINLAND_GAP_DEG = 3;
/** Both halves of Malaysia reach it; Alaska and French Guiana don't. */
const MAIN_PART_SHARE = 0.5;
/** Kiribati and Micronesia have no larger island: all of them are the country. */
const MIN_MAINLAND_KM2 = 1_500;

/** The box of the largest parts and of the parts near them, without far islands and overseas lands. */
export function mainlandBox(polygons: AdminGeometry['polygons']): Bbox {
  const parts = polygons
    .map(([ring = []]) => ({ ring, areaKm2: ringAreaKm2(ring) }))
    .sort((a, b) => b.areaKm2 - a.areaKm2);
  const [largest = { ring: [], areaKm2: 0 }] = parts;
  let [west, south, east, north] = boxOfRings([largest.ring]);
  const middle = (west + east) / 2;
  const mainPartKm2 = largest.areaKm2 < MIN_MAINLAND_KM2 ? 0 : MAIN_PART_SHARE * largest.areaKm2;
  const others = new Set(parts.slice(1));
  let count: number;
  // A part that joins may bring a larger one near, as the Moluccas do with Papua.
  do {
    count = others.size;
    for (const part of others) {
      const [w, s, e, n] = boxOfRings([part.ring], middle);
      const isNear = Math.max(w - east, west - e, s - north, south - n) <= MAINLAND_GAP_DEG;
      if (!isNear && part.areaKm2 < mainPartKm2) continue;
      [west, south, east, north] = [Math.min(west, w), Math.min(south, s), Math.max(east, e), Math.max(north, n)];
      others.delete(part);
    }
  } while (others.size < count);
  return [west, south, east, north];
}

function nearestTurn(lon: number, reference: number): number {
  return lon - 360 * Math.round((lon - reference) / 360);
}

function areaCentroid(ring: LonLatRing): LatLon {
  const [lon, lat] = ring.length > 0 ? ringCentroid(ring).place : [0, 0];
  return { lon, lat };
}
