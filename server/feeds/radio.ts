import * as v from 'valibot';
import { RADIO_MAX_AGE_MS, type RadioDirectoryResponse, RadioStationId } from '../../contract/radio.ts';
import { HttpError } from '../http/httpError.ts';
import { packedResponse, packJson } from '../http/packedJson.ts';
import { HOUR_MS, type Keeping, MINUTE_MS, SECOND_MS } from '../upstream/upstream.ts';
import type { Feed, FeedServices } from './feed.ts';
import { readStations } from './radioRows.ts';

const SEARCH = 'has_geo_info=true&is_https=true&hidebroken=true&order=clickcount&reverse=true&limit=6000';

/** The stations of the Radio Browser directory. Their sound never passes through here. */
export const radio: Feed = ({ settings, upstream, now }) => [
  {
    method: 'GET',
    path: '/api/radio/stations',
    timeLimitMs: 28 * SECOND_MS,
    async handle(request) {
      if (!settings.addresses.radioBrowser) throw new HttpError(503, 'This server has no radio directory.');
      const { value, fetchedAt, stale } = await findStations({ settings, upstream, now });
      // The time of the fetch serves as the generation: it only rises, and is kept on disk with the answer.
      const generation = { acceptedGeneration: Math.floor(fetchedAt), catalogInstance: 'radio-browser' };
      const updatedAt = new Date(fetchedAt).toISOString();
      const fields = { updatedAt, stale, degraded: false, ...generation };
      return packedResponse(request, value, { fields: fields satisfies Omit<RadioDirectoryResponse, 'stations'> });
    },
  },
  {
    method: 'POST',
    path: '/api/radio/click/:id',
    handle(_, { segments: { id } }) {
      if (!v.is(RadioStationId, id)) throw new HttpError(400, 'Invalid radio station id');
      // The directory's makers ask to be told of every play. Nobody waits for that.
      if (settings.addresses.radioBrowser) {
        const url = `${settings.addresses.radioBrowser}/json/url/${id.toLowerCase()}`;
        upstream.get({ url, freshMs: MINUTE_MS, failureMs: MINUTE_MS, read: () => null }).catch(() => {});
      }
      return new Response(null, { status: 204 });
    },
  },
];

/** The directory's servers come and go, and the failure of one says nothing about the others. */
async function findStations({ settings, upstream, now }: Pick<FeedServices, 'settings' | 'upstream' | 'now'>) {
  const startedAt = now();
  const ask = (address: string, limits: Pick<Keeping, 'failureMs' | 'patienceMs'> & { timeLimitMs: number }) =>
    upstream.get({
      key: 'radio stations',
      url: `${address}/json/stations/search?${SEARCH}`,
      maxBytes: 32 * 1024 ** 2,
      freshMs: 6 * HOUR_MS,
      staleMs: RADIO_MAX_AGE_MS - HOUR_MS,
      disk: true,
      read: ({ bytes }) => packJson({ stations: readStations(bytes) }),
      ...limits,
    });
  const usual = ask(settings.addresses.radioBrowser, { timeLimitMs: 20 * SECOND_MS, patienceMs: 20 * SECOND_MS });
  const found = await usual.catch(() => null);
  if (found && !found.stale) return found;
  // Ends before the route's time limit. Whoever waits longer than 12 seconds takes the old list, if there is one.
  const patienceMs = Math.min(startedAt + 27 * SECOND_MS - now(), found ? 12 * SECOND_MS : Infinity);
  // Without `failureMs: 0`, this call would be answered by the first one's failure.
  const limits = { timeLimitMs: 27 * SECOND_MS, patienceMs, failureMs: 0 };
  return ask(settings.addresses.anyRadioBrowser, limits).catch(() => usual);
}
