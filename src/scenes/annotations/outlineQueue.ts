import { isFeatureSourceUnavailable } from '../../app/serverClient/featureOutcome.ts';
import { pause } from '../../lib/abort.ts';
import { isRateLimitedOutcome } from '../../places/resolver/lookups.ts';
import type { OutlineOutcome } from '../../places/resolver/outlineStep.ts';

const OUTLINE_RETRY_DELAYS_MS: readonly number[] = Object.freeze([8_000, 25_000]);
const OUTLINE_CONCURRENCY = 2;

export interface OutlineTask {
  lookUp(): Promise<OutlineOutcome>;
  /** The mark has left the board. */
  isStale(): boolean;
  /** Ends a wait between two attempts. */
  readonly signal: AbortSignal;
  /** Not called for a stale task. */
  complete(outcome: OutlineOutcome): void;
}

/** Looks outlines up in the order of their marks, two at a time: the map service limits its callers. */
export function createOutlineQueue(): (task: OutlineTask) => void {
  const waiting: OutlineTask[] = [];
  let workers = 0;

  async function work(): Promise<void> {
    workers += 1;
    for (let task = waiting.shift(); task; task = waiting.shift()) {
      const { lookUp, isStale, signal, complete } = task;
      const outcome = await resolveOutlineWithRetries(lookUp, isStale, signal);
      try {
        if (!isStale()) complete(outcome);
      } catch (error) {
        console.warn('[Annotations] An outline could not be drawn:', error);
      }
    }
    workers -= 1;
  }

  return (task) => {
    waiting.push(task);
    if (workers < OUTLINE_CONCURRENCY) void work();
  };
}

/** Tries again after a miss, and waits out one rate limit. Null when it gave up. */
async function resolveOutlineWithRetries(
  lookUp: OutlineTask['lookUp'],
  isStale: OutlineTask['isStale'],
  signal: AbortSignal,
): Promise<OutlineOutcome> {
  let wasRateLimited = false;
  for (let attempt = 0; !isStale(); attempt++) {
    const outcome = await lookUp().catch(() => null);
    if (!outcome || 'ring' in outcome || isFeatureSourceUnavailable(outcome)) return outcome;
    const limit = isRateLimitedOutcome(outcome) ? outcome : null;
    const delayMs = OUTLINE_RETRY_DELAYS_MS[attempt];
    if (delayMs === undefined || (limit && wasRateLimited)) break;
    wasRateLimited ||= limit !== null;
    await pause(Math.max(delayMs, limit?.retryAfterMs || 0), signal).catch(() => {});
  }
  return null;
}
