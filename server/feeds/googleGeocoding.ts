import * as v from 'valibot';
import { type GeocodeAnswer, isValidPoint, parseBias } from '../../contract/places.ts';
import { HttpError } from '../http/httpError.ts';
import { readSearchText } from '../http/query.ts';
import { busyPause } from '../upstream/refusals.ts';
import { MINUTE_MS } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import { createDailyAllowance } from './dailyAllowance.ts';
import type { Feed } from './feed.ts';
import { explainRefusedGoogleKey, googleCallsPerDay } from './googleKey.ts';

/** The page gives up after four seconds. */
const TIME_LIMIT_MS = 3_500;

const Answer = v.object({ status: v.string(), results: v.fallback(v.array(v.unknown()), []) });

/** Asks Google's geocoder for the page, whose own key it refuses when that is restricted to websites. */
export const googleGeocoding: Feed = (services) => {
  const { settings, upstream } = services;
  const key = settings.keys.GOOGLE_MAPS_SERVER_API_KEY;
  const spendCall = createDailyAllowance(services, {
    record: 'google-geocoding-calls',
    limit: googleCallsPerDay(settings),
    refusal: "Today's calls of Google's geocoder are used up.",
  });

  function ask(question: Record<string, string>) {
    const query = new URLSearchParams({ ...question, language: 'en' });
    return upstream.share({
      key: `google-geocoding ${query}`,
      freshMs: 10 * MINUTE_MS,
      timeLimitMs: TIME_LIMIT_MS,
      make: (signal) =>
        spendCall(async () => {
          const url = `${settings.addresses.googleGeocoding}/json?${query}&key=${encodeURIComponent(key!)}`;
          const answer = await upstream.fetch({ url, pauseAfter: busyPause, signal });
          const { status, results } = v.parse(Answer, answer.json());
          if (status === 'OK' || status === 'ZERO_RESULTS') return { status, results } as GeocodeAnswer;
          // Google refuses with status 200.
          const refusal = { status: status === 'REQUEST_DENIED' ? 403 : 503 };
          throw new UpstreamError('refused', `Google's geocoder answers "${status}".`, refusal);
        }),
    });
  }

  return [
    {
      method: 'GET',
      path: '/api/google/geocode',
      async handle(request) {
        if (!key || !settings.addresses.googleGeocoding)
          throw new HttpError(503, "Google's geocoder needs a GOOGLE_MAPS_SERVER_API_KEY.");
        const asked = new URL(request.url).searchParams;
        const { value } = await ask(readQuestion(asked)).catch(explainRefusedGoogleKey);
        return Response.json(value);
      },
    },
  ];
};

/** In Google's own words. */
function readQuestion(asked: URLSearchParams): Record<string, string> {
  const latlng = asked.get('latlng');
  if (latlng) {
    const [lat, lon] = latlng.split(',').map(Number.parseFloat);
    if (!isValidPoint(lat, lon)) throw new HttpError(400, '"latlng" must be a latitude and a longitude.');
    return { latlng: `${lat},${lon}` };
  }
  const bounds = asked.get('bounds');
  return { address: readSearchText(asked, 'address'), ...(bounds && parseBias(bounds) && { bounds }) };
}
