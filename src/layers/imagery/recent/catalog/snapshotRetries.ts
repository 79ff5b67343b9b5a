import { defaultFetch } from '../../../../app/sources/liveSource.ts';
import { pause } from '../../../../lib/abort.ts';

const RETRY_PAUSES_MS = [1000, 3000];

/**
 * Fetches like `fetchImpl`, but asks twice more for a picture that fails. NASA's snapshot service does so at random, and
 * then leaves out the headers that would let the page see the status.
 */
export function withSnapshotRetries(fetchImpl: typeof fetch = defaultFetch): typeof fetch {
  return async (address, init) => {
    for (const pauseMs of RETRY_PAUSES_MS) {
      const response = await fetchImpl(address, init).catch(() => null);
      if (response && response.status < 500) return response;
      void response?.body?.cancel().catch(() => {});
      await pause(pauseMs, init?.signal);
    }
    return fetchImpl(address, init);
  };
}
