import { setMaxListeners } from 'node:events';

/** A time limit over work that may also be cancelled from elsewhere. Release it when the work is over. */
export interface Deadline {
  readonly signal: AbortSignal;
  /** Settles with the work, or fails as soon as the limit is reached, even if the work ignores the signal. */
  race<T>(work: Promise<T>): Promise<T>;
  release(): void;
}

export function createDeadline(
  limitMs: number,
  reason: () => Error,
  ...outer: readonly (AbortSignal | undefined)[]
): Deadline {
  const controller = new AbortController();
  const { signal } = controller;
  const timer = setTimeout(() => controller.abort(reason()), limitMs);
  const over = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
  over.catch(() => {});

  // By hand: AbortSignal.any() keeps every short-lived signal alive as long as the outer one.
  const links = outer.flatMap((source) => {
    if (!source) return [];
    const abort = () => controller.abort(source.reason);
    setMaxListeners(0, source); // many calls may hang on one signal
    if (source.aborted) abort();
    source.addEventListener('abort', abort);
    return () => source.removeEventListener('abort', abort);
  });

  return {
    signal,
    race: (work) => Promise.race([work, over]),
    release() {
      clearTimeout(timer);
      for (const unlink of links) unlink();
    },
  };
}
