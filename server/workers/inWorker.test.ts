import { gunzipSync } from 'node:zlib';
import { expect, test, vi } from 'vitest';
import { packedResponse, packJson } from '../http/packedJson.ts';
import { inWorker } from './inWorker.ts';
import type * as sampleWork from './testing/sampleWork.ts';

const MODULE = new URL('./testing/sampleWork.ts', import.meta.url);
const bytesOf = (text: string) => new TextEncoder().encode(text);
vi.setConfig({ testTimeout: 60_000 });

test('packs in another thread, which outlives a failed call', async () => {
  const work = inWorker<typeof sampleWork>(MODULE);
  const thread = await work('whichThread');
  expect(thread).toBeGreaterThan(0);
  await expect(work('packRows', bytesOf('['))).rejects.toMatchObject({ name: 'SyntaxError' });
  const packed = await work('packRows', bytesOf('["Zürich"]'));
  expect(await packedResponse(new Request('http://localhost'), packed).json()).toEqual({ rows: ['Zürich'] });
  expect(await work('whichThread')).toBe(thread);
});

test('replaces a thread that hangs', async () => {
  const work = inWorker<typeof sampleWork>(MODULE);
  vi.useFakeTimers();
  const hanging = work('hang');
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await expect(hanging).rejects.toThrow('took too long');
  expect(await work('whichThread')).toBeGreaterThan(0);
});

test.each([{}, { rows: [1, 2] }])('adds fields to packed %o and still sends valid gzip', async (value) => {
  const request = new Request('http://localhost', { headers: { 'accept-encoding': 'gzip' } });
  const response = packedResponse(request, packJson(value), { fields: { stale: true } });
  expect(response.headers.get('content-encoding')).toBe('gzip');
  expect(JSON.parse(gunzipSync(await response.arrayBuffer()).toString())).toEqual({ ...value, stale: true });
});
