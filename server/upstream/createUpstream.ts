import { createBoundedFetch, describeAnswer } from './boundedFetch.ts';
import { withCacheNotes } from './cacheNotes.ts';
import type { DiskCache } from './diskCache.ts';
import { type Copy, createKeeper } from './keeper.ts';
import type { PauseBook } from './pauseBook.ts';
import { createServiceGate, type ServiceGate } from './serviceGate.ts';
import type { Kept, SharedTask, Upstream, UpstreamAnswer, UpstreamCall } from './upstream.ts';
import { UpstreamError } from './upstreamError.ts';

export interface UpstreamOptions {
  /** Services with a queue of their own, known by the beginning of their addresses. Others get one per host. */
  services?: readonly KnownService[];
  userAgent?: string;
  disk?: DiskCache;
  pauseBook?: PauseBook;
  /** For all answers in memory. */
  maxMemoryBytes?: number;
  /** Looked up at each call. */
  fetchImpl?: typeof fetch;
  now?: () => number;
  /** Aborts all calls. */
  signal?: AbortSignal;
}

interface KnownService {
  url: string;
  title: string;
  atOnce?: number;
  spacingMs?: number;
  perMinute?: number;
  redirectHosts?: readonly string[];
}

export function createUpstream({
  services = [],
  userAgent = 'Zelmora',
  disk,
  pauseBook,
  maxMemoryBytes = 256 * 1024 ** 2,
  fetchImpl = (...args) => fetch(...args),
  now = () => Date.now(),
  signal,
}: UpstreamOptions = {}): Upstream {
  const gates = createGates(services, { now, pauseBook });
  const bounded = createBoundedFetch({ userAgent, gateFor: gates.find, fetchImpl, now, signal });
  const keeper = createKeeper({ maxBytes: maxMemoryBytes, now, signal });
  const restoring = new Map<string, Promise<void>>();

  async function get<T>(call: UpstreamCall<T>): Promise<Kept<T>> {
    const key = call.key ?? describeCall(call);
    const { title } = gates.find(call.url);
    if (call.disk && !keeper.find(key)) await restore(key, call);
    return keeper.keep({
      ...call,
      key,
      title,
      async make(signal) {
        const old = keeper.find<T>(key);
        const answer = await bounded.fetch({
          ...call,
          signal,
          headers: { ...call.headers, ...conditions(old) },
          accept: old ? [...(call.accept ?? []), 304] : call.accept,
        });
        if (old && answer.status === 304) return { ...old, confirmedAt: answer.receivedAt };
        try {
          const copy = await readAnswer(call, answer);
          if (call.disk) disk?.write(key, answer);
          return copy;
        } catch (cause) {
          if (!(cause instanceof UpstreamError)) {
            throw new UpstreamError('unreadable', `${title} sent something unexpected.`, { cause });
          }
          // Some services ask for a rest only in the body.
          if (cause.retryAfterMs) gates.find(call.url).pause(cause.retryAfterMs, cause.status);
          throw cause;
        }
      },
    });
  }

  /** Loads a response from the disk cache; concurrent callers share one read. */
  function restore<T>(key: string, call: UpstreamCall<T>): Promise<void> {
    const work =
      restoring.get(key) ??
      Promise.resolve(disk?.read(key))
        .then(async (answer) => answer && keeper.add(key, await readAnswer(call, describeAnswer(answer))))
        .catch(() => {}) // an older version could read it, this one can't: fetch it anew
        .then(() => {
          restoring.delete(key);
        });
    restoring.set(key, work);
    return work;
  }

  function share<T>(task: SharedTask<T>): Promise<Kept<T>> {
    return keeper.keep({
      ...task,
      title: 'The service',
      async make(signal) {
        const { result, notes } = await withCacheNotes(() => task.make(signal));
        return {
          value: result,
          fetchedAt: Math.min(now(), ...notes.map((note) => note.fetchedAt)),
          confirmedAt: now(),
          failure: notes.find((note) => note.failure)?.failure,
        };
      },
    });
  }

  return {
    get,
    share,
    fetch: bounded.fetch,
    stream: bounded.stream,
    getDiagnostics: () => ({ services: gates.getDiagnostics(), ...keeper.getDiagnostics() }),
  };
}

function createGates(services: readonly KnownService[], options: { now: () => number; pauseBook?: PauseBook }) {
  const known = services
    .filter(({ url }) => url)
    .map((service) => ({ url: service.url, gate: createServiceGate({ ...service, ...options }) }))
    .sort((a, b) => b.url.length - a.url.length);
  const hosts = new Map<string, ServiceGate>();

  return {
    find(address: string | URL): ServiceGate {
      if (!URL.canParse(String(address))) throw new UpstreamError('failed', 'This service is switched off.');
      const { href, host } = new URL(address);
      const service = known.find(({ url }) => href.startsWith(url) && /^([/?#]|$)/.test(href.slice(url.length)));
      if (service) return service.gate;
      const gate = hosts.get(host) ?? createServiceGate({ title: host, ...options });
      hosts.set(host, gate);
      return gate;
    },
    getDiagnostics: () => [...known.map(({ gate }) => gate), ...hosts.values()].map((gate) => gate.getDiagnostics()),
  };
}

async function readAnswer<T>(call: UpstreamCall<T>, answer: UpstreamAnswer): Promise<Copy<T>> {
  const { headers, receivedAt } = answer;
  return {
    value: await call.read(answer),
    fetchedAt: receivedAt,
    confirmedAt: receivedAt,
    etag: headers.get('etag'),
    lastModified: headers.get('last-modified'),
  };
}

function describeCall({ method, url, headers, body = '' }: UpstreamCall<unknown>): string {
  const text = typeof body === 'string' ? body : Buffer.from(body).toString('base64');
  return JSON.stringify([method ?? (text ? 'POST' : 'GET'), url, headers, text]);
}

function conditions(old: Copy | undefined): Record<string, string> {
  if (old?.etag) return { 'if-none-match': old.etag };
  if (old?.lastModified) return { 'if-modified-since': old.lastModified };
  return {};
}
