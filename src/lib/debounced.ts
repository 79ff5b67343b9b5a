import type { Lifetime } from './lifetime.ts';

/** A camera that orbits or follows something never rests. */
const MAX_WAIT_MS = 1_000;

/** Each call of the result puts the work off by the delay, though by a second at most while the calls go on. */
export function debounced(on: Lifetime, delayMs: number, work: () => void): () => void {
  let timer: number | null = null;
  let dueAt = 0;
  return () => {
    const now = performance.now();
    if (timer === null) dueAt = now + MAX_WAIT_MS;
    on.cancelTimeout(timer);
    timer = on.timeout(
      () => {
        timer = null;
        work();
      },
      Math.min(delayMs, dueAt - now),
    );
  };
}
