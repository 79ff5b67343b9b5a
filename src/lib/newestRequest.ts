import { joinSignals } from './abort.ts';

/** At most one request of a kind runs: starting the next aborts the one before. */
export class NewestRequest {
  #running: AbortController | null = null;

  get isRunning(): boolean {
    return this.#running !== null;
  }

  /** The signal is aborted when the result no longer counts. `finish` tells `isRunning` that it has ended. */
  start(caller?: AbortSignal | null): { signal: AbortSignal; finish(): void } {
    this.cancel();
    const request = new AbortController();
    this.#running = request;
    const finish = () => {
      if (this.#running === request) this.#running = null;
    };
    return { signal: joinSignals(request.signal, caller)!, finish };
  }

  cancel(): void {
    this.#running?.abort();
    this.#running = null;
  }
}
