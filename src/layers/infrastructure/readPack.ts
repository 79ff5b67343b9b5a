import { fetchAndRead } from '../../app/sources/fetchJson.ts';

export interface PackRequest {
  label: string;
  signal?: AbortSignal | null;
  timeoutMs?: number;
  fetchImpl?: typeof fetch;
  httpError?: (response: Response) => Error;
}

/** A pack's address stays when a better pack comes, so the browser's copy is checked each time. */
export function readPack(url: string, request: PackRequest): Promise<string> {
  return fetchAndRead(url, { timeoutMs: 60_000, ...request, cache: 'no-cache' }, (response) => response.text());
}
