import * as v from 'valibot';
import { wrapLongitude } from '../../../contract/geo.ts';
import { isValidPoint, parseBias } from '../../../contract/places.ts';
import { outsideAddress } from '../../app/clientEnvironment.ts';
import { fetchJson } from '../../app/sources/fetchJson.ts';
import { foldName } from '../names.ts';
import { createOutcomeCache } from './geocoderChain.ts';
import { boxAround, type GeocodeOutcome, type Geocoder, NOT_FOUND, type Place, placeBox, withQuery } from './place.ts';

const TIMEOUT_MS = 6_000;

const PHOTON_TAG_TYPES: Readonly<Record<string, string>> = {
  'leisure=park': 'park',
  'leisure=nature_reserve': 'park',
  'leisure=garden': 'park',
  'leisure=stadium': 'stadium',
  'boundary=national_park': 'park',
  'boundary=protected_area': 'park',
  'tourism=zoo': 'zoo',
  'tourism=theme_park': 'amusement_park',
  'amenity=university': 'university',
  'amenity=college': 'university',
  'amenity=grave_yard': 'cemetery',
  'landuse=cemetery': 'cemetery',
  'landuse=forest': 'natural_feature',
  'aeroway=aerodrome': 'airport',
  'shop=mall': 'shopping_mall',
  'place=region': 'natural_feature',
  'place=sea': 'water',
  'place=ocean': 'water',
  'natural=bay': 'natural_feature water',
  'natural=water': 'natural_feature water',
  'place=suburb': 'sublocality',
  'place=neighbourhood': 'sublocality',
  'place=quarter': 'sublocality',
  'place=borough': 'sublocality',
  'place=square': '',
};
const PHOTON_KEY_TYPES: Readonly<Record<string, string>> = {
  natural: 'natural_feature',
  water: 'natural_feature',
  waterway: 'natural_feature',
  landuse: 'natural_feature',
  highway: 'route',
};
const PHOTON_PLACE_TYPES: Readonly<Record<string, string>> = {
  country: 'country',
  state: 'administrative_area_level_1',
  county: 'administrative_area_level_2',
  city: 'locality',
  district: 'sublocality',
  locality: 'locality',
  street: 'route',
  island: 'island',
  archipelago: 'island',
};

/** How far these reach from their middle, roughly. The map often knows only a point of them. */
const PHOTON_TAG_REACH_DEG: Readonly<Record<string, number>> = {
  'place=ocean': 40,
  'place=sea': 6,
  'place=region': 1,
  'place=archipelago': 1,
  'natural=desert': 4,
  'natural=mountain_range': 2,
};

const Text = v.fallback(v.pipe(v.string(), v.trim()), '');
const Feature = v.object({
  geometry: v.object({
    type: v.literal('Point'),
    coordinates: v.pipe(
      v.tuple([v.number(), v.number()]),
      v.check(([lon, lat]) => isValidPoint(lat, lon)),
    ),
  }),
  properties: v.object({
    ...v.entriesFromList(['name', 'street', 'housenumber', 'district', 'city', 'state', 'country'], Text),
    ...v.entriesFromList(['osm_key', 'osm_value', 'type'], Text),
    extent: v.fallback(v.nullable(v.tuple([v.number(), v.number(), v.number(), v.number()])), null),
  }),
});
const Answer = v.object({ features: v.array(v.pipe(Feature, v.transform(toPlace))) });

export interface PhotonOptions {
  fetchImpl?: typeof fetch;
}

/** Near the view only a place of that very name counts; otherwise the best one anywhere. */
export function createPhotonGeocoder({ fetchImpl }: PhotonOptions = {}): Geocoder {
  const cache = createOutcomeCache();

  /** Null when the request failed. */
  async function ask(query: Record<string, string>, signal?: AbortSignal | null): Promise<Place[] | null> {
    const url = withQuery(`${outsideAddress('photon')}/api/`, query);
    try {
      const options = { label: 'Photon', schema: Answer, timeoutMs: TIMEOUT_MS, fetchImpl, signal };
      return (await fetchJson(url, options)).data.features.map(preferCity);
    } catch {
      signal?.throwIfAborted();
      return null;
    }
  }

  async function search(q: string, bias?: string | null, signal?: AbortSignal | null): Promise<GeocodeOutcome> {
    const centre = centreOf(bias);
    const near = centre ? await ask({ q, limit: '5', ...centre }, signal) : [];
    const nearPlace = near?.find((place) => startsWithName(place, foldName(q)));
    if (nearPlace) return { place: nearPlace, answered: true };

    const anywhere = await ask({ q, limit: '5' }, signal);
    const head = foldName(q.split(',', 1)[0]!);
    const place =
      anywhere?.find((each) => startsWithName(each, head)) ??
      anywhere?.find((each) => head && foldName(each.name).includes(head)) ??
      anywhere?.[0] ??
      null;
    return { place, answered: place !== null || (near !== null && anywhere !== null) };
  }

  return {
    async geocode(query, { bias, signal } = {}) {
      signal?.throwIfAborted();
      const text = query.trim();
      if (!text) return NOT_FOUND;
      const key = `${bias ?? ''}\n${text}`;
      return cache.get(key) ?? cache.keep(key, await search(text, bias, signal));
    },
  };
}

function centreOf(bias: string | null | undefined): { lat: string; lon: string } | null {
  const box = parseBias(bias);
  if (!box) return null;
  const east = box.east < box.west ? box.east + 360 : box.east;
  const round = (degrees: number) => String(Number(degrees.toFixed(4)));
  return { lat: round((box.south + box.north) / 2), lon: round(wrapLongitude((box.west + east) / 2)) };
}

/** Photon lists some cities twice, first as a "district" with the same box, which would be shown from 250 m. */
function preferCity(place: Place, _index: number, all: readonly Place[]): Place {
  if (!place.viewport || !place.types.includes('sublocality')) return place;
  const identity = ({ name, viewport }: Place) => JSON.stringify([name, viewport]);
  return all.find((other) => other.types.includes('locality') && identity(other) === identity(place)) ?? place;
}

function startsWithName({ name }: Place, folded: string): boolean {
  return folded !== '' && `${foldName(name)} `.startsWith(`${folded} `);
}

function toPlace({ geometry, properties }: v.InferOutput<typeof Feature>): Place {
  const { street, housenumber, district, city, state, country, osm_key, osm_value, extent } = properties;
  // A house seldom has a name of its own.
  const name = properties.name || `${street} ${housenumber}`.trim();
  const [lng, lat] = geometry.coordinates;
  const tag = `${osm_key}=${osm_value}`;
  const type =
    PHOTON_TAG_TYPES[tag] ??
    PHOTON_KEY_TYPES[osm_key] ??
    PHOTON_PLACE_TYPES[properties.type] ??
    PHOTON_PLACE_TYPES[osm_value];
  const reachDeg = PHOTON_TAG_REACH_DEG[tag];
  const viewport = (extent && toViewport(extent)) ?? (reachDeg ? boxAround(lat, lng, reachDeg) : null);
  const label = [...new Set([name, district, city, state, country])].filter(Boolean).join(', ');
  return { lat, lng, name, label, types: type ? type.split(' ') : [], viewport };
}

function toViewport([west, lat1, east, lat2]: readonly [number, number, number, number]): Place['viewport'] {
  if (west > east || !isValidPoint(lat1, west) || !isValidPoint(lat2, east)) return null;
  return placeBox(Math.min(lat1, lat2), west, Math.max(lat1, lat2), east);
}
