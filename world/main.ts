import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLog, createTerminalWriter } from '../server/log.ts';
import { OUTSIDE_PACKS } from '../server/packs/index.ts';
import { readSettings } from '../server/settings.ts';
import { startServer } from '../server/startServer.ts';
import { pictureOfEarth } from './drawing/earthPainter.ts';
import { reportsAt } from './earth/air/receivers.ts';
import { startWorld } from './worldServer.ts';

// Saved keys and caches go into a temporary folder, which is removed at exit.
const folder = mkdtempSync(join(tmpdir(), 'zelmora-world-'));
const world = await startWorld({ port: Number(process.env.ZLM_WORLD_PORT) || 0 });

// The first aircraft positions and the first tile take seconds to compute, so do that before a page asks.
reportsAt(1, world.clock.now() / 1000);
void pictureOfEarth('aerial', { z: 0, x: 0, y: 0 });

const { PORT, ZLM_HOST, ZLM_ALLOWED_HOSTS, ZLM_EMBED_ORIGINS } = process.env;
const given = { PORT, ZLM_HOST, ZLM_ALLOWED_HOSTS, ZLM_EMBED_ORIGINS };
const settings = readSettings(
  { ...world.settings, ...given, ZLM_CACHE_FOLDER: join(folder, 'cache') },
  join(folder, '.env'),
);
const terminal = createTerminalWriter();
const server = await startServer(settings, {
  dev: process.argv.includes('--dev'),
  packs: OUTSIDE_PACKS,
  log: createLog(terminal.write),
});

console.log(`Zelmora runs at ${server.url}, over a simulated Earth at ${world.url}

Make a service misbehave:  curl ${world.url}/world/faults -d '{"service":"esri-imagery","fault":{"kind":"hang"}}'
Let it recover:            curl ${world.url}/world/faults -d '{"service":"esri-imagery","fault":null}'
See who was asked:         curl ${world.url}/world/requests`);

let isEnding = false;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, async () => {
    if (isEnding) return;
    isEnding = true;
    await Promise.all([server.close(), world.close()]);
    rmSync(folder, { recursive: true, force: true });
    await terminal.exit();
  });
}
