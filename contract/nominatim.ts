/** Nominatim's answers in the shape of Google's geocoder; the server and the page read them alike. */

import * as v from 'valibot';
import { type GeocodeResult, isValidPoint, parseBias } from './places.ts';

const TYPE_ROWS: readonly (readonly [words: string, types: readonly string[]])[] = [
  ['country nation', ['country', 'political']],
  ['state province region', ['administrative_area_level_1', 'political']],
  ['county district', ['administrative_area_level_2', 'political']],
  ['municipality city town village hamlet', ['locality', 'political']],
  ['suburb neighbourhood neighborhood quarter', ['neighborhood', 'political']],
  ['postcode', ['postal_code']],
  ['road highway', ['route']],
  ['peak mountain_range wood forest island', ['natural_feature']],
  ['park', ['park']],
  ['nature_reserve', ['park', 'natural_feature']],
  ['aerodrome airport', ['airport']],
  ['university', ['university']],
  ['stadium', ['stadium']],
];
const NOMINATIM_TYPE_TABLE = new Map(
  TYPE_ROWS.flatMap(([words, types]) => words.split(' ').map((word) => [word, types] as const)),
);
const CLASS_TYPES = new Map([
  ['highway', ['route']],
  ['leisure', ['park']],
  ['natural', ['natural_feature']],
  ['aeroway', ['airport']],
]);

const Text = v.fallback(v.pipe(v.string(), v.trim()), '');
const Degrees = v.pipe(v.union([v.number(), v.pipe(v.string(), v.trim(), v.nonEmpty())]), v.transform(Number));
const Item = v.object({
  lat: Degrees,
  lon: Degrees,
  display_name: Text,
  name: Text,
  addresstype: Text,
  type: Text,
  class: Text,
  category: Text,
  boundingbox: v.fallback(v.nullable(v.strictTuple([Degrees, Degrees, Degrees, Degrees])), null),
});

/** The query of a search for one result, which prefers the box of the bias. */
export function nominatimSearchQuery(text: string, bias?: string | null): Record<string, string> {
  const box = parseBias(bias);
  const isUsable = box && box.south < box.north && box.west <= box.east;
  const preference = isUsable && { viewbox: [box.west, box.north, box.east, box.south].join(), bounded: '0' };
  return { q: text, limit: '1', ...preference };
}

/** The first result of a search; null for a miss. Throws for anything that is no search answer. */
export function readNominatimSearch(answer: unknown): GeocodeResult | null {
  if (!Array.isArray(answer)) throw new Error('Invalid geocoding response');
  if (answer.length === 0) return null;
  const result = nominatimToGoogleResult(answer[0]);
  if (!result) throw new Error('Invalid geocoding result');
  return result;
}

export function nominatimToGoogleResult(given: unknown): GeocodeResult | null {
  const parsed = v.safeParse(Item, given);
  if (!parsed.success) return null;
  const { lat, lon, name, display_name, addresstype, type, category, boundingbox } = parsed.output;
  if (!isValidPoint(lat, lon) || !(display_name || name)) return null;
  const types = NOMINATIM_TYPE_TABLE.get(addresstype.toLowerCase()) ??
    NOMINATIM_TYPE_TABLE.get(type.toLowerCase()) ??
    CLASS_TYPES.get(parsed.output.class || category) ?? ['point_of_interest', 'establishment'];
  const [south, north, west, east] = boundingbox ?? [];
  const hasBox = isValidPoint(south, west) && isValidPoint(north, east) && south! <= north!;
  const bounds = { southwest: { lat: south!, lng: west! }, northeast: { lat: north!, lng: east! } };
  return {
    geometry: { location: { lat, lng: lon }, ...(hasBox && { bounds, viewport: bounds }) },
    formatted_address: display_name || name,
    types,
    address_components: name ? [{ long_name: name, short_name: name, types }] : [],
  };
}
