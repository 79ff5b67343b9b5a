import { ToolError } from '../../runtime/toolError.ts';

const PANEL_MAX_IN_FLIGHT = 6;
const PANEL_MAX_WAITING = 256;
const PANEL_HOLD_MS = 120_000;
const PANEL_MAX_HELD_BYTES = 256 * 1024 ** 2;

export interface HeldResponse {
  readonly path: string;
  readonly record: object;
  readonly bytes: Uint8Array;
}

/** Of one app: the panel's requests in flight, and the large answers whose later parts it has yet to fetch. */
export class PanelState {
  /** The least recently used first. */
  readonly #held = new Map<string, HeldResponse & { readonly expires: number }>();
  /** In order of arrival. */
  readonly #waiting = new Set<() => void>();
  #inFlight = 0;

  async inTurn<Result>(signal: AbortSignal | undefined, request: () => Promise<Result>): Promise<Result> {
    signal?.throwIfAborted();
    if (this.#inFlight < PANEL_MAX_IN_FLIGHT) this.#inFlight++;
    else await this.#wait(signal);
    try {
      return await request();
    } finally {
      const [next] = this.#waiting;
      if (next) next();
      else this.#inFlight--;
    }
  }

  /** Also renews an answer that is held already. */
  hold(id: string, response: HeldResponse, now: number): void {
    this.#held.delete(id);
    let bytes = [response, ...this.#held.values()].reduce((sum, each) => sum + each.bytes.length, 0);
    for (const [oldestId, oldest] of this.#held) {
      if (bytes <= PANEL_MAX_HELD_BYTES) break;
      this.#held.delete(oldestId);
      bytes -= oldest.bytes.length;
    }
    this.#held.set(id, { ...response, expires: now + PANEL_HOLD_MS });
  }

  held(id: string): HeldResponse | undefined {
    return this.#held.get(id);
  }

  dropExpired(now: number): void {
    for (const [id, { expires }] of this.#held) if (expires <= now) this.#held.delete(id);
  }

  #wait(signal: AbortSignal | undefined): Promise<void> {
    if (this.#waiting.size >= PANEL_MAX_WAITING) {
      throw new ToolError('retry_later', 'The panel has too many requests waiting', { retryAfterSeconds: 1 });
    }
    return new Promise((resolve, reject) => {
      const leave = () => {
        this.#waiting.delete(leave);
        signal?.removeEventListener('abort', leave);
        if (signal?.aborted) reject(signal.reason);
        else resolve();
      };
      this.#waiting.add(leave);
      signal?.addEventListener('abort', leave);
    });
  }
}
