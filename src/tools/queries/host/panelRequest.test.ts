import { expect, test, vi } from 'vitest';
import { base64ToBytes } from '../../../lib/base64.ts';
import { createTestCatalog, PANEL_KEY as key } from '../testing/testCatalog.ts';
import { PANEL_PART_BYTES } from './panelRequest.ts';

type Part = { id?: string; body: string; nextOffset?: number; encoding: string; headers: object };
const file = (size: number, type: string) => () =>
  new Response(new Uint8Array(size).fill(7), { headers: { 'content-type': type, 'set-cookie': 'a=b' } });

// biome-ignore format: a table
test.each([
  '/api/setup/keys', '/api//setup/keys', '/api/./setup', '/x/../api/setup', '/api/%2Fsetup/keys', '/api/x%2F..%2Fsetup', '/api\\setup',
  '/api/%5Csetup', '/api/%73etup', '/api/set\tup', '/API/Realtime/token', '/api/openai/hud-summary', '/mcp', '/mcp.json', '/%40vite/client',
  '/__debug', '//other.example/x', '/\\other.example/x', '/.//other.example/x', 'https://other.example/', '/%zz',
])('%j reaches nothing', async (path) => {
  const { call, asked } = createTestCatalog();
  await expect(call('panel_request', { key, path })).rejects.toMatchObject({ code: 'invalid_arguments' });
  expect(asked).toEqual([]);
});

test('only the panel may ask, and only with two of its headers', async () => {
  const answer = vi.fn(() => ({}));
  const { call, asked } = createTestCatalog({ '/mcpx': answer });
  for (const wrong of [undefined, '', key.toUpperCase()]) {
    await expect(call('panel_request', { key: wrong, path: '/mcpx' })).rejects.toThrow('Only the Zelmora panel');
  }
  const keyless = createTestCatalog({}, { app: { baseUrl: 'https://a.example', fetch } });
  await expect(keyless.call('panel_request', { key: '', path: '/' })).rejects.toThrow('Only the Zelmora panel');
  await call('panel_request', {
    key,
    path: '/mcpx?x=1#part',
    body: 'AA==',
    headers: { Accept: 'a/b', Authorization: 'secret' },
  });
  expect(asked.map(({ href }) => href)).toEqual(['https://globe.example/mcpx?x=1']);
  expect(answer).toHaveBeenCalledWith(
    expect.anything(),
    expect.objectContaining({ headers: { Accept: 'a/b' }, body: undefined, redirect: 'manual' }),
  );
});

test('text is compressed, and a large answer comes in parts while it is held', async () => {
  let now = 0;
  const { call } = createTestCatalog(
    { '/a.png': file(PANEL_PART_BYTES + 1, 'image/png'), '/a.svg': file(2048, 'image/svg+xml') },
    { clock: { now: () => now } },
  );
  const ask = async (args: object) => (await call('panel_request', { key, ...args })).data as Part;
  const svg = await ask({ path: '/a.svg' });
  expect([svg.encoding, svg.id, svg.headers]).toEqual(['gzip', undefined, { 'content-type': 'image/svg+xml' }]);
  const unpacked = new Blob([base64ToBytes(svg.body)]).stream().pipeThrough(new DecompressionStream('gzip'));
  expect((await new Response(unpacked).arrayBuffer()).byteLength).toBe(2048);

  const { id, body, nextOffset } = await ask({ path: '/a.png' });
  expect([base64ToBytes(body).length, nextOffset]).toEqual([PANEL_PART_BYTES, PANEL_PART_BYTES]);
  for (now of [100_000, 200_000]) expect(await ask({ id, offset: nextOffset })).toMatchObject({ id, body: 'Bw==' });
  now += 121_000;
  await expect(ask({ id })).rejects.toThrow('no longer held');
});

test('six requests run, 256 wait, and the next is sent away', async () => {
  let open = () => {};
  const gate = new Promise<void>((resolve) => (open = resolve));
  const { call, asked } = createTestCatalog({ '/slow': () => gate.then(() => ({})) });
  const ask = (signal?: AbortSignal) => call('panel_request', { key, path: '/slow' }, { signal });
  const impatient = new AbortController();
  const patient = Array.from({ length: 261 }, () => ask());
  const leaving = ask(impatient.signal);
  await expect(ask()).rejects.toMatchObject({ code: 'retry_later', retryAfterSeconds: 1 });
  expect(asked).toHaveLength(6);
  impatient.abort();
  await expect(leaving).rejects.toMatchObject({ name: 'AbortError' });
  open();
  await Promise.all(patient);
  expect(asked).toHaveLength(261);
});
