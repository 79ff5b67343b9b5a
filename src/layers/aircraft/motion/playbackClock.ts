import { clamp } from '../../../lib/clamp.ts';

/** A picture this much later than the last is a new one; feeds that tell only its age date the same one anew. */
const SAME_PICTURE_MS = 5_000;
/** Longer without a new picture is a failure, not the feed's pace. */
const MAX_PACE_MS = 150_000;
/** With quick feeds the shown time may run a little past the newest picture … */
const AHEAD_MS = 10_000;
/** … with slow ones a reserve is worth more: by then turning and braking aircraft are far from where one would guess. */
const RESERVE = 1.2;
/** How much faster or slower than real the shown time may run to get where it should be … */
const CATCH_UP = 0.25;
/** … and it takes about so long, as a lurch of the whole fleet would be seen. */
const CATCH_UP_MS = 60_000;
/** Farther off, it jumps there. */
const MAX_CATCH_UP_MS = 120_000;
/** Nobody asks for the time for so long unless the page is hidden or the device asleep. */
const ASLEEP_MS = 10_000;

export interface PlaybackClockOptions {
  /** How far behind the present a feed that keeps up is shown. */
  delayMs: number;
  /** How often the feed has news, until that is known better. */
  expectedPaceMs?: number;
  now?: () => number;
}

/**
 * The moment of the past that is shown, in the feed's own time. It lies so far back that the next picture nearly always
 * arrives before it is needed: aircraft then fly between two known places, and nothing has to be guessed and taken back.
 * So it follows the feed's pace, and the error of the browser's clock drops out.
 */
export class PlaybackClock {
  readonly #delayMs: number;
  readonly #now: () => number;
  #lagMs: number;
  #wantedLagMs: number;
  #askedAtMs: number | null = null;
  #newestMs: number | null = null;
  #newestCameAtMs = 0;
  /** How old the newest picture was when it came; negative when the browser's clock is slow. */
  #ageMs = 0;
  #paceMs: number;

  constructor({ delayMs, expectedPaceMs = delayMs, now = Date.now }: PlaybackClockOptions) {
    this.#delayMs = delayMs;
    this.#now = now;
    this.#lagMs = delayMs;
    this.#wantedLagMs = delayMs;
    this.#paceMs = expectedPaceMs;
  }

  /** Milliseconds since 1970. Never runs backwards between two pictures, whatever the browser's clock does. */
  shownMs(): number {
    const now = this.#now();
    const elapsedMs = now - (this.#askedAtMs ?? now);
    this.#askedAtMs = now;
    const wentOnAlone =
      elapsedMs > ASLEEP_MS && this.#newestMs !== null && now - this.#lagMs > this.#newestMs + this.#paceMs;
    if (elapsedMs < 0 || wentOnAlone) {
      // After a night's sleep the fleet flies on from where it was, until there is news.
      this.#lagMs += elapsedMs;
    } else {
      const missingMs = this.#wantedLagMs - this.#lagMs;
      const mostMs = elapsedMs * CATCH_UP;
      const stepMs = missingMs * Math.min(1, elapsedMs / CATCH_UP_MS);
      if (Math.abs(missingMs) <= MAX_CATCH_UP_MS) this.#lagMs += clamp(stepMs, -mostMs, mostMs);
    }
    return now - this.#lagMs;
  }

  /** Tells when the picture that has just come was taken. The shown time may jump here, and only here. */
  observe(takenAtMs: number): void {
    const now = this.#now();
    const isFirst = this.#newestMs === null;
    const paceMs = isFirst ? this.#paceMs : takenAtMs - this.#newestMs!;
    if (isFirst || paceMs > SAME_PICTURE_MS) {
      this.#newestMs = takenAtMs;
      this.#newestCameAtMs = now;
      this.#ageMs = now - takenAtMs;
      if (paceMs > this.#paceMs && paceMs <= MAX_PACE_MS) this.#paceMs = paceMs;
      else if (paceMs < this.#paceMs) this.#paceMs += (paceMs - this.#paceMs) / 4;
    } else {
      // The next one can't come before the next question.
      const soonestMs = now - this.#newestCameAtMs + this.#delayMs;
      this.#paceMs = Math.max(this.#paceMs, Math.min(soonestMs, MAX_PACE_MS));
    }
    this.#wantedLagMs =
      Math.min(0, this.#ageMs) + Math.max(this.#delayMs, Math.max(0, this.#ageMs) + this.#paceMs * RESERVE - AHEAD_MS);
    if (isFirst || Math.abs(this.#wantedLagMs - this.#lagMs) > MAX_CATCH_UP_MS) this.#lagMs = this.#wantedLagMs;
  }

  getDiagnostics() {
    return { lagMs: this.#lagMs, wantedLagMs: this.#wantedLagMs, paceMs: this.#paceMs, newestMs: this.#newestMs };
  }
}
