import { parseRetryAfterMs } from '../../../contract/retryAfter.ts';
import { limitRequestTime } from '../serverClient/requestQueue.ts';

const REQUEST_TIMEOUT_MS = 12_000;

/** Fetches an address and reads its body with `read`, all within 12 s. */
export type BoundedRequest = <Body>(
  address: string,
  caller: AbortSignal,
  read: (response: Response, signal: AbortSignal) => Promise<Body>,
) => Promise<Body>;

export function createBoundedRequest(fetchImpl: typeof fetch): BoundedRequest {
  return async (address, caller, read) => {
    const limit = new AbortController();
    const signal = AbortSignal.any([caller, limit.signal]);
    const removeLimit = limitRequestTime(signal, REQUEST_TIMEOUT_MS, () =>
      limit.abort(new DOMException('Vector tile request timed out', 'TimeoutError')),
    );
    try {
      const response = await fetchImpl(address, { signal, redirect: 'error' });
      if (response.ok) return await read(response, signal);
      void response.body?.cancel().catch(() => {});
      const { status, headers } = response;
      const retryAfterMs = parseRetryAfterMs(headers.get('retry-after'), Date.now()) ?? 0;
      throw Object.assign(new Error(`Vector tiles unavailable (HTTP ${status})`), { status, retryAfterMs });
    } finally {
      removeLimit();
    }
  };
}
