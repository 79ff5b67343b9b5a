import { createHash } from 'node:crypto';
import { HttpError } from '../../http/httpError.ts';
import { packedResponse } from '../../http/packedJson.ts';
import { busyPause } from '../../upstream/refusals.ts';
import { DAY_MS, MINUTE_MS, SECOND_MS, STALE_MS, type UpstreamAnswer } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import { inWorker } from '../../workers/inWorker.ts';
import { isBrokenOff } from '../brokenTable.ts';
import type { Feed, FeedServices } from '../feed.ts';
import type * as firmsWork from './firmsWork.ts';

const work = inWorker<typeof firmsWork>(new URL('./firmsWork.ts', import.meta.url));

const SOURCES = ['VIIRS_NOAA20_NRT', 'VIIRS_NOAA21_NRT', 'MODIS_NRT'];
const FRESH_MS = 10 * MINUTE_MS;
const KEY_REFUSED = 401;

/** The fires that NASA's satellites saw in the last 24 hours, worldwide. */
export const firms: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/firms',
    timeLimitMs: 60 * SECOND_MS,
    async handle(request) {
      const [key, spareKey] = [
        services.settings.keys.FIRMS_MAP_KEY,
        request.headers.get('x-firms-map-key')?.trim(),
      ].filter(Boolean);
      if (!key) throw new HttpError(503, 'no_key');
      let kept = await loadFires(services, key).catch((error: UpstreamError) => error);
      const failure = kept instanceof Error ? kept : kept.failure;
      if (spareKey && failure?.status === KEY_REFUSED) {
        kept = await loadFires(services, spareKey).catch((error: UpstreamError) => error);
      }
      if (kept instanceof Error) {
        const isRefusal = kept.status === KEY_REFUSED;
        throw isRefusal ? new HttpError(502, kept.message, { details: { keyRejected: true } }) : kept;
      }
      const { value, fetchedAt, stale } = kept;
      return packedResponse(request, value.packed, { fields: { fetchedAt, stale, sources: value.sources } });
    },
  },
];

function loadFires(services: FeedServices, key: string) {
  // The key is part of the address, so copies are named by its hash.
  const account = createHash('sha256').update(key).digest('hex');
  return services.upstream.share({
    key: `firms ${account}`,
    timeLimitMs: 58 * SECOND_MS,
    freshMs: FRESH_MS,
    staleMs: STALE_MS.weather,
    failureMs: MINUTE_MS,
    async make() {
      const results = await Promise.allSettled(SOURCES.map((source) => loadTable(services, source, key, account)));
      const tables = results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
      if (tables.length === 0) throw (results[0] as PromiseRejectedResult).reason;
      return {
        packed: await work('packFires', tables, services.now() - DAY_MS),
        sources: SOURCES.map((source, index) => ({ source, ok: results[index]!.status === 'fulfilled' })),
      };
    },
  });
}

async function loadTable({ settings, upstream }: FeedServices, source: string, key: string, account: string) {
  const { value } = await upstream.get({
    // Days are calendar days in UTC: one day would be nearly empty after midnight.
    url: `${settings.addresses.firms}/api/area/csv/${encodeURIComponent(key).replaceAll('.', '_')}/${source}/world/2`,
    key: `firms ${source} ${account}`,
    accept: [400, 401, 403],
    pauseAfter: busyPause,
    timeLimitMs: 45 * SECOND_MS,
    maxBytes: 64 * 1024 ** 2,
    freshMs: FRESH_MS,
    staleMs: STALE_MS.weather,
    disk: true,
    read: checkTable,
  });
  return { source, csv: value };
}

/** Errors come as plain text, with status 200 as well. */
function checkTable({ bytes, status }: UpstreamAnswer): Uint8Array {
  const start = new TextDecoder().decode(bytes.subarray(0, 200)).trim();
  if (start.startsWith('latitude')) {
    if (isBrokenOff(bytes)) throw new Error('The table of fires broke off');
    return bytes;
  }
  if (status <= 400 && !/MAP_KEY|transaction limit/i.test(start)) throw new Error('Not a table of fires');
  throw new UpstreamError('refused', 'NASA FIRMS refused the key, or its allowance is spent.', { status: KEY_REFUSED });
}
