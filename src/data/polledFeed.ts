import { messageOf } from '../../contract/messageOf.ts';
import { LiveSourceError } from '../app/sources/liveSource.ts';
import { joinSignals } from '../lib/abort.ts';

export interface PolledFeedOptions<Data> {
  /** For the log, and for a failure that has no words of its own. */
  name: string;
  load(signal: AbortSignal): Promise<Data>;
  /** Puts a fresh answer on the globe, and says how many things it shows. What it throws fails the poll. */
  show(data: Data): number;
  now?: () => number;
}

/** A feed that is asked again and again. The newest request wins, and a failure leaves the last good data standing. */
export function createPolledFeed<Data>({ name, load, show, now = Date.now }: PolledFeedOptions<Data>) {
  let running: AbortController | null = null;
  let data: Data | null = null;
  let count = 0;
  let lastUpdate: number | null = null;
  let error: string | null = null;
  let retryAt = 0;

  function cancel(): void {
    running?.abort();
    running = null;
  }

  /** Whether fresh data is on show now. It never throws: what went wrong stands in the stats. */
  async function update(caller?: AbortSignal | null): Promise<boolean> {
    if (now() < retryAt) return false;
    cancel();
    const request = new AbortController();
    running = request;
    const signal = joinSignals(request.signal, caller)!;
    try {
      const fresh = await load(signal);
      if (signal.aborted) return false;
      count = show(fresh);
      data = fresh;
      lastUpdate = now();
      error = null;
      return true;
    } catch (cause) {
      if (signal.aborted) return false;
      console.warn(`[Data:${name}] Fetch error:`, cause);
      error = messageOf(cause) || `${name} source unavailable`;
      // A service that refused us isn't pressed, not even by switching the layer off and on.
      if (cause instanceof LiveSourceError && cause.code === 'limited') retryAt = now() + cause.retryAfterMs;
      return false;
    } finally {
      if (running === request) running = null;
    }
  }

  return {
    update,
    /** Ends the request under way; its answer will change nothing. */
    cancel,
    /** The last good answer. */
    get data(): Data | null {
      return data;
    },
    getStats: () => ({ count, lastUpdate, error }),
    /** As if it had never been asked. */
    reset(): void {
      cancel();
      [data, count, lastUpdate, error, retryAt] = [null, 0, null, null, 0];
    },
  };
}
