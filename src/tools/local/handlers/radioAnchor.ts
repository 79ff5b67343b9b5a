import { CITY_POIS } from '../../../../contract/cityPresets.ts';
import type { LatLon } from '../../../../contract/geo.ts';
import { resolveCityId } from '../aliases.ts';
import { textOf, wordOf } from '../args.ts';
import type { ToolArgs } from '../toolCall.ts';
import type { ToolContext } from '../toolContext.ts';

/** The place near which a station is looked for. */
export interface RadioAnchor extends LatLon {
  readonly label: string;
  /** ISO code, when the place is a whole country. */
  readonly country?: string;
}

const UNITED_STATES: RadioAnchor = { lat: 39.8, lon: -98.6, country: 'US', label: 'United States' };
const RADIO_COUNTRY_ANCHORS = new Map(
  ['us', 'usa', 'united states', 'united states of america'].map((name) => [name, UNITED_STATES]),
);

export function readCoordinatePair({ latitude: lat, longitude: lon }: ToolArgs): { provided: boolean; point?: LatLon } {
  const isValid = typeof lat === 'number' && typeof lon === 'number' && Math.abs(lat) <= 90 && Math.abs(lon) <= 180;
  return { provided: lat !== undefined || lon !== undefined, point: isValid ? { lat, lon } : undefined };
}

export async function resolveRadioAnchor(args: ToolArgs, context: ToolContext): Promise<RadioAnchor | null> {
  const { point } = readCoordinatePair(args);
  if (point) return { ...point, label: `${point.lat.toFixed(3)}, ${point.lon.toFixed(3)}` };
  const query = textOf(args.locationQuery);
  const preset = presetRadioAnchor(query, args.locationId);
  if (preset || !query) return preset;
  const { place } = await context.placeSearch.geocode(query, { signal: context.signal });
  return place && { lat: place.lat, lon: place.lng, label: place.label || query };
}

function presetRadioAnchor(query: string, locationId: unknown): RadioAnchor | null {
  const cityId = resolveCityId(locationId) ?? resolveCityId(query);
  if (!cityId) return RADIO_COUNTRY_ANCHORS.get(wordOf(query)) ?? null;
  const { name, viewBounds } = CITY_POIS[cityId]!;
  const { southwest, northeast } = viewBounds;
  return { lat: (southwest.lat + northeast.lat) / 2, lon: (southwest.lng + northeast.lng) / 2, label: name };
}
