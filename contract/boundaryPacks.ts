/** The outlines of countries, states, seas and regions in `packs/`, read by the page and the server alike. */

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

export type LonLat = readonly [lon: number, lat: number];
export type LonLatRing = readonly LonLat[];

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

export function pointInLonLatRing(ring: LonLatRing, lat: number, lon: number): boolean {
  if (!Array.isArray(ring) || ring.length < 3) return false;
  let isInside = false;
  let [lastLon, lastLat] = ring.at(-1)!;
  for (const [nextLon, nextLat] of ring) {
    if (nextLat > lat !== lastLat > lat) {
      const crossing = ((lastLon - nextLon) * (lat - nextLat)) / (lastLat - nextLat) + nextLon;
      if (lon < crossing) isInside = !isInside;
    }
    [lastLon, lastLat] = [nextLon, nextLat];
  }
  return isInside;
}

const EARTH_RADIUS_KM = 6371;

export function ringAreaKm2(ring: LonLatRing): number {
  if (ring.length < 3) return 0;
  const radians = Math.PI / 180;
  let sum = 0;
  let [lastLon, lastLat] = ring.at(-1)!;
  for (const [lon, lat] of ring) {
    sum += (lon - lastLon) * radians * (2 + Math.sin(lastLat * radians) + Math.sin(lat * radians));
    [lastLon, lastLat] = [lon, lat];
  }
  return Math.abs((sum * EARTH_RADIUS_KM ** 2) / 2);
}
