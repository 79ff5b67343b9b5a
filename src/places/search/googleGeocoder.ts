/** Readers of Google's geocoding answers. Our own server answers in the same shape. */

import * as v from 'valibot';
import { isValidPoint } from '../../../contract/places.ts';
import { goodRows } from '../../app/sources/fetchJson.ts';
import {
  cleanLabels,
  type GeocodeOptions,
  type Geocoder,
  NOT_FOUND,
  type Place,
  type ReverseGeocodeRecord,
  UNANSWERED,
  unlessFailed,
} from './place.ts';

const MAX_LABELS = 12;

const Corner = v.object({ lat: v.number(), lng: v.number() });
const Box = v.fallback(v.nullable(v.object({ southwest: Corner, northeast: Corner })), null);
const Types = v.fallback(v.array(v.string()), []);
const Address = v.object({
  formatted_address: v.fallback(v.string(), ''),
  types: Types,
  address_components: v.fallback(goodRows(v.object({ long_name: v.string(), types: Types })), []),
});
const Result = v.object({ ...Address.entries, geometry: v.object({ location: Corner, bounds: Box, viewport: Box }) });
const Answer = v.object({ status: v.string(), results: v.array(v.unknown()), error_message: v.optional(v.string()) });

export interface GoogleFormatOptions {
  /** Undefined when the service can't be asked, for want of a key. */
  request(text: string, options: GeocodeOptions): Promise<Response | undefined>;
}

export function createGoogleFormatGeocoder({ request }: GoogleFormatOptions): Geocoder {
  return {
    geocode: (text, options = {}) =>
      unlessFailed(options.signal, async () => {
        const response = await request(text, options);
        if (!response) return NOT_FOUND;
        if (!response.ok) return UNANSWERED;
        const { status, results, error_message } = v.parse(Answer, await response.json());
        // Also for a good key that is restricted to websites.
        if (status === 'REQUEST_DENIED') console.warn('[Search] Google finds no places for this key:', error_message);
        if (status === 'ZERO_RESULTS' && results.length === 0) return NOT_FOUND;
        const place = status === 'OK' ? googleResultToPlace(results[0]) : null;
        return { place, answered: place !== null };
      }),
  };
}

export function googleResultToPlace(result: unknown): Place | null {
  const parsed = v.safeParse(Result, result);
  if (!parsed.success) return null;
  const { geometry, types, formatted_address: label, address_components } = parsed.output;
  const { lat, lng } = geometry.location;
  if (!isValidPoint(lat, lng)) return null;
  const ownTypes = types.map((type) => type.toLowerCase()).filter((type) => type !== 'political');
  const own = address_components.find((part) => part.types.some((type) => ownTypes.includes(type.toLowerCase())));
  return { lat, lng, name: own?.long_name ?? '', label, types, viewport: geometry.bounds ?? geometry.viewport };
}

export function readGoogleReverse(answer: unknown): ReverseGeocodeRecord | null {
  const parsed = v.safeParse(v.object({ status: v.literal('OK'), results: goodRows(Address) }), answer);
  const results = parsed.success ? parsed.output.results.slice(0, MAX_LABELS) : [];
  const [best] = results;
  if (!best) return null;
  const part = (type: string) => best.address_components.find(({ types }) => types.includes(type))?.long_name ?? null;
  const streets = results.flatMap((result) => result.address_components).filter(({ types }) => types.includes('route'));
  return {
    formattedAddress: best.formatted_address || null,
    locality: part('locality') ?? part('postal_town') ?? part('administrative_area_level_2'),
    region: part('administrative_area_level_1'),
    country: part('country'),
    types: best.types,
    labels: cleanLabels(
      results.map((result) => result.formatted_address),
      MAX_LABELS,
    ),
    streetLabels: cleanLabels(
      streets.map((street) => street.long_name),
      MAX_LABELS,
    ),
  };
}
