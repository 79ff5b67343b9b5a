import { DEFAULT_TIME_LIMIT_MS } from './boundedFetch.ts';
import { noteCache } from './cacheNotes.ts';
import { createDeadline } from './deadline.ts';
import { createMemoryCache } from './memoryCache.ts';
import { type Keeping, type Kept, SECOND_MS } from './upstream.ts';
import { UpstreamError } from './upstreamError.ts';

/** A cache for costly work: concurrent callers share one run, and get the last good result when it fails. */
export interface Keeper {
  keep<T>(task: Task<T>): Promise<Kept<T>>;
  /** The cached copy, however old. */
  find<T>(key: string): Copy<T> | undefined;
  /** Adds a copy from elsewhere, such as the disk. */
  add(key: string, copy: Copy): void;
  getDiagnostics(): { cachedEntries: number; cachedBytes: number };
}

interface Task<T> extends Keeping {
  key: string;
  /** The service's name, for messages. */
  title: string;
  timeLimitMs?: number;
  make(signal: AbortSignal): Promise<Copy<T>>;
}

export interface Copy<T = unknown> {
  value: T;
  fetchedAt: number;
  confirmedAt: number;
  /** Set when a part of it was old already: it is then renewed soon. */
  failure?: UpstreamError;
  /** Validators of the answer, with which the service can say "not modified". */
  etag?: string | null;
  lastModified?: string | null;
}

export interface KeeperOptions {
  maxBytes: number;
  now: () => number;
  /** Aborts all work. */
  signal?: AbortSignal;
}

const DEFAULT_FAILURE_MS = 10 * SECOND_MS;
const MEMORY_FOR_FAILURES = 1024 ** 2;

export function createKeeper({ maxBytes, now, signal }: KeeperOptions): Keeper {
  const copies = createMemoryCache<Copy>(maxBytes);
  // A separate cache, or one playback of weather frames would evict every other response.
  const pictures = createMemoryCache<Copy>(maxBytes);
  const store = (key: string, copy: Copy) => (ArrayBuffer.isView(copy.value) ? pictures : copies).set(key, copy);
  const failures = createMemoryCache<{ error: UpstreamError; at: number }>(MEMORY_FOR_FAILURES);
  const underWay = new Map<string, Promise<Copy>>();

  function find<T>(key: string): Copy<T> | undefined {
    const [copy, picture] = [copies.get(key), pictures.get(key)];
    return (copy && copy.confirmedAt >= (picture?.confirmedAt ?? 0) ? copy : picture) as Copy<T> | undefined;
  }
  /** False for a time in the future too, so that entries still expire after the clock is set back. */
  const isWithin = (since: number, lengthMs: number) => now() >= since && now() - since < lengthMs;

  async function keep<T>(task: Task<T>): Promise<Kept<T>> {
    const { key, freshMs, failureMs = DEFAULT_FAILURE_MS } = task;
    const copy = find<T>(key);
    if (copy && isWithin(copy.confirmedAt, copy.failure ? Math.min(failureMs, freshMs) : freshMs)) {
      return give(copy, 'HIT');
    }
    const failed = failures.get(key);
    if (failed && isWithin(failed.at, failureMs)) return giveOld(task, failed.error);
    try {
      const work = (underWay.get(key) as Promise<Copy<T>> | undefined) ?? start(task);
      return give(await waitFor(task, work), 'MISS');
    } catch (error) {
      return giveOld(task, error);
    }
  }

  /** Starts the work. It continues when all callers have left, and fills the cache. */
  function start<T>({ key, title, timeLimitMs = DEFAULT_TIME_LIMIT_MS, freshMs, staleMs = 0, make }: Task<T>) {
    const tooLate = () => new UpstreamError('timeout', `${title} did not answer in time.`);
    const deadline = createDeadline(timeLimitMs, tooLate, signal);
    const work = deadline
      .race(make(deadline.signal))
      .then(
        (copy) => {
          if (freshMs > 0 || staleMs > 0) store(key, copy);
          return copy;
        },
        (cause) => {
          const error =
            cause instanceof UpstreamError ? cause : new UpstreamError('failed', `${title} gave no answer.`, { cause });
          failures.set(key, { error, at: now() });
          throw error;
        },
      )
      .finally(() => {
        deadline.release();
        underWay.delete(key);
      });
    work.catch(() => {});
    underWay.set(key, work);
    return work;
  }

  async function waitFor<T>({ title, patienceMs }: Task<T>, work: Promise<Copy<T>>): Promise<Copy<T>> {
    if (patienceMs === undefined) return work;
    const tooLate = () => new UpstreamError('timeout', `${title} has not answered yet.`);
    const patience = createDeadline(patienceMs, tooLate);
    return patience.race(work).finally(patience.release);
  }

  function giveOld<T>({ key, staleMs = 0 }: Task<T>, error: unknown): Kept<T> {
    const copy = find<T>(key);
    if (!(error instanceof UpstreamError) || !copy || !isWithin(copy.confirmedAt, staleMs)) throw error;
    return give({ ...copy, failure: error }, 'HIT');
  }

  function give<T>({ value, fetchedAt, confirmedAt, failure }: Copy<T>, state: 'HIT' | 'MISS'): Kept<T> {
    noteCache({ state: failure ? 'STALE-ERROR' : state, fetchedAt, failure });
    return { value, fetchedAt, confirmedAt, stale: failure !== undefined, failure };
  }

  return {
    keep,
    find,
    add: store,
    getDiagnostics: () => ({ cachedEntries: copies.size + pictures.size, cachedBytes: copies.bytes + pictures.bytes }),
  };
}
