import { readBody } from '../http/body.ts';
import { HttpError } from '../http/httpError.ts';
import { packedResponse } from '../http/packedJson.ts';
import { DAY_MS, type Kept, type Refusal, SECOND_MS, STALE_MS } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import { inWorker } from '../workers/inWorker.ts';
import type { Feed, FeedServices } from './feed.ts';
import { packInstallations, packMap } from './overpassWork.ts';

const packings = { packMap, packInstallations };
const work = inWorker<typeof packings>(new URL('./overpassWork.ts', import.meta.url));

const MAX_QUERY_BYTES = 64 * 1024;
/** The page waits up to 28 s for the largest outlines. */
const TIME_LIMIT_MS = 28 * SECOND_MS;
/** Packed at once: to start the thread takes longer. */
const MAX_SMALL_BYTES = 512 * 1024;

/** Hands the page's map queries on to an Overpass interpreter. */
export const overpass: Feed = (services) => [
  {
    method: 'POST',
    path: '/api/overpass',
    timeLimitMs: TIME_LIMIT_MS,
    async handle(request) {
      const query = new URLSearchParams(await readBody(request, MAX_QUERY_BYTES)).get('data') ?? '';
      if (!query.startsWith('[out:json][timeout:')) {
        throw new HttpError(400, 'Only map queries of this page are answered here.');
      }
      const { value } = await askOverpass(services, query, 'packMap').catch(askLater);
      return packedResponse(request, value);
    },
  },
  {
    method: 'GET',
    path: '/api/overpass/status',
    handle: () => Response.json({ configured: isConfigured(services) }),
  },
];

type Packing = keyof typeof packings;
type Packed<Name extends Packing> = NonNullable<ReturnType<(typeof packings)[Name]>>;

/** Its operators ask for as few calls as possible, so answers are kept for a day, on disk too. */
export async function askOverpass<Name extends Packing>(
  { settings, upstream }: Pick<FeedServices, 'settings' | 'upstream'>,
  query: string,
  packing: Name,
): Promise<Kept<Packed<Name>>> {
  if (!isConfigured({ settings })) {
    throw new HttpError(503, 'This server has no Overpass address.', {
      details: { code: 'OVERPASS_NOT_CONFIGURED', unavailable: true, retryable: false },
    });
  }
  return upstream.get({
    url: `${settings.addresses.overpass}/interpreter`,
    key: `${packing} ${settings.addresses.overpass} ${query}`,
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ data: query }).toString(),
    timeLimitMs: TIME_LIMIT_MS - SECOND_MS,
    maxBytes: 64 * 1024 ** 2,
    freshMs: DAY_MS,
    staleMs: STALE_MS.steady,
    disk: true,
    pauseAfter,
    async read({ bytes }) {
      const packed = await (bytes.length > MAX_SMALL_BYTES ? work<Packing>(packing, bytes) : packings[packing](bytes));
      if (!packed) throw new UpstreamError('failed', 'Overpass gave up on this query.');
      return packed as Packed<Name>;
    },
  });
}

/** The page waits as long as it is told to, but only after these statuses. */
function askLater(error: unknown): never {
  if (!(error instanceof UpstreamError && error.fault === 'refused')) throw error;
  const seconds = Math.ceil((error.retryAfterMs ?? 30 * SECOND_MS) / SECOND_MS);
  throw new HttpError(429, error.message, { headers: { 'retry-after': String(seconds) }, cause: error });
}

const isConfigured = ({ settings }: Pick<FeedServices, 'settings'>) => settings.addresses.overpass !== '';

/** 429: no free place in its queue; 504: too busy to take any query; 406: it wants to know who we are. */
function pauseAfter({ status, retryAfterMs }: Refusal): number {
  return [403, 406, 429, 503, 504].includes(status) ? (retryAfterMs ?? 30 * SECOND_MS) : 0;
}
