import { AIRCRAFT_AGGREGATOR, type MilitaryAircraft } from '../../contract/flights.ts';
import { HttpError } from '../http/httpError.ts';
import { SECOND_MS } from '../upstream/upstream.ts';
import { militaryAircraft, traceOf } from './adsbLol.ts';
import type { Feed } from './feed.ts';

/** Military aircraft worldwide, as far as they let themselves be heard. */
export const military: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/military',
    async handle() {
      const { value, stale } = await militaryAircraft(services);
      const ageMs = Math.max(0, services.now() - value.takenAt);
      return Response.json({ ac: value.aircraft } satisfies MilitaryAircraft, {
        headers: {
          'x-feed-source': AIRCRAFT_AGGREGATOR,
          'x-feed-age-ms': String(Math.round(ageMs)),
          // A young copy is also served when our own limit of calls is reached, which is no failure.
          ...(stale && ageMs > 45 * SECOND_MS && { 'x-feed-cache': 'STALE' }),
        },
      });
    },
  },
  {
    method: 'GET',
    path: '/api/military/track',
    timeLimitMs: 8 * SECOND_MS,
    async handle(request) {
      const hex = readAddress(new URL(request.url).searchParams.get('hex'));
      const track = await traceOf(services, hex);
      if (!track) throw new HttpError(404, 'Nobody has heard this aircraft today.');
      const { timestamp, trace, lastLegAfter } = track;
      return Response.json({ timestamp, trace: trace.filter(([after]) => after >= lastLegAfter) });
    },
  },
];

/** An aircraft's 24-bit address, which becomes part of other addresses. A tilde marks one that isn't official. */
export function readAddress(text: string | null | undefined): string {
  const address = text?.toLowerCase() ?? '';
  if (/^~?[0-9a-f]{6}$/.test(address)) return address;
  throw new HttpError(400, 'An aircraft address has six hexadecimal digits.');
}
