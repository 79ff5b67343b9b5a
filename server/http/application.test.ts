import { gunzipSync } from 'node:zlib';
import { expect, test, vi } from 'vitest';
import type { Feed } from '../feeds/feed.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { MINUTE_MS } from '../upstream/upstream.ts';
import { HttpError } from './httpError.ts';

const tides: Feed = ({ upstream }) => [
  {
    method: 'GET',
    path: '/api/tides/:station',
    async handle(_, { segments }) {
      const { value } = await upstream.get({
        url: `https://tides.example/${encodeURIComponent(segments.station!)}`,
        freshMs: MINUTE_MS,
        staleMs: 5 * MINUTE_MS,
        read: (answer) => answer.json(),
      });
      return Response.json(value);
    },
  },
  { method: 'GET', path: '/api/tides/all', handle: () => Response.json('high and low '.repeat(100)) },
  { method: 'POST', path: '/api/tides/all', handle: () => new Response(null, { status: 204 }) },
  { method: 'GET', path: '/api/hang', timeLimitMs: 5, handle: () => new Promise(() => {}) },
  {
    method: 'GET',
    path: '/api/broken/:how',
    handle(_, { segments }) {
      if (segments.how === 'knowingly') throw new HttpError(404, 'No such gauge.', { details: { code: 'NO_GAUGE' } });
      throw new Error('secret');
    },
  },
  { method: 'POST', path: '/api/realtime/login', handle: () => new Response(null, { status: 204 }) },
];

const answering = (body: unknown = { level: 1 }) => vi.fn<typeof fetch>(async () => Response.json(body));

test.each([
  ['/api/tides/7', 200],
  ['/api/tides/all', 200],
  ['/api/tides', 404],
  ['/api/tides/', 404],
  ['/api/tides/7/', 404],
  ['/api//tides/7', 404],
  ['/api/Tides/7', 404],
  ['/api/t%69des/7', 404],
  ['/api/tides/%ff', 404],
  ['/api', 404],
])('matches paths exactly: %s → %i', async (path, status) => {
  const response = await serveFeed(tides, { fetchImpl: answering() })(path);
  expect(response.status).toBe(status);
  expect(response.headers.get('content-type')).toBe('application/json');
});

test('decodes what a route names once', async () => {
  const fetchImpl = answering();
  await serveFeed(tides, { fetchImpl })('/api/tides/a%2Fb%252F');
  expect(String(fetchImpl.mock.lastCall![0])).toBe('https://tides.example/a%2Fb%252F');
});

const OWN = 'http://localhost:5180';
test.each<[string, string, RequestInit, number]>([
  ['the page', '/api/tides/7', { headers: { origin: OWN, 'sec-fetch-site': 'same-origin' } }, 200],
  ['a local program', '/api/tides/7', {}, 200],
  ['another page', '/api/tides/7', { headers: { origin: 'https://evil.example' } }, 403],
  ['another port', '/api/tides/7', { headers: { origin: 'http://localhost:3000' } }, 403],
  ['a sandboxed page', '/api/tides/7', { headers: { origin: 'null' } }, 403],
  ['a picture on another page', '/api/tides/7', { headers: { 'sec-fetch-site': 'cross-site' } }, 403],
  ['a name that leads here', 'http://evil.example/api/tides/7', {}, 403],
  ['a configured name', 'http://globe.example/api/tides/7', {}, 200],
  ['a phone nearby', 'http://192.168.1.5:5180/api/tides/7', {}, 200],
  ['a site that names no address', 'http://0.0.0.0:5180/api/tides/7', {}, 403],
  ['a site that names this machine in another form', 'http://[::ffff:127.0.0.1]:5180/api/tides/7', {}, 403],
  ['a local program that wants to sign in', '/api/realtime/login', { method: 'POST' }, 403],
  ['the page that wants to sign in', '/api/realtime/login', { method: 'POST', headers: { origin: OWN } }, 204],
])('%s', async (_, path, init, status) => {
  const call = serveFeed(tides, {
    fetchImpl: answering(),
    env: { ZLM_HOST: '0.0.0.0', ZLM_ALLOWED_HOSTS: 'Globe.example' },
  });
  const response = await call(path.startsWith('/') ? OWN + path : path, init);
  expect(response.status).toBe(status);
  expect(response.headers.has('access-control-allow-origin')).toBe(false);
});

