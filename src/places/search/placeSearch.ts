import { defaultFetch } from '../../app/sources/liveSource.ts';
import { type BoundaryPacks, boundaryPacks } from '../boundaries/boundaryPacks.ts';
import { createGeocoderChain } from './geocoderChain.ts';
import {
  askGoogleGeocoder,
  createGeospatialProviders,
  type GeospatialOptions,
  type GeospatialProviders,
} from './geospatialProviders.ts';
import { createGoogleFormatGeocoder } from './googleGeocoder.ts';
import { coordinatesGeocoder, createAlpsGeocoder, createPresetGeocoder, type Presets } from './localGeocoders.ts';
import { createNominatimGeocoder } from './nominatimGeocoder.ts';
import { createPhotonGeocoder } from './photonGeocoder.ts';
import { type Geocoder, UNANSWERED, withQuery } from './place.ts';
import { createPlaceFacade, type PlaceFacade } from './placeFacade.ts';

/** From a text to a place, from a point to its name and neighbours, from points to a route. */
export interface PlaceSearch extends Geocoder, PlaceFacade {}

/** All that the resolver and the search flight need of a `PlaceSearch`. */
export type PlaceFinder = Geocoder & Partial<Pick<PlaceFacade, 'textSearch'>>;

export interface PlaceSearchOptions extends GeospatialOptions {
  /** Ends every call, also later ones. */
  signal?: AbortSignal | null;
  /** `geocode` replaces the whole chain; any other member the provider of that name. */
  providers?: GeospatialProviders & { geocode?: readonly Geocoder[] };
  presets?: Presets;
  geocoding?: { provider: string; searchEndpoint?: string; reverseEndpoint?: string };
  packs?: BoundaryPacks;
}

export function createPlaceSearch(options: PlaceSearchOptions = {}): PlaceSearch {
  const { signal, presets, geocoding, fetchImpl, packs = boundaryPacks } = options;
  if (geocoding && geocoding.provider !== 'nominatim') throw new TypeError('Unsupported geocoding provider');
  const nominatim = geocoding && createNominatimGeocoder({ ...geocoding, fetchImpl });
  const geocoders = options.providers?.geocode ?? [
    coordinatesGeocoder,
    ...(presets ? [createPresetGeocoder(presets)] : []),
    createAlpsGeocoder(packs),
    ...(nominatim ? [nominatim] : webGeocoders(options)),
  ];
  const defaults = createGeospatialProviders(options);
  const providers = {
    ...defaults,
    ...(nominatim && {
      reverseGeocode: nominatim.reverseGeocode,
      attribution: { ...defaults.attribution, ...nominatim.attribution },
    }),
    ...options.providers,
  };
  return { ...createPlaceFacade({ providers, signal }), ...createGeocoderChain({ providers: geocoders, signal }) };
}

/** For callers that are given no place search. It follows the page's current Google key. */
export const defaultPlaceSearch = createPlaceSearch({
  resolveApiKey: () => globalThis.window?.__GOOGLE_MAPS_API_KEY__,
});

export const UNAVAILABLE_PLACE_SEARCH = Object.freeze<Geocoder>({
  async geocode(_, { signal } = {}) {
    signal?.throwIfAborted();
    return UNANSWERED;
  },
});

function webGeocoders({ fetchImpl = defaultFetch, resolveApiKey }: GeospatialOptions): Geocoder[] {
  const google = createGoogleFormatGeocoder({
    request: (address, { bias, signal }) =>
      askGoogleGeocoder({ address, ...(bias && { bounds: bias }) }, { fetchImpl, resolveApiKey, signal }),
  });
  const server = createGoogleFormatGeocoder({
    request: (q, { bias, signal }) =>
      fetchImpl(withQuery('/api/geocode', { q, ...(bias && { bounds: bias }) }), { signal }),
  });
  return [google, createPhotonGeocoder({ fetchImpl }), server];
}
