import * as v from 'valibot';
import type { LonLat } from '../../../contract/geo.ts';
import {
  type FoundRoute,
  isValidPoint,
  type LatitudeLongitude,
  type PlaceItem,
  ROUTE_PROFILES,
} from '../../../contract/places.ts';
import { clientEnvironment, outsideAddress } from '../../app/clientEnvironment.ts';
import type { CallOptions } from '../../app/serverClient/requestServices.ts';
import { goodRows } from '../../app/sources/fetchJson.ts';
import { defaultFetch } from '../../app/sources/liveSource.ts';
import { readGoogleReverse } from './googleGeocoder.ts';
import { type ReverseGeocodeRecord, withQuery } from './place.ts';

const MAX_PLACES = 20;

interface SearchCircle extends LatitudeLongitude {
  readonly radiusM?: number;
}

interface Route extends FoundRoute {
  readonly profile: string;
}

export interface GeospatialOperations {
  reverseGeocode(lat: number, lon: number, options?: CallOptions): Promise<ReverseGeocodeRecord | null>;
  textSearch(text: string, location: SearchCircle, options?: CallOptions): Promise<readonly PlaceItem[]>;
  nearby(location: SearchCircle, options?: CallOptions): Promise<readonly PlaceItem[]>;
  route(points: readonly LonLat[], profile?: string, options?: CallOptions): Promise<Route | null>;
}

export interface GeospatialProviders extends Partial<GeospatialOperations> {
  /** Who answers each operation. */
  attribution?: Readonly<Record<string, string>>;
  routeProfiles?: readonly string[];
}

export interface GeospatialOptions {
  fetchImpl?: typeof fetch;
  /** The Google Maps key. */
  resolveApiKey?: () => string | null | undefined;
}

const Located = v.pipe(
  v.looseObject({ latitude: v.number(), longitude: v.number() }),
  v.check(({ latitude, longitude }) => isValidPoint(latitude, longitude)),
);
const Places = v.fallback(v.object({ places: goodRows(Located) }), { places: [] });
const Length = v.pipe(v.number(), v.finite(), v.minValue(0));
const RouteAnswer = v.object({
  ok: v.literal(true),
  geometry: v.pipe(
    v.array(
      v.pipe(
        v.tuple([v.number(), v.number()]),
        v.check(([lon, lat]) => isValidPoint(lat, lon)),
      ),
    ),
    v.minLength(2),
  ),
  distanceM: Length,
  durationS: Length,
});

/** Google's geocoder refuses a key that is restricted to websites, so a server with a key of its own is asked first. */
export async function askGoogleGeocoder(
  question: { address: string; bounds?: string } | { latlng: string },
  { fetchImpl = defaultFetch, resolveApiKey, signal }: GeospatialOptions & CallOptions,
): Promise<Response | undefined> {
  const answer = clientEnvironment().hasGoogleGeocoder
    ? await fetchImpl(withQuery('/api/google/geocode', question), { signal })
    : undefined;
  const key = resolveApiKey?.();
  if (answer?.ok || !key) return answer;
  await answer?.body?.cancel();
  return fetchImpl(withQuery(`${outsideAddress('googleGeocoding')}/json`, { ...question, key }), { signal });
}

/** Google's reverse geocoder and three paths of our server. */
export function createGeospatialProviders({
  fetchImpl = defaultFetch,
  resolveApiKey,
}: GeospatialOptions = {}): GeospatialProviders {
  async function getJson(
    address: string,
    query: Record<string, string>,
    { signal }: CallOptions = {},
  ): Promise<unknown> {
    return readJson(await fetchImpl(withQuery(address, query), { signal }));
  }

  async function getPlaces(address: string, query: Record<string, string>, options?: CallOptions) {
    const { places } = v.parse(Places, await getJson(address, query, options));
    return places.slice(0, MAX_PLACES) as unknown as PlaceItem[]; // the server has checked the other fields
  }

  return {
    attribution: { reverseGeocode: 'Google', textSearch: 'Google', nearby: 'Google', route: 'OpenStreetMap / OSRM' },
    routeProfiles: ROUTE_PROFILES,
    async reverseGeocode(lat, lon, options) {
      const response = await askGoogleGeocoder({ latlng: `${lat},${lon}` }, { fetchImpl, resolveApiKey, ...options });
      return response ? readGoogleReverse(await readJson(response)) : null;
    },
    textSearch: (q, location, options) =>
      getPlaces('/api/google/text-search', { q, ...circleQuery(location, 6_000) }, options),
    nearby: (location, options) => getPlaces('/api/google/nearby-places', circleQuery(location, 250), options),
    async route(points, profile = 'foot', options) {
      const coords = points.map(([lon, lat]) => `${lon.toFixed(6)},${lat.toFixed(6)}`).join(';');
      const answer = v.safeParse(RouteAnswer, await getJson('/api/route', { profile, coords }, options));
      return answer.success ? { ...answer.output, profile } : null;
    },
  };
}

async function readJson(response: Response): Promise<unknown> {
  if (response.ok) return response.json();
  await response.body?.cancel();
  throw new Error('Geospatial service unavailable');
}

function circleQuery({ latitude, longitude, radiusM }: SearchCircle, defaultRadiusM: number) {
  return { lat: String(latitude), lon: String(longitude), radiusM: String(radiusM ?? defaultRadiusM) };
}
