import { setTimeout as sleep } from 'node:timers/promises';
import { createDeadline } from './deadline.ts';
import { headersForOtherHost, mayRedirect } from './redirects.ts';
import { readRetryAfter, usualPause } from './refusals.ts';
import type { ServiceGate } from './serviceGate.ts';
import { SECOND_MS, type UpstreamAnswer, type UpstreamRequest } from './upstream.ts';
import { UpstreamError } from './upstreamError.ts';

export const DEFAULT_TIME_LIMIT_MS = 8 * SECOND_MS;
const DEFAULT_MAX_BYTES = 16 * 1024 * 1024;
const MAX_REDIRECTS = 5;
const RETRY_DELAY_MS = SECOND_MS / 2;

export interface BoundedFetchOptions {
  userAgent: string;
  gateFor(url: string | URL): ServiceGate;
  fetchImpl: typeof fetch;
  now: () => number;
  /** Aborts all calls. */
  signal?: AbortSignal;
}

export interface BoundedFetch {
  fetch(request: UpstreamRequest): Promise<UpstreamAnswer>;
  stream(request: UpstreamRequest): Promise<Response>;
}

export function createBoundedFetch({ userAgent, gateFor, fetchImpl, now, signal }: BoundedFetchOptions): BoundedFetch {
  /**
   * Waits in the service's queue, fetches, and passes the response to `use`, which runs within the same slot and
   * timeout.
   */
  async function call<T>(request: UpstreamRequest, use: (response: Response) => Promise<T>): Promise<T> {
    const gate = gateFor(request.url);
    const tooLate = () => new UpstreamError('timeout', `${gate.title} did not answer in time.`);
    const limitMs = request.timeLimitMs ?? DEFAULT_TIME_LIMIT_MS;
    const deadline = createDeadline(limitMs, tooLate, request.signal, signal);

    const attempt = async (): Promise<T> => {
      const leave = await gate.enter(deadline.signal, request);
      const startedAt = performance.now();
      try {
        const response = await deadline.race(follow(request, deadline.signal));
        checkStatus(response, request, gate);
        const result = await deadline.race(use(response));
        gate.note('answered');
        return result;
      } catch (cause) {
        if (cause instanceof UpstreamError) {
          if (cause.fault !== 'timeout') gate.note('answered');
          // A call that spent its time in our own queue says nothing about the service.
          else if (performance.now() - startedAt > limitMs / 2) gate.note('silent');
          throw cause;
        }
        if (deadline.signal.aborted) throw deadline.signal.reason;
        gate.note('silent');
        throw new UpstreamError('failed', `${gate.title} can't be reached.`, { cause });
      } finally {
        leave();
      }
    };

    try {
      return await attempt().catch(async (error) => {
        if (!request.retry || !isPassing(error)) throw error;
        await sleep(RETRY_DELAY_MS, undefined, { signal: deadline.signal }).catch(() => {
          throw error;
        });
        return attempt();
      });
    } finally {
      deadline.release();
    }
  }

  async function follow(request: UpstreamRequest, signal: AbortSignal): Promise<Response> {
    const gate = gateFor(request.url);
    const listedHosts = [...gate.redirectHosts, ...(request.redirectHosts ?? [])];
    let url = new URL(request.url);
    let headers: Record<string, string> = { 'user-agent': userAgent, ...request.headers };
    // `fetch` refuses an address that holds a password.
    if (url.username || url.password) {
      const account = decodeURIComponent(`${url.username}:${url.password}`);
      headers.authorization = `Basic ${Buffer.from(account).toString('base64')}`;
      [url.username, url.password] = ['', ''];
    }
    for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
      const response = await fetchImpl(url, {
        method: request.method ?? (request.body === undefined ? 'GET' : 'POST'),
        headers,
        body: request.body,
        redirect: 'manual',
        signal,
      });
      const target = response.headers.get('location');
      if (response.status < 301 || response.status > 308 || response.status === 304 || !target) return response;
      discard(response);
      const next = new URL(target, url);
      if (request.body !== undefined || !mayRedirect(url, next, listedHosts)) break;
      if (next.host !== url.host) headers = headersForOtherHost(headers);
      url = next;
    }
    throw new UpstreamError('unreadable', `${gate.title} has moved.`);
  }

  function checkStatus(
    response: Response,
    { accept = [], pauseAfter = usualPause }: UpstreamRequest,
    gate: ServiceGate,
  ) {
    const { status, headers, ok } = response;
    if (ok) return;
    const retryAfterMs = readRetryAfter(headers, now());
    const pauseMs = status === 304 ? 0 : pauseAfter({ status, headers, retryAfterMs });
    gate.pause(pauseMs, status);
    if (accept.includes(status)) return;
    discard(response);
    const refused = status === 401 || status === 403 || status === 429 || pauseMs > 0;
    throw new UpstreamError(
      refused ? 'refused' : 'failed',
      refused ? `${gate.title} refuses to answer just now.` : `${gate.title} answered ${status}.`,
      { status, retryAfterMs: pauseMs || retryAfterMs },
    );
  }

  return {
    fetch: (request) =>
      call(request, async (response) => {
        const receivedAt = now();
        const bytes = await readWithin(response, request.maxBytes ?? DEFAULT_MAX_BYTES);
        return describeAnswer({ status: response.status, headers: response.headers, bytes, receivedAt });
      }),
    stream: (request) => call(request, async (response) => handOn(response)),
  };
}

export function describeAnswer(answer: Omit<UpstreamAnswer, 'text' | 'json'>): UpstreamAnswer {
  const text = () => new TextDecoder().decode(answer.bytes);
  return { ...answer, text, json: () => JSON.parse(text()) };
}

/** Drops cookies and other headers that the page must not see. The body is already decompressed. */
function handOn({ status, headers, body }: Response): Response {
  const names = ['content-range', 'accept-ranges', 'etag', 'last-modified'];
  if (!headers.has('content-encoding')) names.push('content-length');
  const kept = names.flatMap((name): [string, string][] => (headers.has(name) ? [[name, headers.get(name)!]] : []));
  const type = headers.get('content-type') ?? '';
  kept.push(['content-type', MEDIA.test(type) ? type : 'application/octet-stream']);
  return new Response(body, { status, headers: kept });
}

/**
 * Only media is passed on: foreign HTML would run with our origin, and text would be buffered whole for compression.
 */
const MEDIA = /^((video|audio)\/[\w.-]+|image\/(jpeg|png|webp)|application\/(vnd\.apple\.|x-)mpegurl)\s*(;[^,]*)?$/i;

/** Counts decompressed bytes, so that a small compressed response can't fill the memory. */
async function readWithin(response: Response, maxBytes: number): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body ?? []) {
    length += chunk.byteLength;
    // Leaving the loop cancels the rest.
    if (length > maxBytes) throw new UpstreamError('too large', 'The answer from outside is too large.');
    chunks.push(chunk);
  }
  const bytes = new Uint8Array(length);
  let offset = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, offset);
    offset += chunk.byteLength;
  }
  return bytes;
}

function isPassing(error: unknown): boolean {
  return error instanceof UpstreamError && error.fault === 'failed' && (error.status ?? 500) >= 500;
}

function discard(response: Response): void {
  response.body?.cancel().catch(() => {});
}
