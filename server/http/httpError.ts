import { UpstreamError } from '../upstream/upstreamError.ts';

export interface HttpErrorOptions {
  headers?: Readonly<Record<string, string>>;
  /** Further fields of the answer. */
  details?: Readonly<Record<string, unknown>>;
  /** For the log only. */
  cause?: unknown;
}

/** Throw it anywhere in a route: the caller gets this status and `{ error: message, ...details }`. */
export class HttpError extends Error {
  override readonly name = 'HttpError';
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly details: Readonly<Record<string, unknown>>;

  /** The message is one short sentence that users read: our own words, never those of an outside service. */
  constructor(status: number, message: string, { headers = {}, details = {}, cause }: HttpErrorOptions = {}) {
    super(message, { cause });
    this.status = status;
    this.headers = headers;
    this.details = details;
  }
}

export function answerError(error: unknown): Response {
  const { status, message, headers, details } = toHttpError(error);
  return Response.json({ error: message, ...details }, { status, headers });
}

function toHttpError(error: unknown): HttpError {
  if (error instanceof HttpError) return error;
  if (!(error instanceof UpstreamError)) return new HttpError(500, 'Something went wrong in the server.');
  const headers: Record<string, string> = {};
  if (error.retryAfterMs) headers['retry-after'] = String(Math.ceil(error.retryAfterMs / 1000));
  if (error.status === 429) return new HttpError(429, error.message, { headers: { 'retry-after': '60', ...headers } });
  return new HttpError(error.fault === 'timeout' ? 504 : 502, error.message, { headers });
}
