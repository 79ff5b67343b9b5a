/** From a text to a point: by the places near the view, or by the geocoder. */

import type { LatLon } from '../../../contract/geo.ts';
import type { LowHighBox } from '../../../contract/places.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { toLowHigh } from '../search/place.ts';
import type { PlaceFinder } from '../search/placeSearch.ts';
import { viewCentre, viewportBias } from '../view/screenPicks.ts';
import { cellKey } from './lookups.ts';
import { type NearView, PLACES_ACCEPT_RADIUS_M, type PlaceHit } from './nearView.ts';
import { distanceKm, PROXIMITY_MIN_KM } from './proximity.ts';
import { isGroundsLikeText, isMonumentLikeText } from './scopes.ts';

export interface TargetPoint extends LatLon {
  readonly source: 'coordinate' | 'places' | 'geocode' | 'osm-local' | 'pixel';
  readonly label?: string | null;
  /** What the service calls it. */
  readonly name?: string | null;
  readonly viewport?: LowHighBox | null;
  readonly geocodeTypes?: readonly string[];
  readonly placesTypes?: readonly string[];
}

/** What each source said, for the log. */
export interface ResolverTrace {
  places: string;
  geocode: string;
  osmSnap: string;
}

export interface TextAsk {
  readonly viewer: GlobeViewer;
  readonly placeSearch: PlaceFinder;
  readonly text: string;
  readonly entityKind: string | null;
  /** A far answer is as good as a near one. */
  readonly mayBeDistant: boolean;
  readonly signal?: AbortSignal | null;
}

export async function findTextPoint(
  ask: TextAsk,
  nearView: NearView,
  trace: ResolverTrace,
): Promise<TargetPoint | null> {
  const { viewer, placeSearch, text, signal } = ask;
  const centre = viewCentre(viewer);
  const isMonument = isMonumentLikeText(text) || ask.entityKind === 'point_feature';
  const asksPlacesFirst = isMonument || isGroundsLikeText(text);

  if (asksPlacesFirst) {
    const hit = await nearView.searchPlacesNear(text, centre, signal, placeSearch);
    trace.places = hit ? cellKey(hit, 5) : 'miss';
    if (hit && hit.distanceM <= PLACES_ACCEPT_RADIUS_M) return fromHit(hit);
  }

  const geocoded = await geocode(ask, viewportBias(viewer));
  if (geocoded) trace.geocode = cellKey(geocoded, 5);

  if (!asksPlacesFirst && !ask.mayBeDistant && (!geocoded || distanceKm(centre, geocoded) > PROXIMITY_MIN_KM)) {
    const hit = await nearView.searchPlacesNear(text, centre, signal, placeSearch);
    if (hit && hit.distanceM <= PLACES_ACCEPT_RADIUS_M) {
      trace.places = `${cellKey(hit, 5)} (recovery)`;
      return fromHit(hit);
    }
    trace.places = hit ? 'far-ignored' : 'miss';
  }

  if (!geocoded || !isMonument) return geocoded;
  const monument = await nearView.snapToNearbyMonument(centre, text);
  trace.osmSnap = monument ? 'hit' : 'miss';
  return monument
    ? { ...geocoded, ...monument, label: geocoded.label ?? monument.label, source: 'osm-local' }
    : geocoded;
}

async function geocode({ placeSearch, text, signal }: TextAsk, bias: string | null): Promise<TargetPoint | null> {
  const { place } = await placeSearch.geocode(text, { bias, signal });
  if (!place) return null;
  const { lat, lng: lon, name, label, types, viewport } = place;
  const shortLabel = label.split(',', 1)[0]!.trim() || null;
  return {
    lat,
    lon,
    source: 'geocode',
    name,
    label: shortLabel,
    geocodeTypes: types,
    viewport: viewport && toLowHigh(viewport),
  };
}

function fromHit({ lat, lon, label, viewport, types }: PlaceHit): TargetPoint {
  return { lat, lon, source: 'places', name: label, label, viewport, placesTypes: types };
}
