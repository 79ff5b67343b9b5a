import * as v from 'valibot';
import { haversineKm } from '../../contract/geo.ts';
import type { PlacesAnswer } from '../../contract/places.ts';
import { type Point, readNumber, readPoint, readSearchText } from '../http/query.ts';
import { busyPause } from '../upstream/refusals.ts';
import { MINUTE_MS } from '../upstream/upstream.ts';
import { createDailyAllowance } from './dailyAllowance.ts';
import type { Feed } from './feed.ts';
import { explainRefusedGoogleKey, googleCallsPerDay, googleServerKey } from './googleKey.ts';

const FIELDS = ['id', 'displayName', 'formattedAddress', 'location', 'viewport', 'primaryType', 'types'];
/** The page gives up after five seconds. */
const TIME_LIMIT_MS = 4_500;

/** Places by name or around a point. Calls cost money, and Google's terms forbid keeping the answers on disk. */
export const googlePlaces: Feed = (services) => {
  const { settings, upstream } = services;
  const key = googleServerKey(settings);
  const spendCall = createDailyAllowance(services, {
    record: 'google-places-calls',
    limit: googleCallsPerDay(settings),
    refusal: "Today's place searches are used up.",
  });

  async function search(method: string, question: object, from: Point, limit: number): Promise<Response> {
    const base = settings.addresses.googlePlaces;
    if (!key || !base) return Response.json({ configured: false, places: [] } satisfies PlacesAnswer);
    const body = JSON.stringify({ languageCode: 'en', ...question });
    const { value } = await upstream
      .share({
        key: `google-places ${method} ${body}`,
        freshMs: 10 * MINUTE_MS,
        timeLimitMs: TIME_LIMIT_MS,
        async make(signal) {
          const answer = await spendCall(() =>
            upstream.fetch({
              url: `${base}/places:${method}`,
              headers: {
                'content-type': 'application/json',
                'x-goog-api-key': key,
                'x-goog-fieldmask': FIELDS.map((field) => `places.${field}`).join(),
              },
              body,
              pauseAfter: busyPause,
              signal,
            }),
          );
          return v.parse(Found, answer.json()).places.flatMap(readPlace);
        },
      })
      .catch(explainRefusedGoogleKey);
    const places = value.slice(0, limit).map((place) => ({
      ...place,
      distanceM: Math.round(1000 * haversineKm(from.lat, from.lon, place.latitude, place.longitude)),
    }));
    return Response.json({ configured: true, places } satisfies PlacesAnswer);
  }

  return [
    {
      method: 'GET',
      path: '/api/google/text-search',
      handle(request) {
        const query = new URL(request.url).searchParams;
        const point = readPoint(query);
        const locationBias = circle(point, readNumber(query, 'radiusM', 500, 50_000));
        return search('searchText', { textQuery: readSearchText(query), pageSize: 5, locationBias }, point, 5);
      },
    },
    {
      method: 'GET',
      path: '/api/google/nearby-places',
      handle(request) {
        const query = new URL(request.url).searchParams;
        const point = readPoint(query);
        const locationRestriction = circle(point, readNumber(query, 'radiusM', 10, 5_000));
        return search(
          'searchNearby',
          { maxResultCount: 20, rankPreference: 'POPULARITY', locationRestriction },
          point,
          20,
        );
      },
    },
  ];
};

/** Points within about 100 m share one call, unless the circle is so small that it would miss the point. */
function circle({ lat, lon }: Point, radius: number) {
  const round = (degrees: number) => Number(degrees.toFixed(radius < 250 ? 5 : 3));
  return { circle: { center: { latitude: round(lat), longitude: round(lon) }, radius } };
}

// Without hits the answer is `{}`.
const Found = v.object({ places: v.optional(v.array(v.unknown()), []) });
const Corner = v.object({ latitude: v.number(), longitude: v.number() });
const Place = v.object({
  id: v.string(),
  displayName: v.object({ text: v.string() }),
  formattedAddress: v.fallback(v.string(), ''),
  location: Corner,
  viewport: v.fallback(v.nullable(v.object({ low: Corner, high: Corner })), null),
  primaryType: v.fallback(v.nullable(v.string()), null),
  types: v.fallback(v.array(v.string()), []),
});

function readPlace(row: unknown) {
  const parsed = v.safeParse(Place, row);
  if (!parsed.success) return [];
  const { displayName, formattedAddress, location, ...rest } = parsed.output;
  return [{ ...rest, ...location, name: displayName.text, address: formattedAddress }];
}
