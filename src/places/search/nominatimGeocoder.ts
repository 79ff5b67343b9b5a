/** For owners with a Nominatim server of their own, which then replaces the other web geocoders. */

import * as v from 'valibot';
import { nominatimSearchQuery, nominatimToGoogleResult, readNominatimSearch } from '../../../contract/nominatim.ts';
import { isValidPoint } from '../../../contract/places.ts';
import type { CallOptions } from '../../app/serverClient/requestServices.ts';
import { readBoundedJson } from '../../app/sources/boundedReaders.ts';
import { defaultFetch } from '../../app/sources/liveSource.ts';
import { googleResultToPlace } from './googleGeocoder.ts';
import { cleanLabels, type GeocodeOptions, type ReverseGeocodeRecord, unlessFailed, withQuery } from './place.ts';

const MAX_BYTES = 512 * 1024;
const CREDIT = 'OpenStreetMap / Nominatim';

export interface NominatimOptions {
  searchEndpoint?: string;
  reverseEndpoint?: string;
  fetchImpl?: typeof fetch;
}

/** What a reverse answer says of the address: `road`, `city`, `state` … */
export const NominatimAddress = v.object({
  display_name: v.fallback(v.string(), ''),
  address: v.fallback(v.record(v.string(), v.fallback(v.string(), '')), {}),
});

/** Each operation exists only when its endpoint is given. */
function createNominatimClient({ searchEndpoint, reverseEndpoint, fetchImpl = defaultFetch }: NominatimOptions) {
  for (const endpoint of [searchEndpoint, reverseEndpoint]) if (endpoint !== undefined) checkEndpoint(endpoint);

  async function request(endpoint: string, query: Record<string, string>, signal?: AbortSignal | null) {
    signal?.throwIfAborted();
    const url = withQuery(endpoint, { format: 'jsonv2', addressdetails: '1', ...query });
    const response = await fetchImpl(url, { signal, redirect: 'error' });
    if (response.ok) return readBoundedJson(response, MAX_BYTES, signal);
    await response.body?.cancel();
    throw new Error('Geocoding service unavailable');
  }

  async function search(text: string, { bias, signal }: GeocodeOptions = {}) {
    return readNominatimSearch(await request(searchEndpoint!, nominatimSearchQuery(text, bias), signal));
  }

  async function reverse(lat: number, lon: number, { signal }: CallOptions = {}) {
    if (!isValidPoint(lat, lon)) return null;
    const answer = await request(reverseEndpoint!, { lat: String(lat), lon: String(lon) }, signal);
    return v.is(v.object({ error: v.literal('Unable to geocode') }), answer) ? null : toReverseRecord(answer);
  }

  return { search: searchEndpoint ? search : undefined, reverse: reverseEndpoint ? reverse : undefined };
}

export function createNominatimGeocoder(options: NominatimOptions) {
  const { search, reverse } = createNominatimClient(options);
  if (!search) throw new TypeError('Nominatim searchEndpoint is required');
  return {
    attribution: { geocode: CREDIT, reverseGeocode: CREDIT },
    geocode: (text: string, call: GeocodeOptions = {}) =>
      unlessFailed(call.signal, async () => ({ place: googleResultToPlace(await search(text, call)), answered: true })),
    reverseGeocode: reverse,
  };
}

function checkEndpoint(endpoint: string): void {
  if (!endpoint || /[?#]/.test(endpoint)) throw new TypeError('A query-free Nominatim endpoint is required');
  const base = 'https://page.invalid';
  const url = /^(\/(?![/\\])|https?:\/\/)/i.test(endpoint) && URL.canParse(endpoint, base) && new URL(endpoint, base);
  if (!url || url.username || url.password) throw new TypeError('Invalid Nominatim endpoint');
}

function toReverseRecord(answer: unknown): ReverseGeocodeRecord {
  const result = nominatimToGoogleResult(answer);
  if (!result) throw new Error('Invalid reverse geocoding result');
  const { address } = v.parse(NominatimAddress, answer);
  const first = (...keys: string[]) =>
    cleanLabels(
      keys.map((key) => address[key]),
      1,
    )[0]?.slice(0, 90) ?? null;
  return {
    formattedAddress: result.formatted_address,
    locality: first('city', 'town', 'village', 'municipality', 'hamlet', 'county'),
    region: first('state', 'region', 'county'),
    country: first('country'),
    types: result.types,
    labels: cleanLabels([result.formatted_address], 1),
    streetLabels: cleanLabels([address.road, address.pedestrian], 1),
  };
}
