import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Flights } from '../../contract/flights.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { flights } from './flights.ts';
import { military } from './military.ts';

const NOON = Date.parse('2026-01-31T12:00:00Z');
const ACCOUNT = { OPENSKY_CLIENT_ID: 'me', OPENSKY_CLIENT_SECRET: 'secret' };

// Recorded in OpenSky's form: without a position, with text for a number, twice the same.
const STATES = [
  [
    '3c0a11',
    'ZLM42   ',
    'Germany',
    1,
    2,
    8.5712,
    50.0331,
    3657.6,
    false,
    181.3,
    -112.5,
    -5.2,
    null,
    3779.5,
    '1000',
    false,
    0,
    4,
  ],
  ['4b00f2', null, 'Switzerland', null, 2, null, null, null, true, 0, null, null, null, null, null, false, 0, 0],
  ['4b00f3', null, 'Switzerland', 1, 2, '8.5', '47.4', null, true, 0, null, null, null, null, null, false, 0, 0],
  ['3C0A11', 'ZLM42   ', 'Germany', 1, 2, 9, 51, 3657.6, false, 181.3, 247.5, -5.2, null, 3779.5, '1000', false, 0, 4],
];
const CIRCLE = {
  now: NOON - 400,
  ac: [
    {
      hex: '3c0a11',
      flight: 'ZLM42   ',
      alt_baro: 12000,
      alt_geom: 12375,
      gs: 100,
      track: 247.5,
      baro_rate: -600,
      category: 'A7',
      lat: 50,
      lon: 8,
      seen_pos: 2,
      seen: 0.4,
    },
    { hex: '~2a0001', alt_baro: 'ground', category: 'B6', lat: 50.1, lon: 8.1, gs: 'fast' },
    { hex: '3c0a12', seen: 4 },
  ],
};

/** OpenSky, its sign-in and the aggregator, each answering what a test wants. */
function setUp(
  answer: { openSky?: () => Response | Promise<Response>; login?: () => Response; circle?: () => Response },
  env: Record<string, string> = {},
) {
  const clock = { ms: NOON };
  const calls: string[] = [];
  const call = serveFeed([flights, military], {
    env,
    now: () => clock.ms,
    fetchImpl: async (input, init) => {
      const { hostname, pathname, search } = new URL(String(input));
      const token = new Headers(init?.headers).get('authorization') ?? '';
      calls.push(`${hostname}${pathname}${search} ${token}`.trim());
      if (hostname === 'opensky-network.org') return answer.openSky!();
      if (hostname === 'auth.opensky-network.org') return answer.login!();
      return answer.circle?.() ?? new Response(null, { status: 502 });
    },
  });
  return { call, clock, calls };
}

const states = () => Response.json({ time: NOON / 1000, states: STATES });
const noCredits = () => new Response('', { status: 429, headers: { 'x-rate-limit-retry-after-seconds': '3600' } });
const circle = () => Response.json(CIRCLE);

test('gives the whole world, without useless rows, from one call in 90 seconds', async () => {
  const { call, clock, calls } = setUp({ openSky: states });
  const response = await call('/api/flights?lat=50.0000&lon=8.0000');
  expect(response.headers.get('x-flight-source')).toBe('OpenSky Network');
  const { time, states: rows } = (await response.json()) as Flights;
  expect(time).toBe(NOON / 1000);
  expect(rows).toEqual([
    [
      '3c0a11',
      'ZLM42',
      'Germany',
      1,
      2,
      8.5712,
      50.0331,
      3657.6,
      false,
      181.3,
      247.5,
      -5.2,
      null,
      3779.5,
      null,
      null,
      null,
      4,
    ],
  ]);
  clock.ms += 89_000;
  expect((await call('/api/flights')).headers.get('x-feed-age-ms')).toBe('89000');
  expect(calls.filter((text) => text.includes('opensky'))).toEqual(['opensky-network.org/api/states/all?extended=1']);
});

