import { raceWithAbort } from '../../lib/abort.ts';
import { withTimeout } from '../../lib/withTimeout.ts';

/** Waits for an outside service, but no longer than `limitMs`; the error then names who did not answer. */
export function answerWithin<T>(
  limitMs: number,
  who: string,
  answer: Promise<T>,
  signal?: AbortSignal | null,
): Promise<T> {
  const text = `${who} did not answer within ${limitMs / 1000} s`;
  return raceWithAbort(withTimeout(answer, limitMs, text), signal);
}
