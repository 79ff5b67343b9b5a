import { HttpError } from '../http/httpError.ts';
import { packedResponse } from '../http/packedJson.ts';
import { readNumber } from '../http/query.ts';
import { SECOND_MS } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import type { Feed } from './feed.ts';
import { askOverpass } from './overpass.ts';

const MAX_SIDE_DEG = 10;
const WIDE_CAP = 700;
const EXACT_CAP = 2_000;
const PAUSE_MS = 30 * SECOND_MS;

type Box = readonly [south: number, west: number, north: number, east: number];

/** Mapped military land in a box. */
export const militaryInstallations: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/military-installations',
    timeLimitMs: 30 * SECOND_MS,
    async handle(request) {
      const { searchParams } = new URL(request.url);
      const box = readBox(searchParams);
      const isExact = searchParams.get('exact') === '1';
      const elementCap = isExact ? EXACT_CAP : WIDE_CAP;
      const { value, fetchedAt, stale } = await askOverpass(
        services,
        queryFor(isExact ? box : widen(box), elementCap),
        'packInstallations',
      ).catch(explain);
      return packedResponse(request, value.packed, {
        fields: {
          status: stale ? 'stale' : 'ready',
          retrievedAt: new Date(fetchedAt).toISOString(),
          saturated: value.count >= elementCap,
          elementCap,
        },
      });
    },
  },
];

function readBox(query: URLSearchParams): Box {
  const [south, north] = [readNumber(query, 'south', -90, 90), readNumber(query, 'north', -90, 90)];
  const [west, east] = [readNumber(query, 'west', -180, 180), readNumber(query, 'east', -180, 180)];
  // The page rounds each side by itself.
  if ([north - south, east - west].some((side) => side < 0 || side > MAX_SIDE_DEG + 1e-4)) {
    throw new HttpError(400, `A box's sides run north and east, for at most ${MAX_SIDE_DEG} degrees.`);
  }
  return [south, west, north, east];
}

/** Out to a grid, so that the views round one place share an answer. */
function widen([south, west, north, east]: Box): Box {
  const step = Math.max(1 / 8, 2 ** Math.floor(Math.log2(Math.max(north - south, east - west) / 2)));
  const down = (side: number, limit: number) => Math.max(-limit, Math.floor(side / step) * step);
  return [down(south, 90), down(west, 180), -down(-north, 90), -down(-east, 180)];
}

function queryFor(box: Box, cap: number): string {
  const tests = ['["military"~"^(airfield|naval_base|range|barracks|base)$"]', '["landuse"="military"]'];
  return `[out:json][timeout:25];(${tests.map((test) => `nwr${test}(${box.join(',')});`).join('')});out tags geom ${cap};`;
}

function explain(error: unknown): never {
  if (!(error instanceof UpstreamError)) throw error;
  const isSlow = error.fault === 'timeout' || error.status === 504;
  const reason = isSlow ? 'timeout' : error.fault === 'refused' ? 'rate_limited' : 'query_failed';
  const details = { reason, retryable: true, retryAfterMs: error.retryAfterMs ?? PAUSE_MS };
  throw new HttpError({ timeout: 504, rate_limited: 429, query_failed: 502 }[reason], error.message, {
    details,
    cause: error,
  });
}
