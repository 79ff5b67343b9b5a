import { randomUUID } from 'node:crypto';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import type { LastingServices } from '../feedServices.ts';
import type { Feed } from '../feeds/feed.ts';
import { createSetupRoutes } from '../feeds/setup.ts';
import type { Log } from '../log.ts';
import { type Settings, withSavedKeys } from '../settings.ts';
import { type CacheNote, withCacheNotes, worstState } from '../upstream/cacheNotes.ts';
import { createDeadline } from '../upstream/deadline.ts';
import { MINUTE_MS } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import { checkCaller, checkHost, isForOwner } from './callers.ts';
import { compress } from './compress.ts';
import { answerError, HttpError } from './httpError.ts';
import { createRouter, type Match, type Router } from './router.ts';

/** The server as a function from request to response, without a port. */
export interface Application {
  handle(request: Request, caller?: Caller): Promise<Response>;
  close(): void;
}

interface Caller {
  /** Only callers on this machine may see and change the keys, and use its ChatGPT account. */
  readonly fromThisMachine: boolean;
}

export interface ApplicationOptions {
  settings: Settings;
  feeds: readonly Feed[];
  services: LastingServices;
  /** Answers everything outside `/api/`. */
  pages: Pages;
  log: Log;
}

export type Pages = (request: Request, context: { settings: Settings; instance: string }) => Promise<Response>;

/** The feeds as built with one set of keys. */
interface Generation {
  readonly settings: Settings;
  /** The page reloads when this changes. */
  readonly instance: string;
  readonly router: Router;
  end(): void;
}

const DEFAULT_TIME_LIMIT_MS = 10_000;
const SLOW_MS = 3_000;
const OUTAGE_LOG_INTERVAL_MS = 10 * MINUTE_MS;

export function createApplication({ settings, feeds, services, pages, log }: ApplicationOptions): Application {
  let current = build(settings);
  let isClosed = false;
  /** When each failure of an outside service was last logged. */
  const outages = new Map<string, number>();

  function build(settings: Settings): Generation {
    log.hide(Object.values(settings.keys));
    const ending = new AbortController();
    const routes = feeds.flatMap((feed) => {
      try {
        return feed({ ...services, settings, signal: ending.signal });
      } catch (cause) {
        log.problem('A feed could not be built, the others go on', cause);
        return [];
      }
    });
    const router = createRouter([...createSetupRoutes({ settings, onSaved: rebuildSoon }), ...routes]);
    return { settings, instance: randomUUID(), router, end: () => ending.abort() };
  }

  /** Rebuilds the feeds once the current response has been sent. The port stays open. */
  function rebuildSoon(): void {
    setImmediate(() => {
      if (isClosed) return;
      current.end();
      current = build(withSavedKeys(current.settings));
    });
  }

  async function handle(request: Request, caller: Caller = { fromThisMachine: true }): Promise<Response> {
    const startedAt = performance.now();
    const url = new URL(request.url);
    const isApi = /^\/api(\/|$)/.test(url.pathname);
    const { instance } = current;
    const notes: CacheNote[] = [];
    let problem: unknown;
    let response: Response;
    try {
      checkHost(url, current.settings);
      const answer = isApi ? await callRoute(request, url, caller, notes) : await pages(request, current);
      if (answer === RESPONSE_ALREADY_SENT) return answer;
      response = await finish(request, answer);
    } catch (error) {
      problem = error;
      response = await finish(request, answerError(error));
    }
    if (isApi) response.headers.set('x-zlm-instance', instance);
    const cacheState = worstState(notes);
    if (cacheState && !response.headers.has('x-zlm-cache')) response.headers.set('x-zlm-cache', cacheState);
    const durationMs = Math.round(performance.now() - startedAt);
    const failure = problem ?? notes.find((note) => note.failure)?.failure;
    const isWorthALine = failure || response.status >= 400 || (isApi && durationMs >= SLOW_MS);
    if (isWorthALine && !isKnownOutage(failure)) {
      log.problem(`${request.method} ${url.pathname.slice(0, 200)} ${response.status} ${durationMs} ms`, failure);
    }
    return response;
  }

  /** An outage fails dozens of calls a minute for the same reason, which would bury everything else in the log. */
  function isKnownOutage(failure: unknown): boolean {
    const outage = failure instanceof HttpError ? failure.cause : failure;
    if (!(outage instanceof UpstreamError)) return false;
    const now = performance.now();
    const isKnown = now - (outages.get(outage.message) ?? Number.NEGATIVE_INFINITY) < OUTAGE_LOG_INTERVAL_MS;
    if (!isKnown) outages.set(outage.message, now);
    return isKnown;
  }

  async function callRoute(request: Request, url: URL, caller: Caller, notes: CacheNote[]): Promise<Response> {
    checkCaller(request, url);
    if (!caller.fromThisMachine && isForOwner(url)) {
      throw new HttpError(403, 'Keys and the ChatGPT sign-in are only for the machine that runs the server.');
    }
    const matches = current.router.match(url.pathname);
    const match = matches.get(request.method === 'HEAD' ? 'GET' : request.method);
    if (matches.size === 0) throw new HttpError(404, 'There is nothing at this address.');
    if (!match) {
      const allow = [...matches.keys(), ...(matches.has('GET') ? ['HEAD'] : [])].join(', ');
      throw new HttpError(405, 'This address does not take this method.', { headers: { allow } });
    }
    const answer = await withCacheNotes(() => answerInTime(request, match));
    notes.push(...answer.notes);
    return answer.result;
  }

  return {
    handle,
    close() {
      isClosed = true;
      current.end();
    },
  };
}

async function answerInTime(request: Request, { route, segments }: Match): Promise<Response> {
  const tooLate = () => new HttpError(504, 'This took too long.');
  const limit = createDeadline(route.timeLimitMs ?? DEFAULT_TIME_LIMIT_MS, tooLate);
  const work = (async () => route.handle(request, { segments, signal: limit.signal }))();
  try {
    return await limit.race(work);
  } catch (error) {
    work.then((late) => late.body?.cancel()).catch(() => {});
    throw error;
  } finally {
    limit.release();
  }
}

async function finish(request: Request, response: Response): Promise<Response> {
  const headers = new Headers(response.headers);
  headers.set('x-content-type-options', 'nosniff');
  if (!headers.has('cache-control')) headers.set('cache-control', 'no-store');
  if (request.method === 'HEAD') await response.body?.cancel();
  const body = request.method === 'HEAD' ? null : response.body;
  return compress(request, new Response(body, { status: response.status, headers }));
}
