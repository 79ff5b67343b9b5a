import * as v from 'valibot';
import { readBody } from '../http/body.ts';
import { HttpError } from '../http/httpError.ts';
import { DAY_MS, type Kept, type Refusal, SECOND_MS, STALE_MS } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import type { Feed, FeedServices } from './feed.ts';

const MAX_QUERY_BYTES = 64 * 1024;
/** The page waits up to 28 s for the largest outlines. */
const TIME_LIMIT_MS = 28 * SECOND_MS;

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
      const { value } = await askOverpass(services, query).catch(askLater);
      return Response.json(value);
    },
  },
  {
    method: 'GET',
    path: '/api/overpass/status',
    handle: () => Response.json({ configured: isConfigured(services) }),
  },
];

export interface OverpassAnswer {
  readonly elements: readonly unknown[];
}

/** Its operators ask for as few calls as possible, so answers are kept for a day, on disk too. */
export async function askOverpass(
  { settings, upstream }: Pick<FeedServices, 'settings' | 'upstream'>,
  query: string,
): Promise<Kept<OverpassAnswer>> {
  if (!isConfigured({ settings })) {
    throw new HttpError(503, 'This server has no Overpass address.', {
      details: { code: 'OVERPASS_NOT_CONFIGURED', unavailable: true, retryable: false },
    });
  }
  return upstream.get({
    url: `${settings.addresses.overpass}/interpreter`,
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ data: query }).toString(),
    timeLimitMs: TIME_LIMIT_MS - SECOND_MS,
    maxBytes: 64 * 1024 ** 2,
    freshMs: DAY_MS,
    staleMs: STALE_MS.steady,
    disk: true,
    pauseAfter,
    read: (answer) => readElements(answer.json()),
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

const Answer = v.looseObject({ elements: v.array(v.unknown()), remark: v.optional(v.string()) });

function readElements(json: unknown): OverpassAnswer {
  const answer = v.parse(Answer, json);
  // It answers 200 when it gave up half-way, with whatever it had by then.
  if (/runtime error|timed out|out of memory/i.test(answer.remark ?? '')) {
    throw new UpstreamError('failed', 'Overpass gave up on this query.');
  }
  return answer;
}
