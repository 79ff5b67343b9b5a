import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROVIDER_KEYS, type ProviderKeyName } from '../contract/keySetupCore.ts';
import { messageOf } from '../contract/messageOf.ts';
import { readEnvText } from './files/readEnvText.ts';
import { createLog } from './log.ts';
import { OUTSIDE_PACKS } from './packs/index.ts';
import { readSettings, type Settings } from './settings.ts';
import { startServer } from './startServer.ts';

const dev = process.argv.includes('--dev');
const log = createLog();

try {
  const settings = readSettings(process.env, join(import.meta.dirname, '..', '.env'));
  const server = await startServer(settings, { dev, log, packs: OUTSIDE_PACKS });
  console.log(describeStart(server.url, settings));

  // An unexpected error in one feed must not end the server.
  process.on('uncaughtException', (error) => log.problem('A feed failed unexpectedly', error));

  let isEnding = false;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, async () => {
      if (isEnding) return;
      isEnding = true;
      await server.close();
      process.exit(0);
    });
  }
} catch (error) {
  console.error(messageOf(error));
  process.exit(1);
}

function describeStart(url: string, { keys, host, envFile }: Settings): string {
  const lines = [`Zelmora runs at ${url}`, '', 'Without any key: the globe with imagery, terrain and live aircraft.'];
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
  if (!/^(127\.|::1$|localhost$)/.test(host)) {
    lines.push('', 'Other machines can reach this server and use its keys. Clear ZLM_HOST to keep it to yourself.');
  }
  if (existsSync(envFile) && readEnvText(readFileSync(envFile)) === null) {
    lines.push('', 'POWER UP can not save keys, as .env is not UTF-8 text. Save it as UTF-8 in an editor.');
  }
  return lines.join('\n');
}
