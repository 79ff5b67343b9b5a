import { expect, onTestFinished, test, vi } from 'vitest';
import { CITY_POIS } from '../../../contract/cityPresets.ts';
import { clientEnvironment } from '../../app/clientEnvironment.ts';
import { testPacks } from '../testing/testPlaces.ts';
import { parseCoordinateText } from './coordinates.ts';
import { createGeocoderChain } from './geocoderChain.ts';
import { buildPresetIndex } from './localGeocoders.ts';
import { NOT_FOUND, placeBox, UNANSWERED } from './place.ts';
import { createPlaceSearch, type PlaceSearchOptions } from './placeSearch.ts';

const photon = (...names: string[]) => ({
  features: names.map((name) => ({
    geometry: { type: 'Point', coordinates: [8, 50] },
    properties: { name, type: 'city', country: 'Germany', extent: [7, 51, 9, 49] },
  })),
});

/** Null from `answer` is a failure of that service. */
function searchOver(answer: (url: URL) => unknown, options: PlaceSearchOptions = {}) {
  const asked: URL[] = [];
  const fetchImpl: typeof fetch = async (address) => {
    asked.push(new URL(String(address), 'http://page'));
    const body = answer(asked.at(-1)!);
    return Response.json(body, { status: body ? 200 : 503 });
  };
  return { asked, search: createPlaceSearch({ fetchImpl, presets: CITY_POIS, packs: testPacks(), ...options }) };
}

test.each([
  ['40.5, -74.5', [40.5, -74.5]],
  ['74.5 W, 40.5 N', [40.5, -74.5]],
  ['S33.9 E151.2', [-33.9, 151.2]],
  ['40.7°n 74°w', [40.7, -74]],
  [`48°51'36.00"N 002°17'24.00"E`, [48.86, 2.29]], // as the HUD writes them
  ['33°54′S, 18°30′E', [-33.9, 18.5]],
  ...['40.7N N74', '91 40', "40°75'N, 3", '1, 2, 3', '-40 S, 3', 'Route 66'].map((text) => [text, null]),
] as [string, number[] | null][])('reads coordinates: %s', (text, expected) => {
  const point = parseCoordinateText(text);
  expect(point && [point.lat, point.lon]).toEqual(expected);
});

test('presets and coordinates ask nobody; an outage is not a miss', async () => {
  const { search, asked } = searchOver(() => null);
  expect(buildPresetIndex(CITY_POIS).size).toBe(57);
  expect((await search.geocode('eiffel tower')).place).toMatchObject({ label: 'Eiffel Tower, Paris', exact: true });
  expect((await search.geocode('0, 180')).place?.viewport?.northeast.lng).toBeCloseTo(-179.985);
  expect(asked).toEqual([]);
  expect(await search.geocode('the Alps')).toEqual(UNANSWERED); // its pack is missing too
  const empty = searchOver(({ host }) => (host === 'page' ? { status: 'ZERO_RESULTS', results: [] } : photon()));
  expect(await empty.search.geocode('xyz')).toEqual(NOT_FOUND);
});

test('a refused Google key falls to Photon, where only the very name counts near the view', async () => {
  const { search, asked } = searchOver(
    ({ searchParams: query }) => {
      if (query.has('key')) return { status: 'REQUEST_DENIED', results: [] };
      return query.has('lat') ? photon('Kölner Hof') : photon('Bad Köln', 'Köln');
    },
    { resolveApiKey: () => 'wrong' },
  );
  const { place } = await search.geocode('koln, germany', { bias: '40,170|50,-160' });
  expect(place).toMatchObject({
    label: 'Köln, Germany',
    types: ['locality'],
    viewport: { southwest: { lat: 49, lng: 7 } },
  });
  expect(asked[1]!.search).toContain('lat=45&lon=-175');
});

test.each([
  ["the server's Google key", undefined],
  ["the page's, when the server's is refused", () => 'key'],
])('finds addresses with %s', async (_, resolveApiKey) => {
  const environment = Object.assign(clientEnvironment(), { hasGoogleGeocoder: true });
  onTestFinished(() => void Object.assign(environment, { hasGoogleGeocoder: false }));
  const street = { long_name: 'Elm Street', types: ['route'] };
  const results = [{ types: ['route'], address_components: [street], geometry: { location: { lat: 1, lng: 2 } } }];
  const { search } = searchOver(
    ({ pathname, searchParams: query }) =>
      (resolveApiKey ? query.has('key') : pathname === '/api/google/geocode') && { status: 'OK', results },
    { resolveApiKey },
  );
  expect((await search.geocode('elm street')).place).toMatchObject({ name: 'Elm Street' });
  expect(await search.reverseGeocode(1, 2)).toMatchObject({ streetLabels: ['Elm Street'] });
});

