import { messageOf } from '../../../contract/messageOf.ts';
import { type FetchOptions, fetchAndRead } from '../../app/sources/fetchJson.ts';
import { LiveSourceError } from '../../app/sources/liveSource.ts';
import { joinSignals } from '../../lib/abort.ts';

export interface WeatherSourceOptions {
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
}

/** Fails with "<label> HTTP 503", "<label> request timed out", or the words of what `read` throws. */
export function fetchWeather<Result>(
  url: string,
  { label, ...options }: FetchOptions,
  read: (response: Response, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const httpError = ({ status }: Response) => new Error(`${label} HTTP ${status}`);
  return fetchAndRead(
    url,
    { redirect: 'error', ...options, label: `${label} request`, httpError },
    (response, signal) =>
      read(response, signal).catch((error: unknown) => {
        throw new LiveSourceError('malformed', messageOf(error));
      }),
  );
}

/** At most one request of a kind runs: starting the next aborts the one before. */
export class NewestRequest {
  #running: AbortController | null = null;

  get isRunning(): boolean {
    return this.#running !== null;
  }

  /** The signal is aborted when the result no longer counts. Call `finish` however the request ends. */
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
