import type { LatLon } from '../../../contract/geo.ts';
import type { LonLatRing } from '../../../contract/rings.ts';
import { toAreaFeatures } from '../../app/serverClient/areaFeatures.ts';
import { requestServices } from '../../app/serverClient/backendClient.ts';
import type { OsmElement } from '../../app/serverClient/featureOutcome.ts';
import type { FeatureQueries } from '../../app/serverClient/featureQueries.ts';
import type { Polygon } from '../../app/vectorTiles/polygons.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { joinSignals } from '../../lib/abort.ts';
import { type BoundaryPacks, boundaryPacks } from '../boundaries/boundaryPacks.ts';
import { bestOf } from '../names.ts';
import { defaultPlaceSearch, type PlaceFinder } from '../search/placeSearch.ts';
import { viewCentre } from '../view/screenPicks.ts';
import { resolveAnnotationTarget, type TargetRequest } from './annotationTarget.ts';
import { type FootprintMode, selectFootprint } from './footprints.ts';
import { createMapOutlines } from './mapOutlines.ts';
import { createNearView, PLACES_ACCEPT_RADIUS_M, type PlaceHit } from './nearView.ts';
import { distanceKm, PROXIMITY_MIN_KM } from './proximity.ts';
import { isPackScope, scopeFromPlaceTypes } from './scopes.ts';

const REGION_RING_BUDGET_MS = 3_000;

export interface PlaceResolverOptions {
  featureSource: FeatureQueries;
  /** Ends every call, also later ones. */
  signal?: AbortSignal | null;
  packs?: BoundaryPacks;
}

export type RegionRing =
  | {
      readonly name: string;
      /** The outline of the main piece. */
      readonly ring: LonLatRing;
      /** Every piece: islands, too. */
      readonly polygons: readonly Polygon[];
    }
  | { readonly name: string; readonly ring: null; readonly error: 'region-timeout' };

export type PlaceResolver = ReturnType<typeof createPlaceResolver>;

/** Turns what a user or the agent names into one point on the globe, with an outline if wanted. */
export function createPlaceResolver({ featureSource, signal: lifetime, packs = boundaryPacks }: PlaceResolverOptions) {
  const map = createMapOutlines(featureSource);
  const nearView = createNearView(featureSource);

  async function geocodedRing(
    name: string,
    placeSearch: PlaceFinder,
    signal?: AbortSignal,
  ): Promise<RegionRing | null> {
    const { place } = await placeSearch.geocode(name, { signal });
    const scope = scopeFromPlaceTypes(place?.types ?? []);
    if (!place || !(isPackScope(scope) || scope === 'city')) return null;
    const point = { lat: place.lat, lon: place.lng };
    const packed =
      isPackScope(scope) &&
      (await packs.boundaryContainingPoint([name, place.name], point.lat, point.lon, scope).catch(() => null));
    const outline = packed || (await map.findAdministrativeOutline({ point, name, signal }, scope));
    if (!outline) return null;
    return { name, ring: outline.ring, polygons: 'polygons' in outline ? outline.polygons : [[outline.ring]] };
  }

  return Object.freeze({
    resolveAnnotationTarget: (request: TargetRequest) =>
      resolveAnnotationTarget({ ...request, signal: joinSignals(lifetime, request.signal) }, { packs, map, nearView }),

    /** A place of this name near the view, unless the point that was found for it lies near already. */
    async placesNearViewRecovery(
      viewer: GlobeViewer,
      query: string,
      point: LatLon | null,
      signal?: AbortSignal | null,
      placeSearch: PlaceFinder = defaultPlaceSearch,
    ): Promise<PlaceHit | null> {
      lifetime?.throwIfAborted();
      const centre = viewCentre(viewer);
      if (point && distanceKm(centre, point) <= PROXIMITY_MIN_KM) return null;
      const hit = await nearView.searchPlacesNear(query, centre, joinSignals(lifetime, signal), placeSearch);
      return hit && hit.distanceM <= PLACES_ACCEPT_RADIUS_M ? hit : null;
    },

    /** The outline of a sea, a range, a country, a state, a county or a city. The budget bounds the web lookups. */
    async resolveRegionRingForQuery(
      query: string,
      caller?: AbortSignal | null,
      placeSearch: PlaceFinder = defaultPlaceSearch,
      { budgetMs = REGION_RING_BUDGET_MS } = {},
    ): Promise<RegionRing | null> {
      const signal = joinSignals(lifetime, caller);
      signal?.throwIfAborted();
      const name = query.trim();
      if (!name) return null;
      const region = await packs.lookupNaturalRegion(name).catch(() => null);
      if (region) {
        const polygons = region.polygons.map((ring) => [ring]);
        return { name: region.name, ring: bestOf(region.polygons, (ring) => ring.length)!, polygons };
      }
      const boundary = await packs.lookupBoundaryByName(name).catch(() => null);
      if (boundary) return { name: boundary.name, ring: boundary.ring, polygons: boundary.polygons };

      const geocoded = geocodedRing(name, placeSearch, signal).catch(() => null);
      if (!Number.isFinite(budgetMs)) return geocoded;
      return new Promise((resolve) => {
        const timer = setTimeout(() => resolve({ name, ring: null, error: 'region-timeout' }), budgetMs);
        void geocoded.then(resolve).finally(() => clearTimeout(timer));
      });
    },
  });
}

/** For callers that are given no resolver. Its `selectFootprint` takes raw Overpass elements. */
export const resolverModule = Object.freeze({
  ...createPlaceResolver({ featureSource: requestServices.features }),
  selectFootprint: (elements: readonly OsmElement[], lat: number, lon: number, name: string, mode?: FootprintMode) =>
    selectFootprint(toAreaFeatures(elements), lat, lon, name, mode),
});
