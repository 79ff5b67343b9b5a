import type { UpstreamError } from './upstreamError.ts';

/**
 * The only way to outside services. Whatever they do (hang, refuse, send without end), a caller gets an answer in time:
 * the fresh one, the last good one, or an `UpstreamError`, which the server turns into a fitting status.
 */
export interface Upstream {
  /**
   * Fetches a URL and caches the result; concurrent callers share one request. They also share the value: don't change
   * it.
   * The call goes on when a caller leaves, so nobody needs to hand over a signal.
   */
  get<T>(call: UpstreamCall<T>): Promise<Kept<T>>;
  /** Any other costly result, kept in the same way: several calls put together, or a decoded forecast. */
  share<T>(task: SharedTask<T>): Promise<Kept<T>>;
  /** One bounded call of which nothing is shared or kept, such as a message or a login. */
  fetch(request: UpstreamRequest): Promise<UpstreamAnswer>;
  /**
   * Streams a response of any length, such as live pictures and video. Resolves when the response begins.
   */
  stream(request: UpstreamRequest): Promise<Response>;
  getDiagnostics(): UpstreamDiagnostics;
}

export interface UpstreamRequest {
  /** Built from our own tables and checked values only. */
  readonly url: string | URL;
  /** GET, or POST when there is a body. */
  readonly method?: 'GET' | 'POST' | 'HEAD';
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string | Uint8Array<ArrayBuffer>;
  /** For all of it: waiting in the service's queue, the call, and reading the answer. 8 s. */
  readonly timeLimitMs?: number;
  /** Longest answer, decoded. 16 MiB. */
  readonly maxBytes?: number;
  /** Statuses beyond 2xx that are answers too, such as 404 for "unknown". All others throw. */
  readonly accept?: readonly number[];
  /**
   * How long to leave the whole service alone after a refused call; by default `usualPause`, which pauses on 403, 429
   * and 503. With a key that may be wrong take `busyPause`, or nobody can try another one.
   */
  readonly pauseAfter?: (refusal: Refusal) => number;
  /** Calls also during such a pause, as it was another account that the service refused. */
  readonly duringPause?: boolean;
  /** Retries once after a lost connection or a 5xx. */
  readonly retry?: boolean;
  /** Adds to the service's `redirectHosts`; for addresses from a table of their own, such as cameras. */
  readonly redirectHosts?: readonly string[];
  readonly signal?: AbortSignal;
}

export interface Refusal {
  readonly status: number;
  readonly headers: Headers;
  /** What `Retry-After` demands. */
  readonly retryAfterMs?: number;
}

export interface UpstreamAnswer {
  readonly status: number;
  readonly headers: Headers;
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** When the response began. */
  readonly receivedAt: number;
  text(): string;
  json(): unknown;
}

export interface UpstreamCall<T> extends Omit<UpstreamRequest, 'signal'>, Keeping {
  /**
   * Turns the answer into our own shape. What it throws counts as a failure of the service; an `UpstreamError` with
   * `retryAfterMs` also pauses the whole service.
   */
  readonly read: (answer: UpstreamAnswer) => T | Promise<T>;
  /** The cache key; by default method, URL, headers and body. Set it when these contain a short-lived token. */
  readonly key?: string;
  /** Keeps the answer on disk too, so that a restart doesn't spend the service's allowance again. */
  readonly disk?: boolean;
}

export interface SharedTask<T> extends Keeping {
  readonly key: string;
  readonly make: (signal: AbortSignal) => Promise<T>;
  readonly timeLimitMs?: number;
}

export interface Keeping {
  /** How long a copy counts as fresh. 0 shares only calls under way. */
  readonly freshMs: number;
  /** Oldest copy that is still given when the service fails; see `STALE_MS`. None by default. */
  readonly staleMs?: number;
  /** How long a failure is remembered under this key before the service is asked again. 10 s. */
  readonly failureMs?: number;
  /** How long callers wait before they get the old copy or an error, if less than the time limit. */
  readonly patienceMs?: number;
}

export interface Kept<T> {
  readonly value: T;
  /** When the service gave this answer. */
  readonly fetchedAt: number;
  /** When the service last confirmed it, "not modified" included. */
  readonly confirmedAt: number;
  /** An old copy, given because the service failed. */
  readonly stale: boolean;
  /** Why it failed. */
  readonly failure?: UpstreamError;
}

export interface UpstreamDiagnostics {
  readonly services: readonly { name: string; underWay: number; waiting: number; pausedMs: number }[];
  readonly cachedEntries: number;
  readonly cachedBytes: number;
}

export const SECOND_MS = 1000;
export const MINUTE_MS = 60 * SECOND_MS;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

/** How old a copy may be when the service fails: an old picture helps, a ship long gone does not. */
export const STALE_MS = { moving: 5 * MINUTE_MS, weather: 6 * HOUR_MS, steady: 7 * DAY_MS } as const;
