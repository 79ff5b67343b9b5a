import { expect, test } from 'vitest';
import type { LocalReceiversAnswer } from '../../contract/localReceivers.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { localReceivers } from './localReceivers.ts';

const NOW = Date.UTC(2026, 0, 31, 12);
const file = (aircraft: unknown[], ageS = 0, init?: ResponseInit) =>
  Response.json({ now: NOW / 1000 - ageS, aircraft }, init);

async function ask(env: Record<string, string>, files: Record<string, () => Response>): Promise<LocalReceiversAnswer> {
  const fetchImpl: typeof fetch = async (url) => files[new URL(String(url)).hostname]!();
  return (await serveFeed(localReceivers, { fetchImpl, env, now: () => NOW })('/api/local-receivers/aircraft')).json();
}

test('without decoders it says so', async () => {
  expect(await ask({}, {})).toEqual({ configured: false, generatedAt: NOW, feeds: [], records: [] });
});

test('reads new and old files, keeps the mark of unofficial addresses, and drops bad rows alone', async () => {
  const { records } = await ask(
    { ZLM_DECODER_1090_URLS: 'http://a/aircraft.json', ZLM_DECODER_978_URLS: 'http://b/aircraft.json' },
    {
      a: () =>
        file([
          {
            hex: 'AC00B5',
            flight: 'N1 ',
            altitude: 900,
            speed: 80,
            vert_rate: -64,
            lat: 1,
            lon: 2,
            seen_pos: 3,
            seen: 1,
          },
          { hex: 'ac00b6', alt_baro: 'ground', calc_track: 90, true_heading: 80, lat: 91, lon: 2, seen: 0 },
          { hex: 'ac00b7', seen: 248 },
          { hex: '<b>', seen: 0 },
          null,
        ]),
      b: () => file([{ hex: '~ac00b5', alt_baro: 4000, geom_rate: 576, seen: 0 }]),
    },
  );
  expect(records).toMatchObject([
    { icao: 'ac00b5', callsign: 'N1', altitudeFt: 900, groundSpeedKt: 80, lastPositionAt: NOW - 3000, band: '1090' },
    { icao: 'ac00b6', onGround: true, altitudeFt: null, trackDeg: 90, lat: null, lon: null, lastPositionAt: null },
    { icao: '~ac00b5', verticalRateFpm: 576, band: '978', source: 'feed' },
  ]);
});

test('tells dead, wrong and absent decoders apart, and bears a wrong clock', async () => {
  const hourAgo = new Date(NOW - 3_600_000).toUTCString();
  const { feeds } = await ask(
    { ZLM_DECODER_1090_URLS: 'http://dead/, http://page/,http://gone/, file:///x, http://late/' },
    {
      dead: () => file([], 31),
      page: () => new Response('<html>'),
      gone: () => new Response(null, { status: 404 }),
      late: () => file([{ hex: 'abcdef', seen: 1 }], 3_600, { headers: { date: hourAgo } }),
    },
  );
  expect(feeds.map(({ status }) => status)).toEqual(['stale', 'invalid', 'unreachable', 'invalid', 'live']);
  expect(feeds[4]!.aircraft).toBe(1);
});
