import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readSettings } from '../settings.ts';
import { answerError } from './httpError.ts';
import { createStaticPages } from './staticFiles.ts';

const FILES = {
  'dist/index.html': '<html><head><title>$&</title></head></html>',
  'dist/assets/main-BkX3_a9Z.js': 'export {}',
  'dist/assets/names-DA56NpEe.json': '[]',
  'dist/scene-assets/flood.mp4': '0123456789',
  'dist/models/empty.glb': '',
  'dist/.sources': 'secret',
  '.env': 'secret',
};

let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'zelmora-'));
  for (const [name, text] of Object.entries(FILES)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), text);
  }
  // Windows lets only administrators make links; the path is then simply missing.
  if (process.platform !== 'win32') await symlink(join(folder, '.env'), join(folder, 'dist/link.txt'));
});
afterAll(() => rm(folder, { recursive: true }));

function get(path: string, headers: Record<string, string> = {}, env: Record<string, string> = {}): Promise<Response> {
  const context = { settings: readSettings(env, join(folder, 'none')), instance: 'i1' };
  const request = new Request(`http://localhost${path}`, { headers });
  return createStaticPages(join(folder, 'dist'))(request, context).catch(answerError);
}

test.each([
  ['/', 'text/html; charset=utf-8', null],
  ['/index.html', 'text/html; charset=utf-8', null],
  ['/assets/main-BkX3_a9Z.js', 'text/javascript; charset=utf-8', 'public, max-age=31536000, immutable'],
  ['/assets/names-DA56NpEe.json', 'application/json', 'no-cache'],
  ['/scene-assets/flood.mp4', 'video/mp4', 'no-cache'],
  ['/models/empty.glb', 'model/gltf-binary', 'no-cache'],
])('serves %s as %s', async (path, type, lifetime) => {
  const response = await get(path);
  expect([response.status, response.headers.get('content-type')]).toEqual([200, type]);
  expect(response.headers.get('cache-control')).toBe(lifetime);
});

test.each([
  '/events/x.json',
  '/assets',
  '/assets/',
  '/index.html/',
  '/.sources',
  '/%2esources',
  '/link.txt',
  '/..%2f.env',
  '/assets%2fmain-BkX3_a9Z.js',
  '/assets/main-BkX3_a9Z.js%00',
])('%s is nowhere', async (path) => {
  expect((await get(path)).status).toBe(404);
});

test.each([
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-', 206, '789', 'bytes 7-9/10'],
  ['bytes=-2', 206, '89', 'bytes 8-9/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['bytes=0-1,3-4', 200, '0123456789', null],
])('range %s', async (range, status, text, contentRange) => {
  const response = await get('/scene-assets/flood.mp4', { range });
  expect([response.status, await response.text()]).toEqual([status, text]);
  expect(response.headers.get('content-range')).toBe(contentRange);
  if (text) expect(response.headers.get('content-length')).toBe(String(text.length));
});

test('a copy that still holds is not sent again', async () => {
  const etag = (await get('/scene-assets/flood.mp4')).headers.get('etag')!;
  expect((await get('/scene-assets/flood.mp4', { 'if-none-match': `W/${etag}` })).status).toBe(304);
  const outdated = await get('/scene-assets/flood.mp4', { range: 'bytes=0-1', 'if-range': '"other"' });
  expect(await outdated.text()).toBe('0123456789');
});

test('tells the page only what it may know', async () => {
  const html = await (
    await get(
      '/',
      {},
      {
        GOOGLE_MAPS_API_KEY: '</script>$&',
        OPENAI_API_KEY: 'sk-1',
        ZLM_TERRAIN_URL: 'http://localhost:9/terrain/',
        ZLM_EMBED_ORIGINS: 'https://a.example, https://b.example',
      },
    )
  ).text();
  expect(html).toContain('<title>$&</title>');
  const [, json] = /id="zlm-env">(.*?)<\/script>/.exec(html)!;
  expect(JSON.parse(json!)).toEqual({
    keys: { GOOGLE_MAPS_API_KEY: '</script>$&' },
    addresses: { keylessTerrain: 'http://localhost:9/terrain' },
    embedOrigins: ['https://a.example', 'https://b.example'],
  });
});
