import { PROVIDER_KEYS, type ProviderKeyName } from '../../contract/keySetupCore.ts';
import type { PageEnvironment } from '../../contract/pageAddresses.ts';
import type { Settings } from '../settings.ts';

/** Adds this server's settings to the page's HTML. */
export function completePage(html: string, { settings, instance }: { settings: Settings; instance: string }): string {
  const environment = JSON.stringify(describeEnvironment(settings)).replaceAll('<', '\\u003c');
  const additions = [
    `<script type="application/json" id="zlm-env">${environment}</script>`,
    `<script>${reloadAfterKeyChange(instance)}</script>`,
  ].join('\n');
  return html.replace(/<\/head>/i, (end) => `${additions}\n${end}`);
}

function describeEnvironment({ keys, pageAddresses, embedOrigins, option }: Settings): PageEnvironment {
  const names = PROVIDER_KEYS.filter((row) => row.clientExposed).flatMap((row) => row.envVars as ProviderKeyName[]);
  return {
    keys: Object.fromEntries(names.flatMap((name) => (keys[name] ? [[name, keys[name]]] : []))),
    addresses: pageAddresses,
    embedOrigins,
    ...(keys.GOOGLE_MAPS_SERVER_API_KEY && { hasGoogleGeocoder: true }),
    noPlayersUserAgent: option('ZLM_NO_PLAYERS_USER_AGENT'),
  };
}

/** The settings panel promises that the page reloads itself once the server runs with the new keys. */
const reloadAfterKeyChange = (instance: string) => `
new PerformanceObserver((list) => {
  if (!list.getEntries().some(({ name }) => new URL(name).pathname === '/api/setup/keys')) return;
  let asked = 0;
  const timer = setInterval(async () => {
    if (++asked === 30) clearInterval(timer);
    const answer = await fetch('/api/setup/status', { method: 'HEAD' }).catch(() => null);
    const instance = answer?.headers.get('x-zlm-instance');
    if (instance && instance !== '${instance}') location.reload();
  }, 1000);
}).observe({ type: 'resource' });
`;
