import { VectorTile } from '@mapbox/vector-tile';
import Pbf from 'pbf';
import { expect, test, vi } from 'vitest';
import { encode } from '../../world/drawing/vectorTile.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { MINUTE_MS } from '../upstream/upstream.ts';
import { mapillary } from './mapillary.ts';

const TILE = '/api/mapillary/tiles/coverage/14/1/2';
const env = { MAPILLARY_CLIENT_TOKEN: 'MLY|secret' };

test('fetches a tile once, and hands on only the layers that are drawn', async () => {
  const features = [{ kind: 'line', paths: [[0, 0, 1, 1]], tags: { id: 'a' } }] as Parameters<typeof encode>[0][string];
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response(encode({ image: features, sequence: features })));
  const call = serveFeed(mapillary, { fetchImpl, env });
  await call(TILE);
  const { layers } = new VectorTile(new Pbf(await (await call(TILE)).arrayBuffer()));
  expect([Object.keys(layers), fetchImpl.mock.calls.length]).toEqual([['sequence'], 1]);
  expect((await call('/api/mapillary/tiles/coverage/8/1/2')).status).toBe(400);
});

test.each([
  [404, 204, ''],
  [403, 503, '"keyRejected":true'],
  [429, 429, 'error'],
  [200, 502, 'error'],
  [500, 502, 'error'],
  [500, 503, '"keyRejected":true', '{"error":{"message":"MLY|secret","code":190}}'],
  [403, 429, 'error', '{"error":{"message":"MLY|secret","code":4}}'],
])('answers %d with %d, and never with the token', async (status, expected, text, answer = '<html>MLY|secret') => {
  const call = serveFeed(mapillary, { fetchImpl: async () => new Response(answer, { status }), env });
  const response = await call(TILE);
  const body = await response.text();
  expect([response.status, body.includes(text), body.includes('secret')]).toEqual([expected, true, false]);
});

test.each([
  [429, ''],
  [403, '{"error":{"message":"Limit reached","code":4}}'],
])('asks for no tile for a while once the allowance is spent, said by %d', async (status, answer) => {
  let ms = Date.now();
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response(answer, { status }));
  const call = serveFeed(mapillary, { fetchImpl, env, now: () => ms });
  await call(TILE);
  const next = await call('/api/mapillary/tiles/coverage/14/1/3');
  expect([next.status, next.headers.get('retry-after'), fetchImpl.mock.calls.length]).toEqual([429, '60', 1]);
  ms += 14 * MINUTE_MS;
  await call(TILE);
  expect(fetchImpl).toHaveBeenCalledTimes(1);
  ms += MINUTE_MS;
  await call(TILE);
  expect(fetchImpl).toHaveBeenCalledTimes(2);
});

test('says that it has no token', async () => {
  const call = serveFeed(mapillary, { fetchImpl: vi.fn() });
  expect(await (await call('/api/mapillary/status')).json()).toEqual({ configured: false });
  expect(await (await call(TILE)).json()).toEqual({ error: 'no_key', keyRequired: true });
});
