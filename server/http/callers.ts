import { isIP, type Socket } from 'node:net';
import type { Settings } from '../settings.ts';
import { HttpError } from './httpError.ts';

const LOCAL_NAMES = new Set(['localhost', '127.0.0.1', '[::1]']);

/** Rejects unknown host names. This prevents DNS rebinding, where a foreign site points its name at this machine. */
export function checkHost({ hostname }: URL, { allowedHosts, host }: Pick<Settings, 'allowedHosts' | 'host'>): void {
  if (LOCAL_NAMES.has(hostname) || allowedHosts.includes(hostname)) return;
  // A foreign site can point only names at this machine, and must know its address to call that. But 0.0.0.0, and 127.0.0.1
  // written as IPv6, lead here from anywhere, and browsers don't say there which site asks, so `checkCaller` can't refuse it.
  const address = hostname.replace(/^\[|\]$/g, '');
  if (isOpenToOthers(host) && isIP(address) && address !== '0.0.0.0' && !address.startsWith('::')) return;
  throw new HttpError(403, 'This server does not answer under that name. ZLM_ALLOWED_HOSTS can add it.');
}

/** Whether a server that listens there can be reached from other machines. */
export function isOpenToOthers(host: string): boolean {
  return !/^(127\.|::1$|localhost$)/.test(host);
}

/**
 * Whether a browser on this machine asks. A proxy or tunnel here connects from this machine too, but for strangers: it
 * gives itself away by a public name or by these headers.
 */
export function isFromThisMachine(
  { url, headers }: Request,
  { remoteAddress = '', localAddress = '' }: Pick<Socket, 'remoteAddress' | 'localAddress'>,
  ownHost: string,
): boolean {
  const isLocal = remoteAddress === localAddress || /^(::ffff:)?127\.|^::1$/.test(remoteAddress);
  const { hostname } = new URL(url);
  const ownNames = [ownHost.toLowerCase(), localAddress.replace(/^::ffff:/, '')];
  const isOwnName = LOCAL_NAMES.has(hostname) || ownNames.includes(hostname.replace(/^\[|\]$/g, ''));
  return isLocal && isOwnName && !['x-forwarded-for', 'forwarded', 'via'].some((name) => headers.has(name));
}

/** Whether this is about the keys, or the ChatGPT account of whoever uses this machine. */
export function isForOwner({ pathname, searchParams }: URL): boolean {
  return /^\/api\/(setup\/|realtime\/oauth-)/.test(pathname) || searchParams.get('auth') === 'oauth';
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
