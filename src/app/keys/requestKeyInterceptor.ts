import { attempt } from '../../lib/attempt.ts';
import { type KeyName, KeyStore } from './keyStore.ts';

declare global {
  interface Window {
    __zlm_fetch_interceptor_installed?: boolean;
  }
}

const KEY_HEADERS: readonly (readonly [header: string, keyName: KeyName])[] = [
  ['x-firms-map-key', 'FIRMS_MAP_KEY'],
  ['x-tomtom-key', 'TOMTOM_API_KEY'],
  ['x-aisstream-key', 'AISSTREAM_API_KEY'],
];

/**
 * Sends the user's own keys along with every request to the companion server, and to nobody else. Callers look `fetch`
 * up at each call, so nobody has to know.
 */
export function installKeyHeaderInterceptor(keyStore: Pick<KeyStore, 'getKey'> = new KeyStore()): void {
  if (typeof window === 'undefined' || !window.fetch || window.__zlm_fetch_interceptor_installed) return;
  window.__zlm_fetch_interceptor_installed = true;

  const plainFetch = window.fetch.bind(window);
  window.fetch = async (target, options) => {
    const request = target instanceof Request ? target : null;
    if (!isCompanionServer(request?.url ?? String(target))) return plainFetch(target, options);
    const headers = new Headers(options?.headers ?? request?.headers);
    for (const [header, keyName] of KEY_HEADERS) {
      if (!headers.has(header)) setHeader(headers, header, keyStore.getKey(keyName));
    }
    return plainFetch(target, { ...options, headers });
  };
}

function isCompanionServer(url: string): boolean {
  if (!url.includes('/api/') || !URL.canParse(url, document.baseURI)) return false;
  return new URL(url, document.baseURI).origin === location.origin;
}

function setHeader(headers: Headers, header: string, key: string): void {
  // When no header can carry this key, the others still can.
  if (key) attempt(() => headers.set(header, key));
}
