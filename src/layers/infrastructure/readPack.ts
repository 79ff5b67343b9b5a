import { type FetchOptions, fetchAndRead } from '../../app/sources/fetchJson.ts';

/** A pack's address stays when a better pack comes, so the browser's copy is checked each time. */
export function readPack(url: string, request: FetchOptions): Promise<string> {
  return fetchAndRead(url, { timeoutMs: 60_000, ...request, cache: 'no-cache' }, (response) => response.text());
}