test('a city that Photon lists first as a district is a city', async () => {
  const [city] = photon('Paris').features;
  const district = { ...city, properties: { ...city!.properties, type: 'district' } };
  const { search } = searchOver(() => ({ features: [district, city] }));
  expect((await search.geocode('Paris, France')).place?.types).toEqual(['locality']);
});

test('a house without a name is called by its street and number', async () => {
  const properties = { street: 'Elm Street', housenumber: '5', city: 'Oakton', type: 'house' };
  const { search } = searchOver(() => ({
    features: [{ geometry: { type: 'Point', coordinates: [2, 1] }, properties }],
  }));
  expect((await search.geocode('5 Elm Street')).place).toMatchObject({ label: 'Elm Street 5, Oakton' });
});

test.each([
  ['place', 'sea', placeBox(29, 12, 41, 24)],
  ['natural', 'desert', placeBox(31, 14, 39, 22)],
  ['natural', 'peak', null],
])('of a %s=%s the map may know only a point, but not a small one', async (osm_key, osm_value, viewport) => {
  const properties = { name: 'Somewhere', osm_key, osm_value, type: 'other' };
  const { search } = searchOver(() => ({
    features: [{ geometry: { type: 'Point', coordinates: [18, 35] }, properties }],
  }));
  expect((await search.geocode('Somewhere')).place).toMatchObject({ viewport });
});

test('keeps a miss for 30 s, gives up on a hanging geocoder, and passes an abort on', async () => {
  let time = 0;
  const geocode = vi.fn(async () => NOT_FOUND);
  const chain = createGeocoderChain({ providers: [{ geocode }], now: () => time, timeoutMs: 50 });
  await chain.geocode('Nowhere');
  await chain.geocode(' nowhere ');
  expect(geocode).toHaveBeenCalledTimes(1);
  time = 30_001;
  geocode.mockReturnValue(new Promise(() => {}));
  expect(await chain.geocode('nowhere')).toEqual(UNANSWERED);
  await expect(chain.geocode('x', { signal: AbortSignal.abort() })).rejects.toMatchObject({ name: 'AbortError' });
});

test('a geocoder that hangs leaves time for the next', async () => {
  const place = { lat: 1, lng: 2, name: 'Oakton', label: 'Oakton', types: [], viewport: null };
  const providers = [
    { geocode: () => new Promise<never>(() => {}) },
    { geocode: async () => ({ place, answered: true }) },
  ];
  const chain = createGeocoderChain({ providers, timeoutMs: 50 });
  expect(await chain.geocode('oakton')).toMatchObject({ place });
});

test("an owner's Nominatim replaces Google in both directions", async () => {
  const item = { lat: '1', lon: '2', display_name: 'Elm, Oakton', address: { town: 'Oakton', road: 'Elm' } };
  const geocoding = { provider: 'nominatim', searchEndpoint: '/search', reverseEndpoint: '/reverse' };
  const { search } = searchOver(({ pathname }) => (pathname === '/search' ? [item] : item), { geocoding });
  expect((await search.geocode('elm')).place).toMatchObject({ lat: 1, lng: 2 });
  expect(await search.reverseGeocode(1, 2)).toMatchObject({ locality: 'Oakton', streetLabels: ['Elm'] });
  expect(() => createPlaceSearch({ geocoding: { ...geocoding, searchEndpoint: '//far/search' } })).toThrow('Invalid');
});

test('the facade asks nobody about invalid arguments, and drops invalid answers', async () => {
  const places = [{ latitude: 1 }, ...Array(25).fill({ latitude: 1, longitude: 2 })];
  const { search, asked } = searchOver(() => ({ places, ok: true, geometry: [[1, 2]], distanceM: 1, durationS: 1 }));
  const ends = [
    [1, 2],
    [3, 4],
  ] as const;
  expect([await search.reverseGeocode(1, 2), await search.route(ends, 'boat'), asked]).toEqual([null, null, []]);
  expect(await search.nearby({ latitude: 1, longitude: 2 })).toEqual(places.slice(1, 21));
  expect(await search.route(ends)).toBeNull();
});