test('lays newer rows round the view over the worldwide snapshot', async () => {
  const row = (id: string, ageS: number) => [id, 'OLD', 'Peru', NOON / 1000 - ageS, NOON / 1000, 1, 1];
  const world = { time: NOON / 1000 - 60, states: [row('00000a', 60), row('00000b', 60), row('00000c', 60)] };
  const ac = [
    { hex: '00000a', lat: 50, lon: 8, seen_pos: 1, alt_baro: 'ground', true_heading: 70 },
    { hex: '00000b', lat: 50, lon: 8, seen_pos: 90 },
    { hex: '00000d', lat: 50, lon: 8, seen_pos: 1, calc_track: 200, geom_rate: 1000 },
  ];
  const { call } = setUp({ openSky: () => Response.json(world), circle: () => Response.json({ now: NOON, ac }) });
  const { time, states: rows } = (await (await call('/api/flights?lat=50&lon=8')).json()) as Flights;
  expect(time).toBe(world.time);
  expect(rows.map((row) => [row[0], row[2], row[6], row[10], row[11]])).toEqual([
    ['00000a', 'Peru', 50, 70, null],
    ['00000b', 'Peru', 1, null, null],
    ['00000c', 'Peru', 1, null, null],
    ['00000d', null, 50, 200, 5.08],
  ]);
});

test('asks the aggregator at most six times a minute, for flights and military together', async () => {
  const { call, clock, calls } = setUp({ openSky: states, circle });
  const asked = () => calls.filter((text) => text.includes('adsb.lol')).length;
  for (let lat = 0; lat < 12; lat++, clock.ms += 5_000) {
    const answers = await Promise.all([call('/api/military'), call(`/api/flights?lat=${lat}&lon=8`)]);
    expect(answers.map(({ status }) => status)).toEqual([200, 200]);
  }
  expect(asked()).toBe(6);
  await call('/api/flights?lat=40&lon=8');
  expect(asked()).toBe(7);
});

test('does not believe in an empty sky', async () => {
  let answer = states;
  const { call, clock } = setUp({ openSky: () => answer() });
  const before = await (await call('/api/flights')).json();
  answer = () => Response.json({ time: NOON / 1000 + 90, states: null });
  clock.ms += 91_000;
  expect(await (await call('/api/flights')).json()).toEqual(before);
  clock.ms += 301_000;
  expect((await call('/api/flights')).status).toBe(502);
});

test('turns to the aggregator when the credits are gone, and back when they return', async () => {
  let openSky = noCredits;
  const { call, clock, calls } = setUp({ openSky: () => openSky(), circle });
  const response = await call('/api/flights?lat=50.0331&lon=8.5712');
  expect(response.headers.get('x-flight-source')).toBe('adsb.lol');
  expect(response.headers.get('x-flight-coverage')).toMatch(/^regional fallback.*credits/);
  const { time, states: rows } = (await response.json()) as Flights;
  expect(time).toBe(NOON / 1000 - 1);
  expect(rows[0]!.slice(0, 7)).toEqual(['3c0a11', 'ZLM42', null, NOON / 1000 - 2.4, NOON / 1000 - 0.8, 8, 50]);
  expect(rows[0]![7]).toBeCloseTo(3657.6);
  expect(rows[0]!.slice(8, 12).map(Number)).toEqual([0, expect.closeTo(51.4444), 247.5, expect.closeTo(-3.048)]);
  expect(rows.map((row) => [row[8], row[9], row[17]])).toEqual([
    [false, expect.anything(), 8],
    [true, null, 14],
  ]);
  expect(calls).toContain('api.adsb.lol/v2/point/50.0/8.5/250');

  openSky = states;
  clock.ms += 3_000_000;
  expect((await call('/api/flights?lat=50&lon=8')).headers.get('x-flight-source')).toBe('adsb.lol');
  clock.ms += 700_000;
  expect((await call('/api/flights?lat=50&lon=8')).headers.get('x-flight-source')).toBe('OpenSky Network');
});

test('rides out a passing fault on the last picture of the world', async () => {
  let openSky = states;
  const { call, clock } = setUp({ openSky: () => openSky(), circle });
  await call('/api/flights');
  openSky = () => new Response('<html>', { status: 502 });
  clock.ms += 120_000;
  const old = await call('/api/flights?lat=50&lon=8');
  expect(['x-flight-source', 'x-zlm-cache', 'x-flight-trouble'].map((name) => old.headers.get(name))).toEqual([
    'OpenSky Network',
    'STALE-ERROR',
    'OpenSky does not answer',
  ]);
  clock.ms += 240_000;
  const region = await call('/api/flights?lat=50&lon=8');
  expect(region.headers.get('x-flight-coverage')).toMatch(/does not answer$/);
});

