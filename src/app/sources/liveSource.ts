import { fieldsOf } from '../../../contract/values.ts';
import { isAbort } from '../../lib/abort.ts';

export type LiveSourceErrorCode = 'limited' | 'denied' | 'unavailable' | 'malformed' | 'unsupported';

export interface LiveSourceErrorDetails {
  status?: number | null;
  retryAfterMs?: number;
  source?: string | null;
}

const RETRY_MS = 20_000;
/** A service that refused us isn't pressed. */
const REFUSED_RETRY_MS = 45_000;

/** Why a live feed has no news. Its message is for the user. */
export class LiveSourceError extends Error {
  override readonly name = 'LiveSourceError';
  readonly code: LiveSourceErrorCode;
  /** Of the HTTP answer, if there was one. */
  readonly status: number | null;
  /** How long to leave the feed alone. */
  readonly retryAfterMs: number;
  /** The label of the feed that failed. */
  readonly source: string | null;

  constructor(
    code: LiveSourceErrorCode,
    message: string,
    { status = null, retryAfterMs = RETRY_MS, source = null }: LiveSourceErrorDetails = {},
  ) {
    super(message);
    this.code = code;
    this.status = status;
    this.retryAfterMs = retryAfterMs;
    this.source = source;
  }
}

/** What an answer that isn't OK means. */
export function liveSourceHttpError({ status }: Pick<Response, 'status'>, label: string): LiveSourceError {
  const code = status === 429 ? 'limited' : status === 401 || status === 403 ? 'denied' : 'unavailable';
  return new LiveSourceError(code, status === 429 ? `${label} rate limited` : `${label} HTTP ${status}`, {
    status,
    retryAfterMs: code === 'unavailable' ? RETRY_MS : REFUSED_RETRY_MS,
    source: label,
  });
}

/** The server's own sentence about a key that the service has refused; null when something else is wrong. */
export function keyRefusalIn(payload: unknown): string | null {
  const { keyRejected, error } = fieldsOf(payload);
  return keyRejected === true && typeof error === 'string' ? error.replace(/\.$/, '') : null;
}

/** Looked up at each call, so that a wrapped page fetch is honoured. */
export const defaultFetch: typeof fetch = (...args) => fetch(...args);

export interface LiveAnswer {
  readonly response: Response;
  /** Null when the body isn't JSON. */
  readonly payload: unknown;
}

/** Asks a feed. The caller judges the status; whoever cancels gets the reason back, whatever else went wrong. */
export async function fetchLiveJson(
  fetchImpl: typeof fetch,
  path: string,
  { signal }: { signal?: AbortSignal | null },
  label: string,
): Promise<LiveAnswer> {
  signal?.throwIfAborted();
  const response = await fetchImpl(path, { signal }).catch((error: unknown) => {
    signal?.throwIfAborted();
    if (isAbort(error)) throw error;
    throw new LiveSourceError('unavailable', `${label} network error`, { source: label });
  });
  signal?.throwIfAborted();
  const payload: unknown = await response.json().catch(() => null);
  signal?.throwIfAborted();
  return { response, payload };
}

/** Where the news came from, as the server names it. */
export function feedSourceLabel({ headers }: Pick<Response, 'headers'>, fallback: string): string {
  return headers.get('x-feed-source')?.trim().slice(0, 80) || fallback;
}
