import { expect, test, vi } from 'vitest';
import { createBackendClient } from './backendClient.ts';

const CONFIGURED = { configured: true };

/** A server that answers each path by a function, and remembers what was asked. */
function serve(answer: (path: string, init: RequestInit) => Response | Promise<Response>) {
  const asked: string[] = [];
  const fetchImpl = vi.fn(async (input: RequestInfo | URL, init: RequestInit = {}) => {
    asked.push(String(input));
    init.signal?.throwIfAborted();
    return answer(String(input), init);
  });
  return { asked, fetchImpl };
}

/** A server whose interpreter answers so, after a status that says it is there. */
function serveOverpass(answer: () => Response) {
  return serve((path) => (path.endsWith('/status') ? Response.json(CONFIGURED) : answer()));
}

test('asks for terrain heights and local conditions in the forms that the server reads', async () => {
  const results = [{ ellipsoid: 120, elevation: 147, geoid: -27 }];
  const { asked, fetchImpl } = serve(() => Response.json({ results }));
  const client = createBackendClient({ fetchImpl, endpoints: { weather: '/elsewhere' } });

  const points = [
    { lat: 30.2672, lon: -97.7431 },
    { lat: 30.5, lon: -97.1 },
  ];
  expect(await client.terrain.getHeights(points)).toEqual(results);
  await client.regional.getBrief(30.2672, -97.7431);
  await client.weather.getConditions(0, 180);

  expect(asked).toEqual([
    '/api/terrain/heights?points=-97.74310%2C30.26720%3B-97.10000%2C30.50000',
    '/api/regional-brief?latitude=30.26720&longitude=-97.74310',
    '/elsewhere?latitude=0.00000&longitude=180.00000',
  ]);
  expect(fetchImpl.mock.calls[0]?.[1]).toMatchObject({ redirect: 'error' });
});

test('tells callers why there is no answer', async () => {
  const { asked, fetchImpl } = serve(() => new Response('<h1>Bad gateway</h1>', { status: 502 }));
  const client = createBackendClient({ fetchImpl });

  await expect(client.regional.getBrief(91, 0)).rejects.toThrow('Valid coordinates are required');
  expect(asked).toEqual([]);
  await expect(client.regional.getBrief(1, 2)).rejects.toThrow('Regional brief unavailable (502)');
  await expect(client.weather.getConditions(1, 2)).rejects.toThrow('Weather unavailable (502)');
  await expect(client.terrain.getHeights([])).rejects.toThrow('Terrain heights unavailable (502)');
  expect(await client.summary.summarize({})).toMatchObject({ ok: false, status: 502, data: null });
});

test.each([
  ['elements', () => Response.json({ elements: [{ id: 1 }] }), [{ id: 1 }]],
  ['an interpreter that gave up', () => Response.json({ elements: [{}], remark: 'Runtime error: query' }), null],
  ['no elements', () => Response.json({}), null],
  ['a plain 503', () => Response.json({}, { status: 503 }), null],
  ['a 503 with a time', () => limited(503, '7'), { rateLimited: true, retryAfterMs: 7000 }],
  ['a 429 without a time', () => new Response(null, { status: 429 }), { rateLimited: true, retryAfterMs: null }],
  ['a 406', () => limited(406, '0.5'), { rateLimited: true, retryAfterMs: 500 }],
  [
    'a server without an interpreter',
    () => Response.json({ code: 'OVERPASS_NOT_CONFIGURED' }, { status: 503, headers: { 'retry-after': '5' } }),
    { unavailable: true, code: 'OVERPASS_NOT_CONFIGURED', retryable: false },
  ],
])('reads %s', async (_, answer, outcome) => {
  const { fetchImpl } = serveOverpass(answer);
  expect(await createBackendClient({ fetchImpl }).boundaries.query('[out:json];')).toEqual(outcome);
  expect(fetchImpl.mock.lastCall?.[1]).toMatchObject({ method: 'POST', body: 'data=%5Bout%3Ajson%5D%3B' });
});

function limited(status: number, seconds: string): Response {
  return new Response(null, { status, headers: { 'retry-after': seconds } });
}

test('asks once whether the server has an interpreter, and nothing more when it has none', async () => {
  const { asked, fetchImpl } = serve(() => Response.json({ configured: false }));
  const { boundaries } = createBackendClient({ fetchImpl });

  const outcomes = [
    await boundaries.query('a'),
    ...(await Promise.all([boundaries.query('b'), boundaries.query('c')])),
  ];

  expect(outcomes).toEqual(Array(3).fill({ unavailable: true, code: 'OVERPASS_NOT_CONFIGURED', retryable: false }));
  expect(asked).toEqual(['/api/overpass/status']);
});

test('queries go ahead while nobody can say, and the question comes back after a pause', async () => {
  let time = 0;
  let reachable = false;
  const { asked, fetchImpl } = serve((path) => {
    if (path.endsWith('/status') && !reachable) throw new TypeError('Failed to fetch');
    return path.endsWith('/status') ? new Response(null, { status: 404 }) : Response.json({ elements: [] });
  });
  const { boundaries } = createBackendClient({ fetchImpl, now: () => time });
  const questions = () => asked.filter((path) => path.endsWith('/status')).length;

  expect(await boundaries.query('a')).toEqual([]);
  time = 29_000;
  await boundaries.query('b');
  expect(questions()).toBe(1);
  time = 30_000;
  reachable = true;
  await boundaries.query('c');
  time = 300_000;
  await boundaries.query('d');
  expect(questions()).toBe(2); // the 404 is an answer, if not a helpful one
  expect(asked).toHaveLength(6);
});

test('a caller leaves at once, and the end of the lifetime fails everything', async () => {
  const { fetchImpl } = serve(() => new Promise<Response>(() => {}));
  const lifetime = new AbortController();
  const client = createBackendClient({ fetchImpl, signal: lifetime.signal });

  const call = new AbortController();
  const query = client.boundaries.query('a', { signal: call.signal });
  call.abort(new Error('gone'));
  await expect(query).rejects.toThrow('gone');

  lifetime.abort(new Error('closed'));
  await expect(client.terrain.getHeights([])).rejects.toThrow('closed');
  await expect(client.boundaries.query('b')).rejects.toThrow('closed');
  expect(fetchImpl).toHaveBeenCalledOnce();
});
