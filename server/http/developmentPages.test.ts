import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readSettings } from '../settings.ts';
import { createDevelopmentPages } from './developmentPages.ts';
import type { HttpError } from './httpError.ts';

test('the bundler serves sources, but no key file, and takes no command from a foreign page', {
  timeout: 60_000,
}, async () => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'zelmora-')));
  await mkdir(join(folder, 'src'));
  for (const name of ['src/a.json', 'account.json']) await writeFile(join(folder, name), '{"content":1}');
  const server = createServer();
  let connection: Parameters<typeof createDevelopmentPages>[0]['connectionOf'];
  const bundler = await createDevelopmentPages({
    folder,
    server,
    allowedHosts: [],
    connectionOf: (request) => connection(request),
  });
  const context = { settings: readSettings({}, join(folder, '.env')), instance: '' };
  server.on('request', (incoming, outgoing) => {
    connection = () => ({ incoming, outgoing });
    const request = new Request(`http://localhost${incoming.url}`, { headers: incoming.headers as HeadersInit });
    bundler.pages(request, context).catch(({ status }: HttpError) => outgoing.writeHead(status).end());
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(async () => {
    await bundler.close();
    server.closeAllConnections();
    server.close();
    await rm(folder, { recursive: true, maxRetries: 3 });
  });

  const status = async (path: string, headers = {}) =>
    (await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`, { headers })).status;
  expect(await status('/src/a.json')).toBe(200);
  expect(await status('/account.json')).toBe(403);
  expect(await status('/__open-in-editor', { 'sec-fetch-site': 'cross-site' })).toBe(403);
});
