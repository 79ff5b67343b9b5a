import { nominatimSearchQuery, readNominatimSearch } from '../../contract/nominatim.ts';
import type { GeocodeAnswer } from '../../contract/places.ts';
import { HttpError } from '../http/httpError.ts';
import { readSearchText } from '../http/query.ts';
import { DAY_MS, STALE_MS } from '../upstream/upstream.ts';
import type { Feed } from './feed.ts';

/** Finds one place for a text through Nominatim. The page asks here last, after Google and Photon. */
export const geocode: Feed = ({ settings, upstream }) => [
  {
    method: 'GET',
    path: '/api/geocode',
    async handle(request) {
      const asked = new URL(request.url).searchParams;
      const search = nominatimSearchQuery(readSearchText(asked).toLowerCase(), asked.get('bounds'));
      if (!settings.addresses.nominatim) throw new HttpError(503, 'The geocoder is switched off.');
      const query = new URLSearchParams({ format: 'jsonv2', addressdetails: '1', 'accept-language': 'en', ...search });
      const { value: result } = await upstream.get({
        url: `${settings.addresses.nominatim}/search?${query}`,
        maxBytes: 512 * 1024,
        freshMs: DAY_MS,
        staleMs: STALE_MS.steady,
        disk: true,
        read: (answer) => readNominatimSearch(answer.json()),
      });
      if (!result) return Response.json({ status: 'ZERO_RESULTS', results: [] } satisfies GeocodeAnswer);
      return Response.json({ status: 'OK', results: [result] } satisfies GeocodeAnswer);
    },
  },
];
