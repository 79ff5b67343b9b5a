/** Chooses among the polygons that the map has around a point. */

import { type LatLon, type LonLat, METRES_PER_DEGREE } from '../../../contract/geo.ts';
import type { LowHighBox } from '../../../contract/places.ts';
import type { LonLatRing } from '../../../contract/rings.ts';
import type { AreaFeature } from '../../app/serverClient/areaFeatures.ts';
import {
  closeRing,
  lonLatRingAreaM2,
  pointInRing,
  polygonAreaM2,
  ringCentroid,
} from '../../app/serverClient/areaGeometry.ts';
import { clamp } from '../../lib/clamp.ts';
import { flatDistanceM } from '../../lib/flatEarth.ts';
import { bestOf, countSharedTokens, nameTokens } from '../names.ts';
import type { ResolverScope } from './scopes.ts';

export interface Footprint {
  readonly ring: LonLatRing;
  readonly kind: 'area' | 'building';
  readonly heightM: number | null;
  /** A drawn circle, not a mapped outline. */
  readonly synthesized?: true;
}

/** strict: a large named area; point: a small thing of that very name; anchored: around the point, or of that name. */
export type FootprintMode = 'loose' | 'strict' | 'point' | 'anchored';

const FOOTPRINT_AREA_CAPS_M2: Partial<Record<ResolverScope, number>> = {
  building: 600_000,
  compound: 60e6,
  neighborhood: 80e6,
  city: 9e9,
  county: 120e9,
};
const POINT_FEATURE_MAX_AREA_M2 = 60_000;

export function exceedsFootprintCap({ ring }: Footprint, scope: ResolverScope): boolean {
  return lonLatRingAreaM2(ring) > (FOOTPRINT_AREA_CAPS_M2[scope] ?? Number.POSITIVE_INFINITY);
}

export function selectFootprint(
  features: readonly AreaFeature[],
  lat: number,
  lon: number,
  name: string,
  mode: FootprintMode = 'loose',
): Footprint | null {
  const polygons = measure(features, { lat, lon }, name, ['primary', 'english', 'official', 'alternate', 'short']);
  const best = bestOf(polygons, (polygon) => {
    if (!fitsMode(polygon, mode)) return null;
    const { feature, shared, nameShare, contains, areaM2 } = polygon;
    const centre = ringCentroid(lineOf(feature))!;
    const distanceM = flatDistanceM(lat, lon, centre.lat, centre.lon);
    const bonus = contains ? 450 + (feature.building && shared === 0 ? 250 : 0) : 0;
    return shared * 1000 + nameShare * 600 + bonus - distanceM * 0.25 - Math.sqrt(areaM2) * 0.05;
  });
  if (!best?.feature.building) return areaOf(best);
  const heightM = best.feature.heightM ?? clamp(Math.sqrt(best.areaM2) * 0.6, 10, 70);
  return { ring: closeRing(lineOf(best.feature)), kind: 'building', heightM };
}

export function selectNeighbourhood(features: readonly AreaFeature[], point: LatLon, name: string): Footprint | null {
  return areaOf(
    bestOf(measure(features, point, name), ({ shared, nameShare, contains, areaM2 }) =>
      nameShare < 0.6 || areaM2 > 80e6 ? null : nameShare * 1000 + (contains ? 400 : 0) + shared * 50,
    ),
  );
}

export function selectStreetArea(features: readonly AreaFeature[], point: LatLon, name: string): Footprint | null {
  return areaOf(
    bestOf(measure(features, point, name), ({ shared, contains, areaM2 }) =>
      shared === 0 || areaM2 > 2e6 ? null : shared * 1000 + (contains ? 300 : 0),
    ),
  );
}

/** The smallest area around the point; one of the asked name may be 5 % larger. */
export function selectEnclosingArea(features: readonly AreaFeature[], point: LatLon, name: string): Footprint | null {
  let best: Polygon | null = null;
  for (const polygon of measure(features, point, name, ['primary', 'english', 'official', 'alternate'])) {
    const { feature, contains, areaM2, shared } = polygon;
    if (feature.building || !contains || areaM2 === 0 || areaM2 > FOOTPRINT_AREA_CAPS_M2.compound!) continue;
    if (!best || areaM2 < 0.999 * best.areaM2 || (areaM2 <= 1.05 * best.areaM2 && shared > 0 && best.shared === 0))
      best = polygon;
  }
  return areaOf(best);
}

export function synthesizedCircle(lat: number, lon: number, radiusM: number): Footprint {
  const north = radiusM / METRES_PER_DEGREE;
  const east = north / Math.cos((lat * Math.PI) / 180);
  const ring = Array.from({ length: 45 }, (_, index): LonLat => {
    const angle = ((index % 44) / 44) * 2 * Math.PI;
    return [lon + Math.cos(angle) * east, lat + Math.sin(angle) * north];
  });
  return { ring, kind: 'area', heightM: null, synthesized: true };
}

export function groundsCircleRadius(viewport: LowHighBox | null): number {
  if (!viewport) return 300;
  const { low, high } = viewport;
  return clamp(flatDistanceM(low.latitude, low.longitude, high.latitude, high.longitude) / 2 || 300, 150, 1200);
}

export function lineOf({ coordinates }: AreaFeature): LonLat[] {
  return coordinates.map(({ lat, lon }) => [lon, lat]);
}

export function area(ring: LonLatRing): Footprint {
  return { ring, kind: 'area', heightM: null };
}

type Polygon = ReturnType<typeof measure>[number];

function measure(
  features: readonly AreaFeature[],
  { lat, lon }: LatLon,
  name: string,
  names: readonly (keyof AreaFeature['names'])[] = ['primary', 'english'],
) {
  const asked = nameTokens(name);
  return features
    .filter(({ coordinates }) => coordinates.length >= 3)
    .map((feature) => {
      const words = nameTokens(...names.map((key) => feature.names[key]));
      const shared = countSharedTokens(asked, words);
      return {
        feature,
        shared,
        nameShare: shared / (words.size || 1),
        queryShare: shared / (asked.size || 1),
        areaM2: polygonAreaM2(feature.coordinates),
        contains: pointInRing(lon, lat, feature.coordinates),
      };
    });
}

function fitsMode(
  { feature: { building }, shared, nameShare, queryShare, areaM2, contains }: Polygon,
  mode: FootprintMode,
): boolean {
  const [minM2, maxM2] = building ? [40, 400_000] : [200, shared > 0 ? 80e6 : 600_000];
  if (areaM2 < minM2 || areaM2 > maxM2) return false;
  const bearsName = queryShare >= 0.5 && nameShare >= 0.6;
  if (mode === 'strict') return shared > 0 && !building && areaM2 >= 300_000;
  if (mode === 'point') return bearsName && areaM2 <= POINT_FEATURE_MAX_AREA_M2;
  return mode === 'loose' || contains || bearsName;
}

function areaOf(polygon: Polygon | null): Footprint | null {
  return polygon && area(closeRing(lineOf(polygon.feature)));
}
