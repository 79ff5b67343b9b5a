import { isIP } from 'node:net';

/** A service may redirect within its host, or to a listed public host. Anything else could be the user's network. */
export function mayRedirect(from: URL, to: URL, listedHosts: readonly string[]): boolean {
  if (to.host === from.host) return to.protocol === from.protocol || to.protocol === 'https:';
  // HTTPS only: should a listed name resolve to a private address, the machine there has no certificate for it.
  if (to.protocol !== 'https:' || to.port || !isPublicName(to.hostname)) return false;
  return listedHosts.some((host) =>
    host.startsWith('*.') ? to.hostname.endsWith(host.slice(1)) : to.hostname === host,
  );
}

function isPublicName(hostname: string): boolean {
  return hostname.includes('.') && !isIP(hostname) && !/\.(localhost|local|internal|lan|home\.arpa)\.?$/.test(hostname);
}

const HARMLESS_HEADER = /^(accept(-.+)?|range|user-agent|if-.+)$/i;

/** Any other header may hold a key, which is meant for the first host alone. */
export function headersForOtherHost(headers: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => HARMLESS_HEADER.test(name)));
}
