import { createHash } from 'node:crypto';
import * as v from 'valibot';
import { LAUNCH_WINDOW_MS, type RawLaunch, RawLaunches } from '../../contract/launches.ts';
import { HttpError } from '../http/httpError.ts';
import { busyPause, usualPause } from '../upstream/refusals.ts';
import { MINUTE_MS, SECOND_MS, STALE_MS } from '../upstream/upstream.ts';
import type { Feed, FeedServices } from './feed.ts';

const PAGE_SIZE = 100;
/** A month has some thirty launches, and every page costs one of 15 calls an hour. */
const MAX_PAGES = 3;

/** The orbital launches of the last 30 days from Launch Library 2: each once, and each with a pad position. */
export const launches: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/launches',
    timeLimitMs: MINUTE_MS,
    async handle() {
      const byId = new Map<string, RawLaunch>();
      for (let page = 0; page < MAX_PAGES; page++) {
        const { value } = await readPage(services, page);
        for (const launch of value.launches) {
          const { id, pad } = launch;
          if (id && !byId.has(id) && pad?.latitude !== undefined && pad.longitude !== undefined) byId.set(id, launch);
        }
        if (!value.hasNext) break;
      }
      const results = [...byId.values()].filter(({ net = '' }) => {
        const ageMs = services.now() - Date.parse(net);
        return ageMs >= 0 && ageMs <= LAUNCH_WINDOW_MS;
      });
      return Response.json({ results });
    },
  },
];

function readPage({ settings, upstream, now }: FeedServices, page: number) {
  const token = settings.keys.LL2_API_TOKEN;
  const query = new URLSearchParams({
    mode: 'detailed',
    limit: String(PAGE_SIZE),
    offset: String(page * PAGE_SIZE),
    ordering: '-net',
    net__gte: new Date(now() - LAUNCH_WINDOW_MS).toISOString(),
    net__lte: new Date(now()).toISOString(),
    include_suborbital: 'false',
  });
  // The address changes with the time. Each token has its own entry, or a refused one would be held against the next.
  const account = token ? ` ${createHash('sha256').update(token).digest('hex')}` : '';
  const answer = upstream.get({
    url: `${settings.addresses.launchLibrary}/launches/?${query}`,
    key: `launches ${settings.addresses.launchLibrary} ${page}${account}`,
    headers: token ? { authorization: `Token ${token}` } : {},
    pauseAfter: token ? busyPause : usualPause,
    freshMs: 30 * MINUTE_MS,
    staleMs: STALE_MS.steady,
    failureMs: 4.5 * MINUTE_MS,
    timeLimitMs: 40 * SECOND_MS,
    disk: true,
    read(answer) {
      const { next, results } = v.parse(Page, answer.json());
      return { hasNext: Boolean(next), launches: results };
    },
  });
  return answer.catch((error) => {
    if (!token || error.status !== 401) throw error;
    throw new HttpError(502, 'Launch Library refuses the token.', { details: { keyRejected: true }, cause: error });
  });
}

const Page = v.object({ next: v.nullish(v.string()), results: RawLaunches });
