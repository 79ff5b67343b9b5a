import { messageOf } from '../../contract/messageOf.ts';
import { LiveSourceError } from '../app/sources/liveSource.ts';
import { NewestRequest } from '../lib/newestRequest.ts';

export interface PolledFeedOptions<Data> {
  /** Used in the log, and in the error text when a failure has no message. */
  name: string;
  load(signal: AbortSignal): Promise<Data>;
  /** Draws a response and returns the number of objects shown. If it throws, the poll fails. */
  show(data: Data): number;
  now?: () => number;
}

/** Polls a feed. A slow response never overwrites a newer one, and a failure keeps the last good data. */
export function createPolledFeed<Data>({ name, load, show, now = Date.now }: PolledFeedOptions<Data>) {
  const request = new NewestRequest();
  let data: Data | null = null;
  let count = 0;
  let lastUpdate: number | null = null;
  let error: string | null = null;
  let retryAt = 0;

  /** True when fresh data is now shown. Never throws: errors go into the stats. */
  async function update(caller?: AbortSignal | null): Promise<boolean> {
    if (now() < retryAt) return false;
    const { signal, finish } = request.start(caller);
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
      // Respect the service's retry time, even when the layer is switched off and on.
      if (cause instanceof LiveSourceError && cause.code === 'limited') retryAt = now() + cause.retryAfterMs;
      return false;
    } finally {
      finish();
    }
  }

  return {
    update,
    /** Cancels the running request; its response is ignored. */
    cancel: () => request.cancel(),
    /** The last good answer. */
    get data(): Data | null {
      return data;
    },
    getStats: () => ({ count, lastUpdate, error }),
    /** Forgets the data, the error and the running request. */
    reset(): void {
      request.cancel();
      [data, count, lastUpdate, error, retryAt] = [null, 0, null, null, 0];
    },
  };
}
