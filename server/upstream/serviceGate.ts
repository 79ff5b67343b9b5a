import type { Pause, PauseBook } from './pauseBook.ts';
import { MINUTE_MS, SECOND_MS } from './upstream.ts';
import { UpstreamError } from './upstreamError.ts';

/** Limits the calls to one outside service: a rate-limited queue, and a pause after refusals. */
export interface ServiceGate {
  readonly title: string;
  readonly redirectHosts: readonly string[];
  /** Waits for a free slot. Returns a function that releases it. */
  enter(signal: AbortSignal, options?: { duringPause?: boolean }): Promise<() => void>;
  /** `status` is what the service refused with, if it answered at all. */
  pause(lengthMs: number, status?: number): void;
  /** Records a call's outcome. A service that times out three times in a row is paused. */
  note(outcome: 'answered' | 'silent'): void;
  getDiagnostics(): { name: string; underWay: number; waiting: number; pausedMs: number };
}

export interface ServiceGateOptions {
  title: string;
  /** Maximum number of concurrent calls. */
  atOnce?: number;
  /** From the start of one call to the start of the next. */
  spacingMs?: number;
  /** Calls beyond this many in any minute are refused. */
  perMinute?: number;
  redirectHosts?: readonly string[];
  now?: () => number;
  pauseBook?: PauseBook;
}

// A browser opens six connections to us. If each waited for a dead service, the whole page would stand still.
const SILENT_CALLS_IN_A_ROW = 3;
const PAUSE_AFTER_SILENCE_MS = 15 * SECOND_MS;

export function createServiceGate({
  title,
  atOnce = 6,
  spacingMs = 0,
  perMinute,
  redirectHosts = [],
  now = Date.now,
  pauseBook,
}: ServiceGateOptions): ServiceGate {
  const waiting = new Set<{ start(): void; refuse(reason: unknown): void }>();
  let underWay = 0;
  let lastStart = Number.NEGATIVE_INFINITY;
  let timer: NodeJS.Timeout | undefined;
  let lastPause: Pause = pauseBook?.find(title) ?? { since: 0, lengthMs: 0 };
  let silentCalls = 0;
  let recentCalls: number[] = [];

  function startNext(): void {
    // A long queue holds mostly what its callers have given up, such as the tiles of an earlier view.
    const next = [...waiting].at(waiting.size > atOnce && spacingMs === 0 ? -1 : 0);
    if (!next || timer || underWay >= atOnce) return;
    const waitMs = lastStart + spacingMs - performance.now();
    if (waitMs > 0) {
      timer = setTimeout(() => {
        timer = undefined;
        startNext();
      }, waitMs);
      return;
    }
    waiting.delete(next);
    underWay++;
    lastStart = performance.now();
    next.start();
    startNext();
  }

  function pausedMs(): number {
    const passed = now() - lastPause.since;
    // A clock that was set back must not stretch the pause.
    return passed < 0 ? 0 : Math.max(0, lastPause.lengthMs - passed);
  }

  function pause(lengthMs: number, status?: number): void {
    if (lengthMs <= pausedMs()) return;
    lastPause = { since: now(), lengthMs, status };
    pauseBook?.write(title, lastPause);
    for (const { refuse } of waiting) refuse(refusal());
  }

  function countCall(limit: number): void {
    recentCalls = recentCalls.filter((at) => at <= now() && now() - at < MINUTE_MS);
    if (recentCalls.length >= limit) {
      const retryAfterMs = recentCalls[0]! + MINUTE_MS - now();
      throw new UpstreamError('refused', `${title} can't be asked just now.`, { status: 429, retryAfterMs });
    }
    recentCalls.push(now());
  }

  const refusal = () =>
    new UpstreamError('refused', `${title} can't be asked just now.`, {
      status: lastPause.status,
      retryAfterMs: pausedMs(),
    });

  return {
    title,
    redirectHosts,
    pause,
    async enter(signal, { duringPause = false } = {}) {
      if (!duringPause && pausedMs() > 0) throw refusal();
      signal.throwIfAborted();
      if (perMinute) countCall(perMinute);
      await new Promise<void>((resolve, reject) => {
        const turn = {
          start() {
            signal.removeEventListener('abort', giveUp);
            resolve();
          },
          refuse(reason: unknown) {
            signal.removeEventListener('abort', giveUp);
            waiting.delete(turn);
            reject(reason);
          },
        };
        const giveUp = () => turn.refuse(signal.reason);
        signal.addEventListener('abort', giveUp);
        waiting.add(turn);
        startNext();
      });
      let left = false;
      return () => {
        if (left) return;
        left = true;
        underWay--;
        startNext();
      };
    },
    note(outcome) {
      silentCalls = outcome === 'silent' ? silentCalls + 1 : 0;
      if (silentCalls < SILENT_CALLS_IN_A_ROW) return;
      silentCalls = 0;
      pause(PAUSE_AFTER_SILENCE_MS);
    },
    getDiagnostics: () => ({ name: title, underWay, waiting: waiting.size, pausedMs: pausedMs() }),
  };
}
