import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocketServer } from 'ws';

// A connection that isn't closed cleanly can occupy one of the account's few places for days.
test("closing the terminal window ends the ships' connection cleanly", { timeout: 60_000 }, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-main-'));
  const ships = new WebSocketServer({ port: 0 });
  const server = spawn(process.execPath, ['--import', 'tsx', join(import.meta.dirname, 'main.ts')], {
    env: {
      ...process.env,
      PORT: '0',
      AISSTREAM_API_KEY: 'simulated',
      ZLM_AISSTREAM_URL: `http://127.0.0.1:${(ships.address() as AddressInfo).port}`,
      ZLM_CACHE_FOLDER: folder,
      ZLM_FETCH_PACKS: 'off',
    },
    stdio: 'ignore',
  });
  onTestFinished(() => {
    server.kill('SIGKILL');
    ships.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  });
  const code = await new Promise((resolve) => {
    ships.on('connection', (socket) => {
      socket.on('close', resolve);
      socket.once('message', () => server.kill('SIGHUP'));
    });
  });
  expect(code).toBe(1000);
});
