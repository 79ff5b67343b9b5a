import { expect, test, vi } from 'vitest';
import { serveFeed } from '../testing/serveFeed.ts';
import { overpass } from './overpass.ts';

const QUERY = '[out:json][timeout:20];way(around:320,50,8)["highway"]["name"];out geom;';

function setUp(answer: () => Response, env = {}) {
  const fetchImpl = vi.fn<typeof fetch>(async () => answer());
  const call = serveFeed(overpass, { fetchImpl, env });
  return {
    fetchImpl,
    call,
    ask: (data: string) => call('/api/overpass', { method: 'POST', body: new URLSearchParams({ data }) }),
  };
}

test.each([
  ['small', 1],
  ['large', 50_000],
])('hands a query on, and keeps the %s answer', async (_, count) => {
  const answer = { version: 0.6, elements: Array.from({ length: count }, (_, id) => ({ type: 'way', id })) };
  const { ask, call, fetchImpl } = setUp(() => Response.json(answer));
  expect(await (await ask(QUERY)).json()).toEqual(answer);
  expect((await ask(QUERY)).headers.get('x-zlm-cache')).toBe('HIT');
  const [url, init] = fetchImpl.mock.lastCall!;
  expect([String(url), init?.body]).toEqual([
    'https://overpass-api.de/api/interpreter',
    new URLSearchParams({ data: QUERY }).toString(),
  ]);
  expect(fetchImpl).toHaveBeenCalledTimes(1);
  expect(await (await call('/api/overpass/status')).json()).toEqual({ configured: true });
});

test('is no relay for anybody else', async () => {
  const { ask, fetchImpl } = setUp(() => Response.json({}));
  for (const query of ['', 'node(1);out;', `/* */${QUERY}`]) expect((await ask(query)).status).toBe(400);
  expect(fetchImpl).not.toHaveBeenCalled();
});

// Any of the three fields would end map outlines until the page is loaded anew.
const FOR_GOOD = ['code', 'unavailable', 'retryable'];

test.each([
  ['no free place', () => new Response('<html>', { status: 429 }), 429, '30'],
  ['too busy', () => new Response('<html>', { status: 504, headers: { 'retry-after': '7' } }), 429, '7'],
  ['a wrong query', () => new Response('<html>', { status: 400 }), 502, null],
  ['giving up half-way', () => Response.json({ elements: [{}], remark: 'runtime error: Query timed out' }), 502, null],
])('says that it is worth asking again after %s', async (_, answer, status, retryAfter) => {
  const response = await setUp(answer).ask(QUERY);
  expect([response.status, response.headers.get('retry-after')]).toEqual([status, retryAfter]);
  expect(Object.keys(await response.json()).filter((key) => FOR_GOOD.includes(key))).toEqual([]);
});

test('says so when it is switched off', async () => {
  const { ask, call } = setUp(() => Response.json({}), { ZLM_OVERPASS_URL: '' });
  expect(await (await call('/api/overpass/status')).json()).toEqual({ configured: false });
  const response = await ask(QUERY);
  expect(response.status).toBe(503);
  expect(await response.json()).toMatchObject({ code: 'OVERPASS_NOT_CONFIGURED', unavailable: true, retryable: false });
});
