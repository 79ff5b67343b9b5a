import * as v from 'valibot';
import { expect, test } from 'vitest';
import { fetchJson, goodRows } from './fetchJson.ts';

const ask = (fetchImpl: () => Promise<Response>, signal?: AbortSignal) =>
  fetchJson('/tides', { label: 'Tides', schema: goodRows(v.number()), timeoutMs: 50, fetchImpl, signal });
const never = () => new Promise<Response>(() => {});

test('a bad row costs only itself', async () => {
  expect((await ask(async () => Response.json([1, 'two', 3]))).data).toEqual([1, 3]);
});

test.each([
  ['Tides network error', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['Tides HTTP 503', async () => new Response('', { status: 503 })],
  ['Malformed Tides response', async () => new Response('<html>')],
  ['Malformed Tides response', async () => Response.json({})],
  ['Tides timed out', never],
  ['Tides timed out', async () => new Response(new ReadableStream())],
])('says "%s"', async (message, answer) => {
  await expect(ask(answer)).rejects.toMatchObject({ name: 'LiveSourceError', message });
});

test('whoever cancels gets their reason back', async () => {
  const caller = new AbortController();
  const asking = ask(never, caller.signal);
  caller.abort('enough');
  await expect(asking).rejects.toBe('enough');
});
