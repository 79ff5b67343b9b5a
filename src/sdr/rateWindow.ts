const WINDOW_MS = 1_000;

/** Counts things, and tells about once a second how many came per second. */
export class RateWindow {
  #startedAt = 0;
  #count = 0;

  restart(now: number): void {
    this.#startedAt = now;
    this.#count = 0;
  }

  /** Null while the window is still open. */
  add(count: number, now: number): number | null {
    this.#count += count;
    const elapsedMs = now - this.#startedAt;
    if (elapsedMs >= 0 && elapsedMs < WINDOW_MS) return null;
    const rate = elapsedMs < 0 ? null : (this.#count * 1000) / elapsedMs;
    this.restart(now);
    return rate;
  }
}
