import { messageOf } from '../../../contract/messageOf.ts';
import { type FetchOptions, fetchAndRead } from '../../app/sources/fetchJson.ts';
import { LiveSourceError } from '../../app/sources/liveSource.ts';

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
