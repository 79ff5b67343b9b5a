import { existsSync, readFileSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import { PROVIDER_KEYS, type ProviderKeyName } from '../contract/keySetupCore.ts';
import { messageOf } from '../contract/messageOf.ts';
import { PAGE_ADDRESSES } from '../contract/pageAddresses.ts';
import { readEnvText } from './files/readEnvText.ts';
import { isOpenToOthers } from './http/callers.ts';
import { createLog, createTerminalWriter } from './log.ts';
import { OUTSIDE_PACKS } from './packs/index.ts';
import { readSettings, type Settings } from './settings.ts';
import { startServer } from './startServer.ts';

const NO_CONNECTION = `
No outside service answers, so the globe shows its built-in map and few layers have data.
\`npm run world\` shows the whole program over a simulated Earth, without a connection.`;
const MAX_WAIT_MS = 10_000;

const dev = process.argv.includes('--dev');
const terminal = createTerminalWriter();
const log = createLog(terminal.write);

try {
  const settings = readSettings(process.env, join(import.meta.dirname, '..', '.env'));
  const server = await startServer(settings, { dev, log, packs: OUTSIDE_PACKS });
  console.log(describeStart(server.url, settings));
  void reachesAnyone(settings).then((isConnected) => isConnected || terminal.write(NO_CONNECTION));

  // An unexpected error in one feed must not end the server.
  process.on('uncaughtException', (error) => log.problem('A feed failed unexpectedly', error));

  let isEnding = false;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, async () => {
      if (isEnding) return;
      isEnding = true;
      await server.close();
      await terminal.exit();
    });
  }
} catch (error) {
  console.error(messageOf(error));
  process.exit(1);
}

function describeStart(url: string, { keys, host, envFile }: Settings): string {
  const lines = [
    `Zelmora runs at ${url}`,
    '',
    'Without any key: the globe with imagery, terrain and live aircraft.',
    'Without a connection or keys: `npm run world`, the whole program over a simulated Earth.',
  ];
  if (!keys.OPENSKY_CLIENT_ID || !keys.OPENSKY_CLIENT_SECRET) {
    lines.push(
      'Without an OpenSky account, the worldwide sky lasts about three hours a day; then only the region round the view.',
    );
  }
  const missing = PROVIDER_KEYS.filter((row) => !row.envVars.every((name) => keys[name as ProviderKeyName]));
  if (missing.length > 0) {
    lines.push('Keys switch on more; add them in the page (POWER UP) or in .env:');
    const names = missing.map((row) => row.envVars.join(' + '));
    const width = Math.max(...names.map((name) => name.length));
    lines.push(...missing.map((row, index) => `  ${names[index]!.padEnd(width)}  ${row.unlocks.split('. ', 1)[0]}`));
  }
  if (isOpenToOthers(host)) {
    const addresses = Object.values(networkInterfaces()).flatMap((each = []) => each);
    const outward = addresses.filter(({ internal, family }) => !internal && family === 'IPv4');
    const urls = outward.map(({ address }) => url.replace('localhost', address));
    // A server that listens to a single address has named it above.
    const place = url.includes('//localhost:') && urls.length > 0 ? ` at ${urls.join(' or ')}` : '';
    lines.push('', `Other machines can open this server${place}, and use its keys.`);
    lines.push('Clear ZLM_HOST to keep it to yourself.');
  }
  if (existsSync(envFile) && readEnvText(readFileSync(envFile)) === null) {
    lines.push('', 'POWER UP can not save keys, as .env is not UTF-8 text. Save it as UTF-8 in an editor.');
  }
  return lines.join('\n');
}

/** Asks three hosts that the page is about to call as well. Any answer will do, also a refusal. */
async function reachesAnyone({ pageAddresses, addresses }: Settings): Promise<boolean> {
  const esri = pageAddresses.esriImagery ?? PAGE_ADDRESSES.esriImagery.url;
  const osm = pageAddresses.osmTiles ?? PAGE_ADDRESSES.osmTiles.url;
  const answers = [esri, osm, addresses.openMeteo].map((url) =>
    fetch(url, { method: 'HEAD', redirect: 'manual', signal: AbortSignal.timeout(MAX_WAIT_MS) }),
  );
  return Promise.any(answers).then(
    () => true,
    () => false,
  );
}
