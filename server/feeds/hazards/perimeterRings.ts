import type { LonLat } from '../../../contract/geo.ts';
import { type LonLatRing, pointInLonLatRing, signedRingAreaKm2 } from '../../../contract/rings.ts';
import { simplifyLine } from '../../../contract/simplifyLine.ts';

/** About 100 m. */
const TOLERANCE_DEG = 0.001;

/**
 * Sorts the rings of one fire into simplified polygons. The service sends a fire of several parts as one polygon whose
 * first ring may be a speck; only the direction tells outlines from holes, and the largest ring is an outline.
 */
export function toPolygons(coordinates: unknown): LonLatRing[][] {
  const rings = findRings(coordinates)
    .map((ring) => ({ ring, area: signedRingAreaKm2(ring) }))
    .filter(({ area }) => Math.abs(area) > 1e-6)
    .sort((a, b) => Math.abs(b.area) - Math.abs(a.area));
  const polygons: LonLatRing[][] = [];
  for (const { ring, area } of rings) {
    const isHole = area * rings[0]!.area < 0;
    // The last is the smallest: an island in a hole may have holes of its own.
    const around = isHole ? polygons.findLast(([outline]) => liesWithin(ring, outline!)) : undefined;
    if (around) around.push(ring);
    else polygons.push([ring]);
  }
  return polygons
    .map((polygon) => polygon.map(simplify))
    .filter(([outline]) => outline!.length >= 4)
    .map((polygon) => polygon.filter((ring) => ring.length >= 4));
}

/** The closed rings of a Polygon or MultiPolygon. */
function findRings(coordinates: unknown): LonLatRing[] {
  if (!Array.isArray(coordinates) || !Array.isArray(coordinates[0])) return [];
  if (Array.isArray(coordinates[0][0])) return coordinates.flatMap(findRings);
  if (!coordinates.every(isPlace)) return [];
  return [String(coordinates[0]) === String(coordinates.at(-1)) ? coordinates : [...coordinates, coordinates[0]!]];
}

function isPlace(point: unknown): point is LonLat {
  if (!Array.isArray(point) || typeof point[0] !== 'number' || typeof point[1] !== 'number') return false;
  return Math.abs(point[0]) <= 180 && Math.abs(point[1]) <= 90;
}

/** A hole may touch its outline, so more than one of its points is tried. */
function liesWithin(ring: LonLatRing, outline: LonLatRing): boolean {
  return [ring[0]!, ring[ring.length >> 1]!].some(([lon, lat]) => pointInLonLatRing(lon, lat, outline));
}

/** A small ring gets a finer tolerance, or a fire of a few acres would vanish. */
function simplify(ring: LonLatRing): LonLatRing {
  const sideDeg = Math.sqrt(Math.abs(signedRingAreaKm2(ring))) / 111;
  const simple = simplifyLine(ring, Math.min(TOLERANCE_DEG, sideDeg / 10));
  return simple.map(([lon, lat]) => [roundToMetre(lon), roundToMetre(lat)]);
}

const roundToMetre = (degrees: number) => Math.round(degrees * 1e5) / 1e5;
