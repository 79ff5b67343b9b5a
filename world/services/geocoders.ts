/** Four services that find places by name or by position, all from the same gazetteer. */

import { askEarth } from '../drawing/earthPainter.ts';
import type { Entry } from '../earth/gazetteer.ts';
import { refuseKey } from '../providerKey.ts';
import type { WorldService } from '../service.ts';

/** Each kind in the words of OpenStreetMap (key, value), Photon, Nominatim and Google. */
const KINDS: Record<
  Entry['kind'],
  readonly [key: string, value: string, photon: string, nominatim: string, google: string]
> = {
  country: ['place', 'country', 'country', 'country', 'country'],
  state: ['place', 'state', 'state', 'state', 'administrative_area_level_1'],
  county: ['place', 'county', 'county', 'county', 'administrative_area_level_2'],
  city: ['place', 'city', 'city', 'city', 'locality'],
  street: ['highway', 'residential', 'street', 'road', 'route'],
  park: ['leisure', 'park', 'other', 'park', 'park'],
  range: ['natural', 'mountain_range', 'other', 'mountain_range', 'natural_feature'],
  desert: ['natural', 'desert', 'other', 'desert', 'natural_feature'],
  island: ['place', 'island', 'other', 'island', 'natural_feature'],
  river: ['waterway', 'river', 'other', 'river', 'natural_feature'],
  sea: ['place', 'sea', 'other', 'sea', 'natural_feature'],
  ocean: ['place', 'ocean', 'other', 'ocean', 'natural_feature'],
  peak: ['natural', 'peak', 'other', 'peak', 'natural_feature'],
  house: ['building', 'yes', 'house', 'building', 'point_of_interest'],
};

export const photon: WorldService = {
  name: 'photon',
  settings: { ZLM_PHOTON_URL: '' },
  async handle(request, path) {
    const query = new URL(request.url).searchParams;
    if (!/^\/api\/?$/.test(path) || !query.get('q'))
      return Response.json({ message: "missing search term 'q'" }, { status: 400 });
    const near = query.has('lat') ? { lat: Number(query.get('lat')), lon: Number(query.get('lon')) } : undefined;
    const features = (await askEarth('findByName', { text: query.get('q')!, near })).map(
      ({ name, kind, city, country, lat, lon, box }) => {
        const [osm_key, osm_value, type] = KINDS[kind];
        // OpenStreetMap knows most seas as mere points.
        const isPoint = !box || kind === 'sea' || kind === 'ocean';
        const extent = isPoint ? undefined : [box.west, box.north, box.east, box.south];
        return {
          type: 'Feature',
          geometry: { type: 'Point', coordinates: [lon, lat] },
          properties: { osm_key, osm_value, type, name, city, country, extent },
        };
      },
    );
    return Response.json({ type: 'FeatureCollection', features });
  },
};

export const nominatim: WorldService = {
  name: 'nominatim',
  settings: { ZLM_NOMINATIM_URL: '' },
  async handle(request, path) {
    const query = new URL(request.url).searchParams;
    if (path === '/search')
      return Response.json((await askEarth('findByName', { text: query.get('q') ?? '' })).map(nominatimItem));
    if (path !== '/reverse') return new Response(null, { status: 404 });
    const entry = await entryAt(Number(query.get('lat')), Number(query.get('lon')));
    return Response.json(entry ? nominatimItem(entry) : { error: 'Unable to geocode' });
  },
};

export const googleGeocoding: WorldService = {
  name: 'google-geocoding',
  settings: { ZLM_GOOGLE_GEOCODING_URL: '' },
  async handle(request) {
    const query = new URL(request.url).searchParams;
    const refusal = refuseKey(query.get('key'), { status: 200, body: { status: 'REQUEST_DENIED', results: [] } });
    if (refusal) return refusal;
    const [lat, lon] = query.get('latlng')?.split(',').map(Number) ?? [];
    const entries =
      lat === undefined
        ? await askEarth('findByName', { text: query.get('address') ?? '' })
        : [await entryAt(lat, lon!)];
    const results = entries.flatMap((entry) => (entry ? [googleResult(entry)] : []));
    return Response.json({ status: results.length > 0 ? 'OK' : 'ZERO_RESULTS', results });
  },
};

interface PlacesQuestion
  extends Partial<
    Record<
      'locationBias' | 'locationRestriction',
      { circle: { center: { latitude: number; longitude: number }; radius: number } }
    >
  > {
  textQuery?: string;
}

export const googlePlaces: WorldService = {
  name: 'google-places',
  settings: { ZLM_GOOGLE_PLACES_URL: '/v1' },
  async handle(request) {
    const refusal = refuseKey(request.headers.get('x-goog-api-key'), {
      status: 403,
      body: { error: { code: 403, status: 'PERMISSION_DENIED' } },
    });
    if (refusal) return refusal;
    const { textQuery, locationBias, locationRestriction } = (await request.json()) as PlacesQuestion;
    const { center, radius } = (locationBias ?? locationRestriction)!.circle;
    const near = { lat: center.latitude, lon: center.longitude };
    const entries = textQuery
      ? await askEarth('findByName', { text: textQuery, near })
      : (await askEarth('placesAround', { ...near, radiusM: radius })).filter(({ kind }) => kind !== 'street');
    const places = entries.slice(0, 20).map((entry) => {
      const { name, kind, lat, lon, box } = entry;
      return {
        id: `ChIJ${lat.toFixed(5)}_${lon.toFixed(5)}`,
        displayName: { text: name, languageCode: 'en' },
        formattedAddress: addressOf(entry),
        location: { latitude: lat, longitude: lon },
        viewport: box && {
          low: { latitude: box.south, longitude: box.west },
          high: { latitude: box.north, longitude: box.east },
        },
        primaryType: KINDS[kind][4],
        types: [KINDS[kind][4]],
      };
    });
    return Response.json(places.length > 0 ? { places } : {});
  },
};

/** The nearest street, else the town. */
async function entryAt(lat: number, lon: number): Promise<Entry | null> {
  const around = await askEarth('placesAround', { lat, lon, radiusM: 150 });
  return around.find(({ kind }) => kind === 'street') ?? askEarth('townAt', { lat, lon });
}

function addressOf({ name, city, country }: Entry): string {
  return [...new Set([name, city, country])].filter(Boolean).join(', ');
}

function nominatimItem(entry: Entry) {
  const { name, kind, city, country, lat, lon, box } = entry;
  const [category, type, , addresstype] = KINDS[kind];
  const boundingbox = (box ? [box.south, box.north, box.west, box.east] : [lat, lat, lon, lon]).map(String);
  const address = { city, country, [addresstype]: name };
  return {
    lat: String(lat),
    lon: String(lon),
    category,
    type,
    addresstype,
    name,
    display_name: addressOf(entry),
    address,
    boundingbox,
  };
}

function googleResult(entry: Entry) {
  const { name, kind, city, country, lat, lon, box } = entry;
  const types = [KINDS[kind][4]];
  const parts = [
    [name, types[0]],
    [city, 'locality'],
    [country, 'country'],
  ].filter(([text]) => text);
  const viewport = box && {
    southwest: { lat: box.south, lng: box.west },
    northeast: { lat: box.north, lng: box.east },
  };
  return {
    formatted_address: addressOf(entry),
    types,
    address_components: parts.map(([text, type]) => ({ long_name: text, short_name: text, types: [type] })),
    geometry: { location: { lat, lng: lon }, viewport },
  };
}
