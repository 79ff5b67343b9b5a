import type { LatLon } from '../../../contract/geo.ts';
import { requestServices } from '../../app/serverClient/backendClient.ts';
import { isFeatureSourceUnavailable } from '../../app/serverClient/featureOutcome.ts';
import type { FeatureQueries } from '../../app/serverClient/featureQueries.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { type BoundaryPacks, boundaryPacks } from '../boundaries/boundaryPacks.ts';
import { type PlaceResolver, resolverModule } from '../resolver/placeResolver.ts';
import { fromLowHigh, type Place } from '../search/place.ts';
import { type PlaceFinder, UNAVAILABLE_PLACE_SEARCH } from '../search/placeSearch.ts';
import { viewportBias } from '../view/screenPicks.ts';
import { flyToViewBounds } from './boxFlight.ts';
import { CANCELLED_SEARCH, type CancelledSearch, DEFAULT_DURATION_S, type FlightOptions } from './flight.ts';
import { focusBuildingPitch, pickFocusBuilding } from './focusBuilding.ts';
import {
  boxFromPacks,
  closeRangeForMode,
  geocodeNavigationMode,
  isFramedMode,
  type NavigationMode,
  placeFramingViewport,
  regionFramingPlan,
} from './framing.ts';
import { type FlightGround, flyToLandmark } from './landmarkFlight.ts';

export interface SearchFlightOptions extends FlightOptions {
  placeSearch?: PlaceFinder;
  signal?: AbortSignal | null;
  /** Asked just before the camera moves; false refuses the flight. */
  beforeFly?: () => unknown;
  recoverNearView?: PlaceResolver['placesNearViewRecovery'];
  /** Metres from the place, whatever its kind. */
  range?: number | null;
  /** "overview" frames the place's box, whatever its kind. */
  viewMode?: string | null;
  forceClose?: boolean;
  features?: Pick<FeatureQueries, 'getFocusFootprints'>;
  ground?: FlightGround | null;
  packs?: BoundaryPacks;
}

export interface SearchDestination {
  readonly label: string;
  readonly place: LatLon;
  readonly navigationMode: string;
  /** Null when a box is framed. */
  readonly rangeM: number | null;
  readonly outlineUnavailable?: true;
  readonly message?: string;
}

/** Null: there is no such place. */
export type SearchAnswer = SearchDestination | CancelledSearch | null;
export type SearchAndFlyTo = typeof searchAndFlyTo;

interface Search extends SearchFlightOptions {
  readonly viewer: GlobeViewer;
  readonly query: string;
  readonly place: Place;
  readonly mode: NavigationMode;
  readonly flight: FlightOptions;
  mayFly(): boolean;
}

/** Finds a place and starts the flight that suits its kind. Rejects when cancelled, and when no geocoder answered. */
export async function searchAndFlyTo(
  viewer: GlobeViewer,
  query: string,
  options: SearchFlightOptions = {},
): Promise<SearchAnswer> {
  const { signal, beforeFly, onStart, onComplete, onCancel } = options;
  const place = await findPlace(viewer, query, options);
  if (!place) return null;
  const search: Search = {
    ...options,
    viewer,
    query,
    place,
    mode: geocodeNavigationMode(place.types),
    range: positive(options.range),
    flight: { duration: positive(options.duration) ?? DEFAULT_DURATION_S, onStart, onComplete, onCancel },
    mayFly: () => !signal?.aborted && beforeFly?.() !== false,
  };
  const isFramed = !search.range && !search.forceClose && (isFramedMode(search.mode) || search.viewMode === 'overview');
  return (isFramed && (await flyFramed(search))) || flyClose(search);
}

async function findPlace(viewer: GlobeViewer, query: string, options: SearchFlightOptions): Promise<Place | null> {
  const {
    placeSearch = UNAVAILABLE_PLACE_SEARCH,
    recoverNearView = resolverModule.placesNearViewRecovery,
    signal,
  } = options;
  signal?.throwIfAborted();
  const { place, answered } = await placeSearch.geocode(query, { bias: viewportBias(viewer), signal });
  signal?.throwIfAborted();
  if (place?.exact) return place;

  const point = place && { lat: place.lat, lon: place.lng };
  const hit = await recoverNearView(viewer, query, point, signal, placeSearch);
  signal?.throwIfAborted();
  const label = hit?.label || place?.label || query;
  if (hit) {
    const viewport = hit.viewport ? fromLowHigh(hit.viewport) : (place?.viewport ?? null);
    return { lat: hit.lat, lng: hit.lon, name: label, label, types: hit.types, viewport };
  }
  if (!place && !answered) throw new Error('No geocoder answered');
  return place && { ...place, label };
}

/** Null when the place has no box to frame. */
async function flyFramed({
  viewer,
  query,
  place,
  mode,
  viewMode,
  ground,
  flight,
  mayFly,
  packs = boundaryPacks,
}: Search): Promise<SearchAnswer> {
  const { label, lat, lng, types, viewport } = place;
  // At a slant, nothing would be seen of a sea but water, and of a large island no coast.
  const isSeenWhole = types.includes('water') || types.includes('island');
  const plan = mode === 'area-overview' && !isSeenWhole ? regionFramingPlan(viewport) : null;
  if (plan?.mode === 'swath') {
    if (!mayFly()) return CANCELLED_SEARCH;
    const view = { range: plan.rangeM, pitch: plan.pitchDeg, heading: plan.headingDeg, buildingHeight: 0 };
    flyToLandmark(viewer, plan.centerLat, plan.centerLng, { ...view, ...flight, ground });
    const swath = { lat: plan.centerLat, lon: plan.centerLng };
    return { label, place: swath, navigationMode: 'natural-region-swath', rangeM: plan.rangeM };
  }
  const isAnchored = (mode === 'city-overview' || mode === 'region-overview') && viewMode !== 'overview';
  const box =
    (await boxFromPacks(place, query, packs).catch(() => null)) ??
    (isAnchored ? placeFramingViewport(viewport, lat, lng, types) : viewport);
  const answer = flyToViewBounds(viewer, box, { ...flight, navigationMode: mode, beforeFly: mayFly });
  if (!answer) return null;
  return 'cancelled' in answer ? answer : { label, place: { lat, lon: lng }, navigationMode: mode, rangeM: null };
}

async function flyClose(search: Search): Promise<SearchAnswer> {
  const { viewer, query, place, mode, range, ground, signal, features = requestServices.features } = search;
  const point = { lat: place.lat, lon: place.lng };
  const found =
    mode === 'precise-place' ? await features.getFocusFootprints(point, { signal }).catch(() => null) : null;
  const focus = Array.isArray(found) ? pickFocusBuilding(found, point.lat, point.lon, query) : null;
  const { lat, lon } = focus ?? point;
  await ground?.resolveGroundFloorCellsBounded([{ lat, lon }]);
  if (!search.mayFly()) return CANCELLED_SEARCH;

  const view = {
    range: range ?? closeRangeForMode(mode),
    pitch: focusBuildingPitch(focus),
    heading: 30,
    buildingBounds: focus,
  };
  const flown = flyToLandmark(viewer, lat, lon, { ...view, ...search.flight, ground });
  return {
    label: place.label,
    place: point,
    navigationMode: range ? 'explicit-range' : search.forceClose ? mode.replace('-overview', '-close') : mode,
    rangeM: Math.round(flown.range),
    ...(isFeatureSourceUnavailable(found) && { outlineUnavailable: true, message: 'Detailed outline unavailable' }),
  };
}

function positive(value: number | null | undefined): number | undefined {
  return value && value > 0 && Number.isFinite(value) ? value : undefined;
}
