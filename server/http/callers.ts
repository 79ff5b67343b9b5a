import { HttpError } from './httpError.ts';

const LOCAL_NAMES = new Set(['localhost', '127.0.0.1', '[::1]']);

/** Rejects unknown host names. This prevents DNS rebinding, where a foreign site points its name at this machine. */
export function checkHost({ hostname }: URL, allowedHosts: readonly string[]): void {
  if (LOCAL_NAMES.has(hostname) || allowedHosts.includes(hostname)) return;
  throw new HttpError(403, 'This server does not answer under that name.');
}

/**
 * Rejects requests from other sites, which could spend the user's keys. Local programs send neither header and pass.
 */
export function checkCaller({ method, headers }: Request, { host, pathname }: URL): void {
  const origin = headers.get('origin');
  const site = headers.get('sec-fetch-site');
  const isOwn = origin !== null && URL.canParse(origin) && new URL(origin).host === host;
  const mustShowOrigin = method !== 'GET' && method !== 'HEAD' && /^\/api\/(setup|realtime)\//.test(pathname);
  if ((origin === null ? !mustShowOrigin : isOwn) && (site === null || site === 'same-origin' || site === 'none'))
    return;
  throw new HttpError(403, 'Only the page of this server may ask for this.');
}
