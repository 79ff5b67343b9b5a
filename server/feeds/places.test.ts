import { expect, test, vi } from 'vitest';
import { serveFeed } from '../testing/serveFeed.ts';
import { geocode } from './geocode.ts';
import { googleGeocoding } from './googleGeocoding.ts';
import { googlePlaces } from './googlePlaces.ts';
import { routing } from './routing.ts';

function serve(answer: () => Response, env: Record<string, string> = {}) {
  const fetchImpl = vi.fn<typeof fetch>(async () => answer());
  const call = serveFeed([geocode, googleGeocoding, googlePlaces, routing], { fetchImpl, env });
  return { fetchImpl, call, json: async (path: string) => (await call(path)).json() };
}

test('geocodes into the shape of Google, and tells a miss from a refusal page', async () => {
  const city = {
    lat: '50',
    lon: '8',
    name: 'Elm',
    display_name: 'Elm, Hesse',
    addresstype: 'city',
    boundingbox: ['49', '51', '7', '9'],
  };
  const { json, fetchImpl } = serve(() => Response.json([city]));
  expect(await json('/api/geocode?q=Elm&bounds=1,170|2,-170')).toMatchObject({
    status: 'OK',
    results: [{ types: ['locality', 'political'], geometry: { bounds: { southwest: { lat: 49, lng: 7 } } } }],
  });
  expect(String(fetchImpl.mock.lastCall![0])).not.toContain('viewbox');
  expect(await serve(() => Response.json([])).json('/api/geocode?q=x')).toEqual({
    status: 'ZERO_RESULTS',
    results: [],
  });
  expect((await serve(() => new Response('<html>blocked')).call('/api/geocode?q=x')).status).toBe(502);
});

test("place searches need a key, share a call within 100 m, and stop at the day's ceiling", async () => {
  const path = (lat: number) => `/api/google/nearby-places?lat=${lat}&lon=8&radiusM=500`;
  const places = [
    { id: 'broken' },
    { id: 'a', displayName: { text: 'Mill' }, location: { latitude: 50.001, longitude: 8 } },
  ];
  expect(await serve(Response.error).json(path(50))).toEqual({ configured: false, places: [] });
  const { json, call } = serve(() => Response.json({ places }), {
    GOOGLE_MAPS_API_KEY: 'key',
    ZLM_GOOGLE_PLACES_PER_DAY: '1',
  });
  expect(await json(path(50))).toMatchObject({ places: [{ name: 'Mill', distanceM: 111, viewport: null }] });
  expect(await json(path(50.0004))).toMatchObject({ places: [{ distanceM: 67 }] });
  expect((await call(path(51))).status).toBe(429);
});

test('a refused call costs nothing of the day', async () => {
  const answers = [new Response('', { status: 400 }), new Response('', { status: 403 }), Response.json({})];
  const { call } = serve(() => answers.shift()!, { GOOGLE_MAPS_API_KEY: 'key', ZLM_GOOGLE_PLACES_PER_DAY: '1' });
  const ask = (lat: number) => call(`/api/google/nearby-places?lat=${lat}&lon=8&radiusM=500`);
  expect((await ask(50)).status).toBe(502);
  expect(await (await ask(51)).text()).toContain('GOOGLE_MAPS_SERVER_API_KEY');
  expect([(await ask(52)).status, (await ask(53)).status]).toEqual([200, 429]);
});

test("asks Google's geocoder with the server's own key, and a refusal costs nothing of the day", async () => {
  const found = { status: 'OK', results: [{ formatted_address: 'Elm' }] };
  const answers = [{ status: 'REQUEST_DENIED', results: [] }, found];
  const { call, json, fetchImpl } = serve(() => Response.json(answers.shift()), {
    GOOGLE_MAPS_SERVER_API_KEY: 'own',
    ZLM_GOOGLE_PLACES_PER_DAY: '1',
  });
  expect(await (await call('/api/google/geocode?address=Elm')).text()).toContain('GOOGLE_MAPS_SERVER_API_KEY');
  expect(await json('/api/google/geocode?latlng=1.5,-2')).toEqual(found);
  expect(String(fetchImpl.mock.lastCall![0])).toMatch(/latlng=1.5%2C-2&.*key=own/);
  expect((await call('/api/google/geocode?latlng=3,4')).status).toBe(429);
  expect((await call('/api/google/geocode?latlng=91,4')).status).toBe(400);
});

test('words the turns of a route, and answers "no route found" for no way through', async () => {
  const step = (maneuver: object, name: string) => ({
    distance: 5,
    duration: 1,
    name,
    maneuver: { location: [8, 50], ...maneuver },
  });
  const steps = [
    step({ type: 'depart', modifier: 'left', bearing_after: 350 }, 'Elm Road'),
    step({ type: 'turn', modifier: 'slight left' }, ''),
    step({ type: 'roundabout', exit: 2 }, 'Oak Way;B 3'),
    step({ type: 'arrive' }, ''),
  ];
  const routes = [
    {
      distance: 15,
      duration: 3,
      geometry: {
        coordinates: [
          [8, 50],
          [9, 50],
        ],
      },
      legs: [{ steps }],
    },
  ];
  const path = '/api/route?profile=bike&coords=8,50;9,50&steps=1';
  const { json, call, fetchImpl } = serve(() => Response.json({ code: 'Ok', routes }));
  const sentences = [
    'Start towards the north along Elm Road',
    'Bear left',
    'At the roundabout take the 2nd exit into Oak Way',
    'Destination reached',
  ];
  expect(await json(path)).toMatchObject({ ok: true, steps: sentences.map((instruction) => ({ instruction })) });
  expect(String(fetchImpl.mock.lastCall![0])).toContain('/routed-bike/');
  expect((await call('/api/route?profile=car&coords=8,50;../x')).status).toBe(400);
  expect(await serve(() => Response.json({ code: 'NoRoute' }, { status: 400 })).json(path)).toEqual({
    ok: false,
    error: 'no route found',
  });
});
