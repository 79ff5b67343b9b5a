/** How each kind of place is looked at. */

import { haversineKm, radians, wrapLongitude } from '../../../contract/geo.ts';
import type { PlaceBox } from '../../../contract/places.ts';
import { type Bbox, mainlandBox } from '../boundaries/adminGeometry.ts';
import type { BoundaryPacks } from '../boundaries/boundaryPacks.ts';
import { isPackScope, scopeFromPlaceTypes } from '../resolver/scopes.ts';
import { type Place, placeBox } from '../search/place.ts';
import { KM_PER_DEGREE, MAX_LATITUDE, viewportMetrics } from './boxFlight.ts';

const REGION_SWATH_SPAN_KM = 400;
const PLACE_VIEWPORT_MAX_SPAN_KM = 300;
const PLACE_ANCHOR_OFFSET_RATIO = 0.15;
const SWATH_RANGE_M = 280_000;
const SWATH_PITCH_DEG = -35;
const PLACE_FRAME_HALF_SIZE_KM = 20;

const MODE_TYPES = [
  ['region-overview', 'country administrative_area_level_1 administrative_area_level_2'],
  ['city-overview', 'locality postal_town'],
  ['neighborhood-close', 'sublocality sublocality_level_1 neighborhood postal_code'],
  ['street-corridor', 'route intersection'],
  [
    'area-overview',
    'park natural_feature water island campus university airport stadium amusement_park zoo cemetery shopping_mall',
  ],
] as const;

export type NavigationMode = (typeof MODE_TYPES)[number][0] | 'precise-place';

export function geocodeNavigationMode(types: readonly string[]): NavigationMode {
  return MODE_TYPES.find(([, words]) => words.split(' ').some((word) => types.includes(word)))?.[0] ?? 'precise-place';
}

export function isFramedMode(mode: NavigationMode): boolean {
  return mode !== 'precise-place' && mode !== 'neighborhood-close';
}

export function closeRangeForMode(mode: NavigationMode): number {
  return mode === 'area-overview' ? 1_400 : mode === 'street-corridor' ? 900 : 250;
}

/** A whole mountain range from above is a smudge, so a large area is seen at a slant, along its length. */
export function regionFramingPlan(box: PlaceBox | null) {
  const metrics = viewportMetrics(box);
  if (!metrics) return null;
  const { spanKm, centerLat, centerLng, latSpanKm, lonSpanKm } = metrics;
  if (spanKm <= REGION_SWATH_SPAN_KM) return { mode: 'full', spanKm } as const;
  const headingDeg = latSpanKm >= lonSpanKm ? 0 : 90;
  return {
    mode: 'swath',
    spanKm,
    centerLat,
    centerLng,
    rangeM: SWATH_RANGE_M,
    pitchDeg: SWATH_PITCH_DEG,
    headingDeg,
  } as const;
}

/** Far islands can stretch a city's box until its centre is open sea; then 40 km around the place are framed. */
export function placeFramingViewport(
  box: PlaceBox | null,
  lat: number,
  lng: number,
  types: readonly string[],
): PlaceBox | null {
  const metrics = viewportMetrics(box);
  if (!metrics || types.includes('country') || metrics.spanKm <= PLACE_VIEWPORT_MAX_SPAN_KM) return box;
  if (haversineKm(lat, lng, metrics.centerLat, metrics.centerLng) <= metrics.spanKm * PLACE_ANCHOR_OFFSET_RATIO)
    return box;
  const north = PLACE_FRAME_HALF_SIZE_KM / KM_PER_DEGREE;
  const east = north / Math.max(0.05, Math.cos(radians(lat)));
  return placeBox(
    Math.max(-MAX_LATITUDE, lat - north),
    wrapLongitude(lng - east),
    Math.min(MAX_LATITUDE, lat + north),
    wrapLongitude(lng + east),
  );
}

/**
 * The mainland of a country, state or county, or all of a sea. A geocoder's box reaches to the farthest island and
 * overseas land, which would put the Netherlands in the middle of the Atlantic, or it runs round the Earth, or is missing,
 * as for most seas. Null when the geocoder's box of a state or county will do, or the packs don't know the place.
 */
export async function boxFromPacks(
  { name, lat, lng, types, viewport }: Omit<Place, 'label'>,
  query: string,
  packs: BoundaryPacks,
): Promise<PlaceBox | null> {
  const box = ([west, south, east, north]: Bbox) => placeBox(south, west, north, east);
  if (types.includes('water')) {
    const sea = await packs.naturalRegionRingAt(name, lat, lng);
    return sea && box(mainlandBox(sea.polygons.map((ring) => [ring])));
  }
  const scope = scopeFromPlaceTypes(types);
  if (!isPackScope(scope)) return null;
  const isNarrow = (viewportMetrics(viewport)?.lonSpanDeg ?? 360) < 180;
  if (scope !== 'country' && isNarrow && placeFramingViewport(viewport, lat, lng, types) === viewport) return null;
  const near = { lat, lon: lng };
  // A country's name may come in its own language; then its point decides.
  const boundary =
    scope === 'country'
      ? ((await packs.lookupBoundaryByName(`country of ${name}`, { near })) ??
        (await packs.lookupBoundaryByName(`country of ${query}`, { near })) ??
        (await packs.countryAt(near)))
      : // Scotland and Puerto Rico are among the countries.
        ((await packs.boundaryContainingPoint([name, query], lat, lng, scope)) ??
        (await packs.boundaryContainingPoint([name, query], lat, lng, 'country')));
  const mainland = boundary && box(mainlandBox(boundary.polygons));
  // The geocoder may know the one island of Saint Helena that was meant. The packs have all four, 3,600 km apart.
  const spanKm = (shown: PlaceBox | null) => viewportMetrics(shown)?.spanKm ?? Infinity;
  return scope === 'country' && spanKm(viewport) < spanKm(mainland) ? viewport : mainland;
}
