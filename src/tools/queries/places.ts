import type { PlaceItem, PlacesAnswer } from '../../../contract/places.ts';
import { capitalized } from '../../lib/capitalized.ts';
import { clamp } from '../../lib/clamp.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaCenter, areaContains, areaRadiusKm, pointOf, resolveArea, resolveLocation } from './shared/areas.ts';
import { queryTool } from './shared/queryTool.ts';
import { capRows, plural, roundPoint, roundTo, sentence, thinEvenly } from './shared/results.ts';

/** What the server's two searches return at most. */
const PLACE_SEARCH_MAX_RESULTS = 5;
const NEARBY_MAX_RESULTS = 20;
const PLACE_SEARCH_MIN_RADIUS_M = 500;
const PLACE_SEARCH_MAX_RADIUS_M = 50_000;
const PLACES_KEY_MESSAGE = 'Place search needs a Google Places key configured for this server';
const ROUTE_PATH_MAX_POINTS = 100;
const ROUTE_MODE_PROFILES = { walk: 'foot', drive: 'car', bike: 'bike' } as const;

export const searchPlaces = queryTool('search_places', ['placeSearch'], async ({ query, limit, ...args }, context) => {
  const { services, signal } = context;
  const area = await resolveArea(args.area, context);
  const { lat, lon } = areaCenter(area);
  const areaRadiusM = areaRadiusKm(area) * 1000;
  const radiusM = Math.round(clamp(areaRadiusM, PLACE_SEARCH_MIN_RADIUS_M, PLACE_SEARCH_MAX_RADIUS_M));
  const places = placesOf(
    await services.placeSearch.search(query, { latitude: lat, longitude: lon, radiusM }, { signal }),
  );
  const rows = places.filter((place) => areaContains(area, pointOf(place))).map(placeRow);
  const notes = [
    places.length >= PLACE_SEARCH_MAX_RESULTS && `the search returns at most ${PLACE_SEARCH_MAX_RESULTS} matches`,
    areaRadiusM > PLACE_SEARCH_MAX_RADIUS_M && `searched within ${PLACE_SEARCH_MAX_RADIUS_M / 1000} km of the center`,
  ];
  return {
    summary: sentence(`${plural(rows.length, 'place')} matching "${query}" in ${area.label}`, ...notes),
    data: { ...capRows(rows, limit), may_have_more: notes.some(Boolean), searched_radius_km: radiusM / 1000 },
  };
});

export const placesNearby = queryTool('places_nearby', ['placeSearch'], async (args, context) => {
  const { services, signal } = context;
  const { label, lat, lon } = await resolveLocation(args.location, context);
  const radiusM = Math.round(args.radius_m ?? 250);
  const rows = placesOf(await services.placeSearch.nearby({ latitude: lat, longitude: lon, radiusM }, { signal })).map(
    placeRow,
  );
  const isFull = rows.length >= NEARBY_MAX_RESULTS;
  return {
    summary: sentence(
      `${plural(rows.length, 'place')} within ${radiusM} m of ${label}`,
      isFull && `nearby search returns at most ${NEARBY_MAX_RESULTS} places`,
    ),
    data: { ...capRows(rows, args.limit), may_have_more: isFull },
  };
});

export const planRoute = queryTool('plan_route', ['routing'], async ({ mode = 'walk', ...args }, context) => {
  const [from, to] = await Promise.all([resolveLocation(args.from, context), resolveLocation(args.to, context)]);
  const route = await context.services.routing.route([from, to], ROUTE_MODE_PROFILES[mode], { signal: context.signal });
  const way = `from ${from.label} to ${to.label}`;
  if (!route.ok) throw new ToolError('invalid_arguments', `No ${mode} route ${way}: ${route.error}`);
  const { distanceM, durationS, geometry } = route;
  return {
    summary: `${capitalized(mode)} ${way}: ${(distanceM / 1000).toFixed(1)} km, about ${Math.round(durationS / 60)} minutes.`,
    data: {
      mode,
      from,
      to,
      distance_m: distanceM,
      duration_s: durationS,
      path_lon_lat: thinEvenly(geometry, ROUTE_PATH_MAX_POINTS).map(([lon, lat]) => [roundTo(lon, 5), roundTo(lat, 5)]),
      path_points: geometry.length,
    },
  };
});

function placesOf({ configured, places }: PlacesAnswer): readonly PlaceItem[] {
  if (!configured) throw new ToolError('unavailable', PLACES_KEY_MESSAGE);
  return places;
}

function placeRow(place: PlaceItem) {
  const { id, name, address, primaryType, distanceM } = place;
  return {
    id,
    name,
    address: address || null,
    type: primaryType,
    ...roundPoint(pointOf(place), 6),
    distance_m: distanceM ?? null,
  };
}
