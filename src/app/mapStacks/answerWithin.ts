import { joinSignals, raceWithAbort } from '../../lib/abort.ts';

/** Waits for an outside service, but no longer than `limitMs`; the error then names who did not answer. */
export async function answerWithin<T>(
  limitMs: number,
  who: string,
  answer: Promise<T>,
  signal?: AbortSignal | null,
): Promise<T> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new Error(`${who} did not answer within ${limitMs / 1000} s`)), limitMs);
  try {
    return await raceWithAbort(answer, joinSignals(signal, limit.signal));
  } finally {
    clearTimeout(timer);
  }
}
