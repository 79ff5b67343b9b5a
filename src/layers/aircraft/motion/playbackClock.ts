import { clamp } from '../../../lib/clamp.ts';

/** How much faster or slower than real the shown time may run to get where it should be … */
const CATCH_UP = 0.25;
/** … and it takes about so long, as a lurch of the whole fleet would be seen. */
const CATCH_UP_MS = 60_000;
/** Farther off, it jumps there. */
const MAX_CATCH_UP_MS = 30_000;
/** Nobody asks for the time for so long unless the page is hidden or the device asleep. */
const ASLEEP_MS = 10_000;

export interface PlaybackClockOptions {
  /** How far behind the present the fleet is shown. */
  delayMs: number;
  now?: () => number;
}

/**
 * The moment that is shown: a fixed delay behind the present, so that an aircraft with fresh reports flies between two
 * known places. It counts in the feed's time, so the error of the browser's clock drops out.
 */
export class PlaybackClock {
  readonly #delayMs: number;
  readonly #now: () => number;
  #lagMs: number;
  #wantedLagMs: number;
  #askedAtMs: number | null = null;
  /** When the feed last answered, in its own time. */
  #answeredAtMs: number | null = null;

  constructor({ delayMs, now = Date.now }: PlaybackClockOptions) {
    this.#delayMs = delayMs;
    this.#now = now;
    this.#lagMs = delayMs;
    this.#wantedLagMs = delayMs;
  }

  /** Milliseconds since 1970. Never runs backwards between two answers, whatever the browser's clock does. */
  shownMs(): number {
    const now = this.#now();
    const elapsedMs = now - (this.#askedAtMs ?? now);
    this.#askedAtMs = now;
    const wentOnAlone =
      elapsedMs > ASLEEP_MS &&
      this.#answeredAtMs !== null &&
      now - this.#lagMs > this.#answeredAtMs + 2 * this.#delayMs;
    if (elapsedMs < 0 || wentOnAlone) {
      // After a night's sleep the fleet flies on from where it was, until there is news.
      this.#lagMs += elapsedMs;
    } else {
      const missingMs = this.#wantedLagMs - this.#lagMs;
      const maxMs = elapsedMs * CATCH_UP;
      const stepMs = missingMs * Math.min(1, elapsedMs / CATCH_UP_MS);
      if (Math.abs(missingMs) <= MAX_CATCH_UP_MS) this.#lagMs += clamp(stepMs, -maxMs, maxMs);
    }
    return now - this.#lagMs;
  }

  /** Tells the feed's time at the answer that has just come. The shown time may jump here, and only here. */
  observe(answeredAtMs: number): void {
    const isFirst = this.#answeredAtMs === null;
    this.#answeredAtMs = answeredAtMs;
    this.#wantedLagMs = this.#now() - answeredAtMs + this.#delayMs;
    if (isFirst || Math.abs(this.#wantedLagMs - this.#lagMs) > MAX_CATCH_UP_MS) this.#lagMs = this.#wantedLagMs;
  }

  getDiagnostics() {
    return { lagMs: this.#lagMs, wantedLagMs: this.#wantedLagMs, answeredAtMs: this.#answeredAtMs };
  }
}