test.each([
  ['no credits', {}, { openSky: noCredits }, 429, 'anon', null],
  [
    'refused credentials',
    ACCOUNT,
    { login: () => new Response('', { status: 401 }) },
    401,
    'oauth',
    'oauth_invalid_credentials',
  ],
  [
    'half an account',
    { OPENSKY_CLIENT_ID: 'me' },
    { openSky: () => new Response('', { status: 403 }) },
    401,
    'anon',
    'oauth_invalid_or_missing',
  ],
])('tells the page about %s when nobody else can help', async (_, env, answer, status, mode, reason) => {
  const response = await setUp(answer, env as Record<string, string>).call('/api/flights?lat=50&lon=8');
  expect(response.status).toBe(status);
  expect(response.headers.get('x-opensky-auth-mode-used')).toBe(mode);
  expect(response.headers.get('x-opensky-auth-reason')).toBe(reason);
});

test('a corrected secret is tried at once, and no pause lasts longer than a day', async () => {
  const env = { ...ACCOUNT, ZLM_CACHE_FOLDER: await mkdtemp(join(tmpdir(), 'zelmora-')) };
  onTestFinished(() => rm(env.ZLM_CACHE_FOLDER, { recursive: true, maxRetries: 3 }));
  const mistyped = setUp({ login: () => new Response('', { status: 401 }) }, { ...env, OPENSKY_CLIENT_SECRET: 'x' });
  expect((await mistyped.call('/api/flights')).status).toBe(401);
  await vi.waitFor(async () =>
    expect(await readdir(join(env.ZLM_CACHE_FOLDER, 'records'))).toEqual([expect.stringMatching(/json$/)]),
  );

  let openSky = () => new Response('', { status: 429, headers: { 'x-rate-limit-retry-after-seconds': '99999999' } });
  const { call, clock } = setUp({ login: () => Response.json({ access_token: 't' }), openSky: () => openSky() }, env);
  expect((await call('/api/flights')).status).toBe(429);
  openSky = states;
  clock.ms += 86_400_000;
  expect((await call('/api/flights')).status).toBe(200);
});

test('signs in, and once more when the token was withdrawn', async () => {
  let logins = 0;
  let refusals = 1;
  const { call, calls } = setUp(
    {
      login: () => Response.json({ access_token: `t${++logins}`, expires_in: 1800 }),
      openSky: () => (refusals-- > 0 ? new Response('', { status: 401 }) : states()),
    },
    ACCOUNT,
  );
  expect((await call('/api/flights')).status).toBe(200);
  expect(calls.filter((text) => text.includes('states')).map((text) => text.split(' ').pop())).toEqual(['t1', 't2']);
});

test('gives a track from OpenSky, else the last flight of the trace', async () => {
  const path = [
    [1769860420, 50.11, 8.21, 2133, 281, false],
    [1769860000, 50.03, 8.57, null, 250, true],
    [1769860100, null, null, 0, 250, true],
  ];
  const track = async (openSky: () => Response, trace: unknown) => {
    const traces = () => (trace ? Response.json(trace) : new Response('', { status: 404 }));
    const response = await setUp({ openSky, circle: traces }).call('/api/flights/track?icao24=3C0A11');
    return response.ok ? (await response.json()).path : response.status;
  };
  expect(await track(() => Response.json({ path }), null)).toEqual([path[1], path[0]]);
  expect(await track(() => new Response('', { status: 404 }), null)).toBe(404);
  const trace = {
    timestamp: 1769814000,
    trace: [
      [100, 49, 7, 30000],
      [9000, 50, 8, 'ground', 12, 0, 3],
      [9060, 50.1, 8.1, null],
      [19100, 50.2, 8.2, 1000],
    ],
  };
  for (const openSky of [noCredits, () => new Response('', { status: 404 })]) {
    expect(await track(openSky, trace)).toEqual([
      [1769823000, 50, 8, null, null, true],
      [1769833100, 50.2, 8.2, 304.8, null, false],
    ]);
  }
  expect((await setUp({}).call('/api/flights/track?icao24=../../x')).status).toBe(400);
});
