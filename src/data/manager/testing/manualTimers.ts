/*
 * Simulates a clock: timers and waits share one map of pending entries, and firing them in order
 * of time is what moves the clock. Between firings promise chains get to run, so a timer they set
 * within the span still fires in the same pass.
 */
import type { Timers } from '../hookCalls.ts';

/** Timers for tests: time passes only in `pass`, and every promise settles before the next timer fires. */
export function manualTimers() {
  const pending = new Map<number, { at: number; everyMs: number | null; call: () => void }>();
  let now = 0;
  let lastId = 0;

  const add = (call: () => void, delayMs: number, everyMs: number | null) => {
    // At least 1 ms ahead, so a callback that keeps setting a zero timeout can't hold the clock
    // still.
    pending.set(++lastId, { at: now + Math.max(delayMs, 1), everyMs, call });
    return lastId;
  };
  const remove = (id: number) => pending.delete(id);

  /** Ends early when the signal does. */
  const wait = (ms: number, signal?: AbortSignal | null) =>
    new Promise<void>((resolve, reject) => {
      const id = add(resolve, ms, null);
      const stop = () => {
        remove(id);
        reject(signal?.reason);
      };
      // A signal that is already aborted fires no further event, so it has to be checked here.
      if (signal?.aborted) stop();
      else signal?.addEventListener('abort', stop, { once: true });
    });

  return {
    timers: {
      setTimeout: (call: () => void, delayMs = 0) => add(call, delayMs, null),
      setInterval: (call: () => void, delayMs = 0) => add(call, delayMs, delayMs),
      clearTimeout: remove,
      clearInterval: remove,
    } as unknown as Timers,
    wait,
    now: () => now,
    count: () => pending.size,
    async pass(ms: number) {
      const end = now + ms;
      // The sort is stable, so timers due at the same moment fire in map order.
      const findNext = () => [...pending].filter(([, { at }]) => at <= end).sort(([, a], [, b]) => a.at - b.at)[0];
      await settlePromises(1000);
      for (;;) {
        // A long promise chain may not have reached its next timer yet, so it gets more turns
        // before the pass ends.
        if (!findNext()) await settlePromises(1000);
        const next = findNext();
        if (!next) break;
        const [id, { at, everyMs, call }] = next;
        now = at;
        // Done before the call, so that a callback can clear its own interval.
        if (everyMs === null) pending.delete(id);
        else pending.set(id, { at: at + everyMs, everyMs, call });
        call();
        await settlePromises();
      }
      now = end;
    },
  };
}

/** Long enough for a chain of promises that waits for nothing else. */
async function settlePromises(turns = 50): Promise<void> {
  for (let turn = 0; turn < turns; turn += 1) await null;
}
