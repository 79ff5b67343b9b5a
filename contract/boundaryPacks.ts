/** The outlines of countries, states, seas and regions in `packs/`, read by the page and the server alike. */

import type { LonLat } from './geo.ts';
import type { LonLatRing } from './rings.ts';

/** Countries, states and provinces, counties. */
export interface AdminPack {
  readonly meta: { readonly decimals: number };
  readonly features: readonly AdminFeature[];
}

export interface AdminFeature {
  readonly name: string;
  readonly nameEn?: string;
  readonly alt?: readonly string[];
  readonly country?: string;
  readonly iso?: string;
  readonly iso2?: string;
  /** Country, State, Province … */
  readonly type?: string;
  /** Names under which it is mixed up with a country or a city. */
  readonly amb?: readonly string[];
  readonly ambAbroad?: readonly string[];
  readonly cityState?: boolean;
  readonly postal?: string;
  readonly rank?: number;
  /** Of counties: the name with its legal word, the state and its two letters. */
  readonly full?: string;
  readonly lsad?: string;
  readonly state?: string;
  readonly st?: string;
  readonly geoid?: string;
  /** Longitude and latitude of the name on a map. */
  readonly label?: LonLat;
  /** Decimals of this feature, if not those of the pack. */
  readonly d?: number;
  /** Each polygon is an outline and its holes, as delta rings. */
  readonly polygons: readonly (readonly DeltaRing[])[];
}

/** Whole numbers in units of 10^-decimals degrees: longitude and latitude, then each time the way to the next corner. */
export type DeltaRing = readonly number[];

/** Seas and physical regions: outlines without holes, in degrees. */
export interface PlainRingPack {
  readonly meta?: object;
  readonly features: readonly PlainRingFeature[];
}

export interface PlainRingFeature {
  readonly name: string;
  readonly namealt?: string;
  /** Island, Range/mtn, ocean, gulf … */
  readonly featurecla: string;
  readonly polygons: readonly LonLatRing[];
}

/** The neighbourhoods of one city, as GeoJSON. */
export interface NeighbourhoodPack {
  readonly type: 'FeatureCollection';
  readonly city: string;
  readonly source: string;
  readonly features: readonly NeighbourhoodFeature[];
}

interface NeighbourhoodFeature {
  readonly type: 'Feature';
  readonly properties: { readonly name: string };
  readonly geometry:
    | { readonly type: 'Polygon'; readonly coordinates: readonly LonLatRing[] }
    | { readonly type: 'MultiPolygon'; readonly coordinates: readonly (readonly LonLatRing[])[] };
}

export function decodeDeltaRing(ring: DeltaRing, decimals: number): LonLat[] {
  const scale = 10 ** decimals;
  const corners: LonLat[] = [];
  let x = 0;
  let y = 0;
  for (let i = 0; i + 1 < ring.length; i += 2) {
    x += ring[i]!;
    y += ring[i + 1]!;
    corners.push([x / scale, y / scale]);
  }
  return corners;
}
