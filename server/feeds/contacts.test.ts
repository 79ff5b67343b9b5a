import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { serveFeed } from '../testing/serveFeed.ts';
import { adsbdb } from './adsbdb.ts';
import { military } from './military.ts';

const NOON = Date.parse('2026-01-31T12:00:00Z');

function setUp(answer: (path: string) => Response) {
  const clock = { ms: NOON };
  const paths: string[] = [];
  const call = serveFeed([military, adsbdb], {
    now: () => clock.ms,
    async fetchImpl(input) {
      paths.push(new URL(String(input)).pathname);
      return answer(paths.at(-1)!);
    },
  });
  return { call, clock, paths };
}

test('lists military aircraft with the true age of the picture', async () => {
  const ac = [
    { hex: 'AE0001', flight: 'RCH1    ', lat: 50, lon: 8, alt_baro: 'ground', seen: 0.2, dbFlags: 1, r: 5 },
    { hex: 'ae0002', lastPosition: { lat: 50, lon: 8 } },
    { hex: 'ae0001', lat: 51, lon: 8 },
  ];
  let answer = () => Response.json({ ac, now: NOON - 3000 });
  const { call, clock } = setUp(() => answer());
  const response = await call('/api/military');
  expect(await response.json()).toEqual({
    ac: [{ hex: 'ae0001', flight: 'RCH1    ', lat: 50, lon: 8, alt_baro: 'ground', seen: 0.2 }],
  });
  expect([response.headers.get('x-feed-age-ms'), response.headers.get('x-feed-cache')]).toEqual(['3000', null]);

  answer = () => Response.json({ error: 'invalid params' });
  clock.ms += 60_000;
  const old = await call('/api/military');
  expect([old.headers.get('x-feed-age-ms'), old.headers.get('x-feed-cache')]).toEqual(['63000', 'STALE']);
});

test('joins the long and the short trace of the last flight, packed or not', async () => {
  const long = {
    timestamp: 1000,
    trace: [
      [5, 49, 8, 300],
      [10, 50, 8, 'ground', 1, null, 2],
      [20, 50.1, 8, 300],
    ],
  };
  const short = {
    timestamp: 1015,
    trace: [
      [5, 50.1, 8, 300],
      [15, 50.2, 8, 900, 2],
    ],
  };
  const { call, paths } = setUp((path) =>
    path.includes('full') ? new Response(gzipSync(JSON.stringify(long))) : Response.json(short),
  );
  expect(await (await call('/api/military/track?hex=AE0011')).json()).toEqual({
    timestamp: 1000,
    trace: [
      [10, 50, 8, 'ground'],
      [20, 50.1, 8, 300],
      [30, 50.2, 8, 900],
    ],
  });
  expect(paths).toContain('/data/traces/11/trace_full_ae0011.json');
  const status = async (answer: (path: string) => Response) =>
    (await setUp(answer).call('/api/military/track?hex=ae0011')).status;
  const gone = () => new Response('', { status: 404 });
  expect(await status(gone)).toBe(404);
  expect(await status((path) => (path.includes('full') ? gone() : new Response('', { status: 500 })))).toBe(502);
  expect(await status((path) => (path.includes('full') ? Response.json(long) : gone()))).toBe(200);
});

test('looks aircraft and routes up, once more after a passing fault', async () => {
  const aircraft = {
    type: 'A320 214',
    icao_type: 'A320',
    manufacturer: 'Airbus',
    registration: 'D-ZLMA',
    url_photo: null,
  };
  const airport = { iata_code: null, icao_code: 'EDDF', name: 'Frankfurt', latitude: 50.03, longitude: 8.57 };
  const flightroute = { airline: null, origin: airport, destination: { ...airport, latitude: null } };
  let faults = 1;
  const { call } = setUp((path) =>
    faults-- > 0
      ? new Response('', { status: 500 })
      : Response.json({ response: path.includes('aircraft') ? { aircraft } : { flightroute } }),
  );
  expect(await (await call('/api/adsbdb/type/3c0a11')).json()).toEqual({
    found: true,
    typeCode: 'A320',
    typeName: 'Airbus A320 214',
    registration: 'D-ZLMA',
  });
  expect(await (await call('/api/adsbdb/route/ZLM42')).json()).toEqual({
    found: true,
    airline: '',
    origin: { code: 'EDDF', name: 'Frankfurt', lat: 50.03, lon: 8.57 },
    destination: null,
  });
  expect((await call('/api/adsbdb/route/ZLM%2F42')).status).toBe(400);
});

test('asks again for an unknown aircraft after a day, for a known one after a month', async () => {
  const known = { response: { aircraft: { icao_type: 'C172' } } };
  let answer = () => Response.json({ response: 'unknown aircraft' }, { status: 404 });
  const { call, clock, paths } = setUp(() => answer());
  const ask = async () => (await (await call('/api/adsbdb/type/3c0a11')).json()).found;
  const day = 86_400_000;
  expect([await ask(), await ask(), paths.length]).toEqual([false, false, 1]);
  answer = () => Response.json(known);
  clock.ms += day;
  expect([await ask(), paths.length]).toEqual([true, 2]);
  clock.ms += 29 * day;
  expect([await ask(), paths.length]).toEqual([true, 2]);
});
