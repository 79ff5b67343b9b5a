import { packedResponse } from '../../http/packedJson.ts';
import { MINUTE_MS, SECOND_MS, STALE_MS } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import { inWorker } from '../../workers/inWorker.ts';
import type { Feed, FeedServices } from '../feed.ts';
import type * as perimetersWork from './perimetersWork.ts';
import { PERIMETER_FIELDS } from './perimetersWork.ts';

const work = inWorker<typeof perimetersWork>(new URL('./perimetersWork.ts', import.meta.url));

const MAX_PAGES = 10;
const TIME_LIMIT_MS = 58 * SECOND_MS;

/** The outlines of the wildfires that burn in the United States, from the National Interagency Fire Center. */
export const firePerimeters: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/fire-perimeters',
    timeLimitMs: 60 * SECOND_MS,
    async handle(request) {
      const { value, fetchedAt, stale } = await services.upstream.share({
        key: 'fire perimeters',
        timeLimitMs: TIME_LIMIT_MS,
        freshMs: 5 * MINUTE_MS,
        staleMs: STALE_MS.weather,
        make: async (signal) => work('packPerimeters', await fetchPages(services, signal)),
      });
      return packedResponse(request, value, { fields: { fetchedAt, stale } });
    },
  },
];

async function fetchPages({ settings, upstream }: FeedServices, signal: AbortSignal): Promise<Uint8Array[]> {
  const pages: Uint8Array[] = [];
  let offset = 0;
  while (pages.length < MAX_PAGES) {
    const query = new URLSearchParams({
      where: '1=1',
      outFields: PERIMETER_FIELDS.join(),
      outSR: '4326',
      // Finer than we serve: at 100 m the service would flatten small fires to nothing.
      maxAllowableOffset: '0.0002',
      geometryPrecision: '5',
      f: 'geojson',
      resultOffset: String(offset),
      resultRecordCount: '2000',
    });
    const url = `${settings.addresses.wfigs}/query?${query}`;
    const { bytes } = await upstream.fetch({ url, signal, timeLimitMs: TIME_LIMIT_MS, maxBytes: 96 * 1024 ** 2 });
    pages.push(bytes);
    if (!hasMorePages(bytes)) return pages;
    offset += await work('countFeatures', bytes);
  }
  throw new UpstreamError('too large', 'NIFC WFIGS sent more than we can show.');
}

/** The mark stands before or after the features, so the page need not be parsed for it. */
function hasMorePages(page: Uint8Array): boolean {
  const ends = Buffer.concat([page.subarray(0, 1024), page.subarray(-1024)]).toString();
  return /"exceededTransferLimit"\s*:\s*true/.test(ends);
}
