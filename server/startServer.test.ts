import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { Feed } from './feeds/feed.ts';
import { createLog } from './log.ts';
import { readSettings } from './settings.ts';
import { type RunningServer, startServer } from './startServer.ts';

const MAX_BYTES = 1024 ** 2;
const BOMB = gzipSync(new Uint8Array(16 * MAX_BYTES));

/** How an outside service can go wrong, by path. */
const HOSTILE: Record<string, RequestListener> = {
  '/hang': () => {},
  '/half': (_, response) => void response.writeHead(200).write('{'),
  '/cut': (_, response) => void response.writeHead(200).write('{', () => response.destroy()),
  '/endless': (_, response) => {
    const more = () => {
      while (!response.destroyed && response.write('x'.repeat(65_536)));
      response.once('drain', more);
    };
    more();
  },
  '/bomb': (_, response) => void response.writeHead(200, { 'content-encoding': 'gzip' }).end(BOMB),
  '/nonsense': (_, response) => void response.writeHead(200, { 'content-encoding': 'gzip' }).end('no gzip'),
  '/fine': (_, response) => void response.end('{"level":1}'),
};

const outside = createServer((incoming, outgoing) => HOSTILE[incoming.url!]!(incoming, outgoing));
const lines: string[] = [];
let folder: string;
let server: RunningServer;

beforeAll(async () => {
  await new Promise<void>((resolve) => outside.listen(0, '127.0.0.1', resolve));
  const base = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
  const gauge: Feed = ({ upstream }) => [
    {
      method: 'GET',
      path: '/api/tides/:path',
      async handle(_, { segments }) {
        const url = `${base}/${segments.path}`;
        const { value } = await upstream.get({
          url,
          freshMs: 0,
          timeLimitMs: 2000,
          maxBytes: MAX_BYTES,
          read: (answer) => answer.json(),
        });
        return Response.json(value);
      },
    },
  ];
  folder = await mkdtemp(join(tmpdir(), 'zelmora-'));
  const log = createLog((line) => lines.push(line));
  server = await startServer(readSettings({ ZLM_ALLOWED_HOSTS: 'globe.example' }, join(folder, '.env')), {
    port: 0,
    feeds: [gauge],
    log,
  });
});

afterAll(async () => {
  await server.close();
  outside.closeAllConnections();
  outside.close();
  await rm(folder, { recursive: true });
});

test('hostile services delay nobody else, fill no memory, and end in a plain error', async () => {
  const call = async (path: string) => {
    const response = await fetch(`${server.url}/api/tides/${path}`);
    return [path, response.status, await response.json()];
  };
  const hostile = Promise.all(['hang', 'half', 'cut', 'endless', 'bomb', 'nonsense'].map(call));
  const quickest = await Promise.race([hostile, fetch(`${server.url}/api/setup/status`)]);
  expect(quickest).toMatchObject({ status: 200 });

  const error = expect.any(String);
  expect(await hostile).toEqual([
    ['hang', 504, { error }],
    ['half', 504, { error }],
    ['cut', 502, { error }],
    ['endless', 502, { error }],
    ['bomb', 502, { error }],
    ['nonsense', 502, { error }],
  ]);
  expect(await call('fine')).toEqual(['fine', 200, { level: 1 }]);
});

test.each([
  ['/api/setup/status', 200],
  ['/api/setup/status?x=/../', 200],
  ['/api/x/../setup/status', 404],
  ['/api/x/%2e%2E/setup/status', 404],
  ['/api/./setup/status', 404],
  ['/api\\setup\\status', 404],
  ['//api/setup/status', 404],
  ['/api/setup//status', 404],
  ['/api/%73etup/status', 404],
  ['http://localhost/api/setup/status', 404],
])('folds nothing in the raw path: %s → %i', async (path, status) => {
  expect(await rawStatus(`GET ${path} HTTP/1.1\r\nHost: localhost`)).toBe(status);
});

test.each([
  ['Host: evil.example', 403],
  ['Host: 192.168.1.5:5180', 403],
  ['Host: localhost@evil.example', 400],
  ['X-Nothing: 1', 400],
  ['Host: [::1]:5180', 200],
])('answers only under its own names: %s → %i', async (header, status) => {
  expect(await rawStatus(`GET /api/setup/status HTTP/1.1\r\n${header}`)).toBe(status);
});

test.each([
  'Host: globe.example',
  'Host: localhost\r\nX-Forwarded-For: 203.0.113.9',
  'Host: localhost\r\nVia: 1.1 proxy',
])('keeps the keys from strangers behind a proxy on this machine: %j', async (headers) => {
  expect(await rawStatus(`GET /api/nothing HTTP/1.1\r\n${headers}`)).toBe(404);
  expect(await rawStatus(`GET /api/setup/status HTTP/1.1\r\n${headers}`)).toBe(403);
});

test('closes the stream of a caller who left before it began', async () => {
  const leaving = new AbortController();
  const cancel = vi.fn();
  const camera: Feed = () => [
    {
      method: 'GET',
      path: '/api/camera',
      async handle({ signal }) {
        leaving.abort();
        await new Promise((resolve) => signal.addEventListener('abort', resolve));
        return new Response(new ReadableStream({ cancel }), { headers: { 'content-type': 'video/mp4' } });
      },
    },
  ];
  const other = await startServer(readSettings({}, join(folder, '.env')), { port: 0, feeds: [camera] });
  onTestFinished(other.close);
  await expect(fetch(`${other.url}/api/camera`, { signal: leaving.signal })).rejects.toThrow();
  await vi.waitFor(() => expect(cancel).toHaveBeenCalled(), 4000);
});

test('logs no query', async () => {
  await fetch(`${server.url}/api/nothing?key=secret`);
  expect(lines.at(-1)).toMatch(/^GET \/api\/nothing 404 \d+ ms/);
});

test('a busy port is told plainly', async () => {
  const port = Number(new URL(server.url).port);
  const start = startServer(readSettings({}, join(folder, '.env')), { port, feeds: [] });
  await expect(start).rejects.toThrow(`Port ${port} is in use.`);
});

/** Sends the head as it stands: `fetch` would tidy it up. */
async function rawStatus(head: string): Promise<number> {
  const socket = connect(Number(new URL(server.url).port), '127.0.0.1');
  socket.write(`${head}\r\nConnection: close\r\n\r\n`);
  let answer = '';
  for await (const chunk of socket) answer += chunk;
  return Number(answer.split(' ')[1]);
}
