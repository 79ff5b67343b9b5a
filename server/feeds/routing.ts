import * as v from 'valibot';
import { isValidPoint, ROUTE_PROFILES, type RouteAnswer } from '../../contract/places.ts';
import { HttpError } from '../http/httpError.ts';
import { OsrmStep, wordSteps } from '../places/routeSteps.ts';
import { HOUR_MS, STALE_MS } from '../upstream/upstream.ts';
import type { Feed } from './feed.ts';

const MAX_STEPS = 500;

/** A way through 2 to 12 points by car, by bike or on foot, from OSRM. */
export const routing: Feed = ({ settings, upstream }) => [
  {
    method: 'GET',
    path: '/api/route',
    timeLimitMs: 12_500,
    async handle(request) {
      const query = new URL(request.url).searchParams;
      const profile = ROUTE_PROFILES.find((name) => name === query.get('profile'));
      if (!profile) throw new HttpError(400, '"profile" must be car, foot or bike.');
      const coords = readCoords(query.get('coords') ?? '');
      const withSteps = query.get('steps') === '1';
      if (!settings.addresses.osrm) throw new HttpError(503, 'Routing is switched off.');
      // Each profile has its own server, which ignores the word "driving".
      const path = `routed-${profile}/route/v1/driving/${coords}`;
      const { value } = await upstream.get({
        url: `${settings.addresses.osrm}/${path}?overview=full&geometries=geojson&steps=${withSteps}&generate_hints=false`,
        accept: [400],
        timeLimitMs: 12_000,
        freshMs: HOUR_MS,
        staleMs: STALE_MS.steady,
        read: (answer) => readRoute(answer.json(), withSteps),
      });
      return Response.json(value);
    },
  },
];

function readCoords(text: string): string {
  const points = text
    .split(';')
    .map((pair) => pair.split(',').map((part) => (part.trim() ? Number(part) : Number.NaN)));
  const isValid = points.every((point) => point.length === 2 && isValidPoint(point[1], point[0]));
  if (!isValid || points.length < 2 || points.length > 12) {
    throw new HttpError(400, '"coords" must be 2 to 12 pairs of longitude and latitude.');
  }
  return points.map((point) => point.map((degrees) => degrees.toFixed(6)).join()).join(';');
}

const Answer = v.variant('code', [
  v.object({ code: v.picklist(['NoRoute', 'NoSegment']) }),
  v.object({
    code: v.literal('Ok'),
    routes: v.tuple([
      v.object({
        distance: v.number(),
        duration: v.number(),
        geometry: v.object({ coordinates: v.pipe(v.array(v.tuple([v.number(), v.number()])), v.minLength(2)) }),
        legs: v.optional(v.array(v.object({ steps: v.optional(v.array(OsrmStep), []) })), []),
      }),
    ]),
  }),
]);

function readRoute(json: unknown, withSteps: boolean): RouteAnswer {
  const answer = v.parse(Answer, json);
  if (answer.code !== 'Ok') return { ok: false, error: 'no route found' };
  const [{ geometry, distance, duration, legs }] = answer.routes;
  const route = { ok: true, geometry: geometry.coordinates, distanceM: distance, durationS: duration } as const;
  if (!withSteps) return route;
  const steps = wordSteps(legs.map((leg) => leg.steps));
  return { ...route, steps: steps.slice(0, MAX_STEPS), stepsTruncated: steps.length > MAX_STEPS };
}