test('answers HEAD as GET, and names the methods of a path', async () => {
  const call = serveFeed(tides, { fetchImpl: answering() });
  const head = await call('/api/tides/7', { method: 'HEAD' });
  expect([head.status, await head.text()]).toEqual([200, '']);
  const wrong = await call('/api/tides/all', { method: 'PUT' });
  expect([wrong.status, wrong.headers.get('allow')]).toEqual([405, 'GET, POST, HEAD']);
});

test('packs longer answers for those who take it', async () => {
  const call = serveFeed(tides, { fetchImpl: answering() });
  const response = await call('/api/tides/all', { headers: { 'accept-encoding': 'gzip, br' } });
  expect(response.headers.get('content-encoding')).toBe('gzip');
  expect(gunzipSync(await response.arrayBuffer()).toString()).toContain('high and low');
  const short = await call('/api/tides/7', { headers: { 'accept-encoding': 'gzip' } });
  expect([short.headers.get('content-encoding'), await short.json()]).toEqual([null, { level: 1 }]);
});

test('tells how fresh an answer is, and that others must not keep it', async () => {
  let ms = Date.now();
  const fetchImpl = answering().mockResolvedValueOnce(Response.json({ level: 2 }));
  const call = serveFeed(tides, { fetchImpl, now: () => ms });
  const state = async () => (await call('/api/tides/7')).headers.get('x-zlm-cache');
  expect([await state(), await state()]).toEqual(['MISS', 'HIT']);
  ms += 2 * MINUTE_MS;
  fetchImpl.mockRejectedValue(new TypeError('fetch failed'));
  const stale = await call('/api/tides/7');
  expect(Object.fromEntries(stale.headers)).toMatchObject({
    'x-zlm-cache': 'STALE-ERROR',
    'cache-control': 'no-store',
  });
  expect(await stale.json()).toEqual({ level: 2 });
});

test.each<[string, string, () => Promise<Response>, number, object]>([
  ['a slow route', '/api/hang', async () => Response.json(1), 504, { error: 'This took too long.' }],
  ['a known problem', '/api/broken/knowingly', async () => Response.json(1), 404, { code: 'NO_GAUGE' }],
  ['a mistake of ours', '/api/broken/unknowingly', async () => Response.json(1), 500, { error: /^Something went/ }],
  ['a lost connection', '/api/tides/7', () => Promise.reject(new Error('secret')), 502, { error: /can't be reached/ }],
  ['nonsense', '/api/tides/7', async () => new Response('<b>secret'), 502, { error: /something unexpected/ }],
  ['a limit', '/api/tides/7', async () => new Response('secret', { status: 429 }), 429, { error: /refuses/ }],
])('answers an error of its own after %s', async (_, path, fetchImpl, status, body) => {
  const response = await serveFeed(tides, { fetchImpl })(path);
  const text = await response.text();
  expect(response.status).toBe(status);
  expect(response.headers.get('retry-after')).toBe(status === 429 ? '60' : null);
  expect(text).not.toContain('secret');
  const expected = Object.entries(body).map(([name, value]) => [
    name,
    value instanceof RegExp ? expect.stringMatching(value) : value,
  ]);
  expect(JSON.parse(text)).toMatchObject(Object.fromEntries(expected));
});

test('logs an outage once, and every other failure', async () => {
  const lines: string[] = [];
  const fetchImpl = () => Promise.reject(new TypeError('fetch failed'));
  const call = serveFeed(tides, { fetchImpl, writeLog: (line) => lines.push(line) });
  for (const path of ['tides/7', 'tides/8', 'tides/9', 'nothing', 'nothing']) await call(`/api/${path}`);
  expect(lines.map((line) => line.split(' ')[1])).toEqual(['/api/tides/7', '/api/nothing', '/api/nothing']);
});

test('a feed that can not be built leaves the others alone', async () => {
  const broken: Feed = () => {
    throw new Error('no');
  };
  const response = await serveFeed([broken, tides], { fetchImpl: answering() })('/api/tides/7');
  expect(response.status).toBe(200);
});
