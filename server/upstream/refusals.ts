import { parseRetryAfterMs } from '../../contract/retryAfter.ts';
import { DAY_MS, MINUTE_MS, type Refusal, SECOND_MS } from './upstream.ts';

/** The default pause after a service has refused a call. */
export function usualPause(refusal: Refusal): number {
  return refusal.status === 403 ? (refusal.retryAfterMs ?? MINUTE_MS) : busyPause(refusal);
}

/** The pause for calls with a key. A rejected key pauses nothing, since the next caller's key may be valid. */
export function busyPause({ status, retryAfterMs }: Refusal): number {
  if (status === 429) return retryAfterMs ?? MINUTE_MS;
  if (status === 503) return retryAfterMs ?? 30 * SECOND_MS;
  return 0;
}

/** The pause that the service asks for, but no more than a day. */
export function readRetryAfter(headers: Headers, now: number): number | undefined {
  const askedMs = parseRetryAfterMs(headers.get('retry-after'), now);
  return askedMs === null ? undefined : Math.min(askedMs, DAY_MS);
}
