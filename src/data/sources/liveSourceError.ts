import { isAbort } from '../../lib/abort.ts';

export type LiveSourceErrorCode = 'limited' | 'denied' | 'unavailable' | 'malformed' | 'unsupported';

interface LiveSourceErrorDetails {
  code: LiveSourceErrorCode;
  /** Of the answer, when there was one. */
  status?: number | null;
  retryAfterMs?: number;
  source?: string | null;
}

const RETRY_MS = 20_000;
const REFUSED_RETRY_MS = 45_000;

/** How a live feed fails. Its layer shows the message as it stands, and asks again after the time given. */
export class LiveSourceError extends Error {
  override readonly name = 'LiveSourceError';
  readonly code: LiveSourceErrorCode;
  readonly status: number | null;
  readonly retryAfterMs: number;
  readonly source: string | null;

  constructor(
    message: string,
    { code, status = null, retryAfterMs = RETRY_MS, source = null }: LiveSourceErrorDetails,
  ) {
    super(message);
    this.code = code;
    this.status = status;
    this.retryAfterMs = retryAfterMs;
    this.source = source;
  }
}

/** What an answer that isn't OK means for the source with this label. */
export function liveSourceHttpError({ status }: Pick<Response, 'status'>, label: string): LiveSourceError {
  const code = status === 429 ? 'limited' : status === 401 || status === 403 ? 'denied' : 'unavailable';
  return new LiveSourceError(code === 'limited' ? `${label} rate limited` : `${label} HTTP ${status}`, {
    code,
    status,
    source: label,
    retryAfterMs: code === 'unavailable' ? RETRY_MS : REFUSED_RETRY_MS,
  });
}

export interface LiveAnswer {
  readonly response: Response;
  /** Null when the body isn't JSON. */
  readonly payload: unknown;
}

/** Asks a feed of the companion server. The caller judges the status; a cancelled request stays an `AbortError`. */
export async function fetchLiveJson(
  fetchImpl: typeof fetch,
  path: string,
  { signal }: { signal?: AbortSignal | null },
  label: string,
): Promise<LiveAnswer> {
  signal?.throwIfAborted();
  let response: Response;
  try {
    response = await fetchImpl(path, { signal });
  } catch (error) {
    signal?.throwIfAborted();
    if (isAbort(error)) throw error;
    throw new LiveSourceError(`${label} network error`, { code: 'unavailable', source: label });
  }
  signal?.throwIfAborted();
  const payload: unknown = await response.json().catch(() => null);
  signal?.throwIfAborted();
  return { response, payload };
}

/** Looked up at each call, so that whatever wraps the page's requests serves sources that were built before it. */
export const defaultFetch: typeof fetch = (...args) => fetch(...args);
