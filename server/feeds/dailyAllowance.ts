import * as v from 'valibot';
import { DAY_MS } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import type { FeedServices } from './feed.ts';

const Spent = v.fallback(v.object({ day: v.number(), calls: v.number() }), () => ({ day: 0, calls: 0 }));

/** Makes calls that cost money. Counts those of each day in Greenwich, across restarts, and refuses the rest. */
export function createDailyAllowance(
  { records, now }: FeedServices,
  { record, limit, refusal }: { record: string; limit: number; refusal: string },
): <T>(call: () => Promise<T>) => Promise<T> {
  let restored: Promise<v.InferOutput<typeof Spent>> | undefined;
  return async (call) => {
    restored ??= records.read(record).then((found) => v.parse(Spent, found));
    const spent = await restored;
    const day = Math.floor(now() / DAY_MS);
    if (spent.day !== day) Object.assign(spent, { day, calls: 0 });
    if (spent.calls >= limit) {
      throw new UpstreamError('refused', refusal, { status: 429, retryAfterMs: (day + 1) * DAY_MS - now() });
    }
    spent.calls++;
    await records.write(record, spent);
    try {
      return await call();
    } catch (error) {
      // An error status costs nothing, nor does a call that a pause kept back. One without any answer may be charged.
      if (error instanceof UpstreamError && (error.status || error.fault === 'refused') && spent.day === day) {
        spent.calls--;
        await records.write(record, spent);
      }
      throw error;
    }
  };
}
