import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFeedServices } from '../feedServices.ts';
import { createApplication } from '../http/application.ts';
import { createLog } from '../log.ts';
import { readSettings } from '../settings.ts';
import type { Feed } from './feed.ts';

const ORIGIN = 'http://localhost:5180';
const ENV_TEXT = `# my settings
PORT=5180
export FIRMS_MAP_KEY="old"   # from the mail

NOTE='two
lines'
`;

/** Tells which key it was built with. */
const keyTeller: Feed = ({ settings, signal }) => [
  {
    method: 'GET',
    path: '/api/key',
    handle: () => Response.json([settings.keys.FIRMS_MAP_KEY ?? null, signal.aborted]),
  },
];

async function setUp(env: Record<string, string> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'zelmora-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const envFile = join(folder, '.env');
  await writeFile(envFile, ENV_TEXT);
  const settings = readSettings(env, envFile);
  const log = createLog(() => {});
  const application = createApplication({
    settings,
    feeds: [keyTeller],
    services: createFeedServices(settings, { log, now: () => Date.now() }),
    pages: async () => new Response(),
    log,
  });
  const call = (path: string, init?: RequestInit, caller = { fromThisMachine: true }) =>
    application.handle(new Request(ORIGIN + path, init), caller);
  const save = (body: unknown, headers: Record<string, string> = {}) =>
    call('/api/setup/keys', {
      method: 'POST',
      headers: { origin: ORIGIN, 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    });
  return { call, save, envFile, envText: () => readFile(envFile, 'utf8') };
}

test('tells which keys are set, and where, but never a key', async () => {
  const { call } = await setUp({ TOMTOM_API_KEY: 'outside', OPENSKY_CLIENT_ID: 'half' });
  const text = await (await call('/api/setup/status')).text();
  expect(text).not.toMatch(/outside|half|old/);
  const { keys, ...rest } = JSON.parse(text);
  expect(rest).toEqual({ setCount: 2, total: 10, store: 'env-file' });
  const state = (id: string) => keys.find((row: { id: string }) => row.id === id);
  expect(state('tomtom')).toMatchObject({ set: true, managed: 'external', envVars: ['TOMTOM_API_KEY'], tier: 'free' });
  expect(state('firms')).toMatchObject({ set: true, managed: 'file' });
  expect([state('opensky').set, state('opensky').managed]).toEqual([false, undefined]);
});

test.each(['setup/status', 'realtime/oauth-status', 'realtime/token?auth=oauth'])(
  'other machines are refused %s',
  async (path) => {
    const { call } = await setUp();
    expect((await call(`/api/${path}`, {}, { fromThisMachine: false })).status).toBe(403);
  },
);

test('saves keys for this user only, leaves other lines alone, and rebuilds the feeds', async () => {
  const { call, save, envFile, envText } = await setUp();
  const instance = async () => (await call('/api/setup/status', { method: 'HEAD' })).headers.get('x-zlm-instance');
  const before = await instance();
  const response = await save({ FIRMS_MAP_KEY: ` it's "new" `, OPENAI_API_KEY: 'sk-1', LL2_API_TOKEN: null });
  expect(await response.json()).toMatchObject({
    ok: true,
    error: null,
    saved: ['FIRMS_MAP_KEY', 'OPENAI_API_KEY', 'LL2_API_TOKEN'],
    status: { setCount: 2 },
  });
  expect(await envText()).toBe(
    ENV_TEXT.replace(/export.*/, 'FIRMS_MAP_KEY=`it\'s "new"`').concat('OPENAI_API_KEY=sk-1\n'),
  );
  if (process.platform !== 'win32') expect((await stat(envFile)).mode & 0o777).toBe(0o600);
  await vi.waitFor(async () => expect(await instance()).not.toBe(before));
  expect(await (await call('/api/key')).json()).toEqual([`it's "new"`, false]);
  await save({ FIRMS_MAP_KEY: null });
  expect(await envText()).not.toContain('FIRMS');
});

test('reads and saves text as Windows writes it, and spoils no other', async () => {
  const { save, envFile, envText } = await setUp();
  for (const encoding of ['utf8', 'utf16le'] as const) {
    await writeFile(envFile, Buffer.from('\ufeffFIRMS_MAP_KEY=old\r\nNOTE=für mich\r\n', encoding));
    expect((await save({ FIRMS_MAP_KEY: 'new' })).status).toBe(200);
    expect(await envText()).toMatch(/^FIRMS_MAP_KEY=new\nNOTE=für mich\r?\n$/);
  }
  await writeFile(envFile, 'NOTE=für mich', 'latin1');
  expect((await save({ FIRMS_MAP_KEY: 'new' })).status).toBe(409);
  expect(await readFile(envFile, 'latin1')).toBe('NOTE=für mich');
});

test('two savings at once both hold', async () => {
  const { save, envText } = await setUp();
  await Promise.all([save({ OPENAI_API_KEY: 'sk-1' }), save({ TOMTOM_API_KEY: 'tt-1' })]);
  expect(await envText()).toMatch(/sk-1[\s\S]*tt-1/);
});

test.each<[string, unknown, Record<string, string>, number]>([
  ['another variable', { NODE_OPTIONS: '--require=x' }, {}, 400],
  ['one wrong among right ones', { OPENAI_API_KEY: 'sk-1', PATH: 'x' }, {}, 400],
  ['a name that every object has', { constructor: 'x' }, {}, 400],
  ['a value that breaks out of its line', { OPENAI_API_KEY: 'x\nNODE_OPTIONS=y' }, {}, 400],
  ['something that is no text', { OPENAI_API_KEY: 5 }, {}, 400],
  ['a key that is set outside', { TOMTOM_API_KEY: 'x' }, {}, 400],
  ['nothing', {}, {}, 400],
  ['a form', { OPENAI_API_KEY: 'x' }, { 'content-type': 'text/plain' }, 400],
  ['a foreign page', { OPENAI_API_KEY: 'x' }, { origin: 'https://evil.example' }, 403],
  ['a hidden origin', { OPENAI_API_KEY: 'x' }, { origin: 'null' }, 403],
])('refuses %s, and writes nothing', async (_, body, headers, status) => {
  const { save, envText } = await setUp({ TOMTOM_API_KEY: 'outside' });
  expect((await save(body, headers)).status).toBe(status);
  expect(await envText()).toBe(ENV_TEXT);
});
