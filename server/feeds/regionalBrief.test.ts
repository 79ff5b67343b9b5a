import { mkdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RegionalBrief, WeatherEffects } from '../../contract/core.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { weatherEffects } from './openMeteo.ts';
import { regionalBrief } from './regionalBrief.ts';

const NOON = Date.parse('2026-07-12T12:00:00Z');
const folder = join(tmpdir(), `zelmora-packs-${process.pid}`);

const square = (west: number, south: number, size: number) => [west, south, size, 0, 0, size, -size, 0];

/**
 * Elmland lies at 0–4° E and N, its province Ash in the west, with a lake cut out and round a tiny country of its own.
 * The seas pack is missing.
 */
beforeAll(async () => {
  await mkdir(folder, { recursive: true });
  const write = (name: string, pack: unknown) => writeFile(join(folder, `${name}.json`), JSON.stringify(pack));
  const elmland = { name: 'Elmland', country: 'Elmland', iso2: '-99', type: 'Country' };
  const abbey = { name: 'Abbey', country: 'Abbey', type: 'Country' };
  await write('countries', {
    meta: { decimals: 1 },
    features: [
      { ...elmland, polygons: [[square(0, 0, 40)]] },
      { ...abbey, polygons: [[square(15, 15, 1)]] },
    ],
  });
  const ash = { name: 'Eschen', nameEn: 'Ash', country: 'Elmland', type: 'Province', amb: ['ash'] };
  await write('states_provinces', {
    meta: { decimals: 1 },
    features: [{ ...ash, polygons: [[square(0, 0, 20), square(5, 5, 2)]] }],
  });
});
afterAll(() => rm(folder, { recursive: true }));

const FORECAST = {
  current: { time: '2026-07-12T11:45', temperature_2m: 24.1, precipitation: 0, weather_code: 2, visibility: null },
};
const NEWS = `<?xml version="1.0"?><rss version="2.0"><channel><title>Ash</title>
  <item><title>Mill opens - Elm Post</title><link>https://news.example/a</link><pubDate>Sun, 12 Jul 2026 08:00:00 GMT</pubDate></item>
  <item><title>Bridge &amp; ferry reopen - Elm Post</title><link>https://news.example/b?x=1&amp;y=2</link>
    <pubDate>Sun, 12 Jul 2026 10:05:00 GMT</pubDate><source url="https://www.elmpost.example">Elm Post</source></item>
  <item><title>Trap</title><link>javascript:alert(1)</link><pubDate>Sun, 12 Jul 2026 10:05:00 GMT</pubDate></item>
</channel></rss>`;
const GDELT =
  '{"articles":[{"url":"https://elm.example/c","title":"Fair\u0001 begins","seendate":"20260712T090000Z"}]}';

function setUp(answers: Partial<Record<'weather' | 'google' | 'gdelt', () => Response>> = {}) {
  const clock = { ms: NOON };
  const queries: string[] = [];
  const call = serveFeed([regionalBrief, weatherEffects], {
    env: { ZLM_PACKS_FOLDER: folder },
    now: () => clock.ms,
    async fetchImpl(input) {
      const { hostname, searchParams } = new URL(String(input));
      queries.push(searchParams.get('q') ?? searchParams.get('query') ?? searchParams.get('latitude')!);
      if (hostname === 'api.open-meteo.com') return answers.weather?.() ?? Response.json(FORECAST);
      if (hostname === 'news.google.com') return answers.google?.() ?? new Response(NEWS);
      return answers.gdelt?.() ?? new Response(GDELT);
    },
  });
  const brief = async (latitude: number, longitude: number): Promise<RegionalBrief> =>
    (await call(`/api/regional-brief?latitude=${latitude}&longitude=${longitude}`)).json();
  return { call, clock, queries, brief };
}

test('tells the weather, and its age', async () => {
  let weather: (() => Response) | undefined;
  const { call, clock, queries } = setUp({ weather: () => weather?.() ?? Response.json(FORECAST) });
  const ask = () => call('/api/weather-effects?latitude=50.04312&longitude=8.61');
  const answer = (await (await ask()).json()) as WeatherEffects;
  expect(answer).toEqual({
    status: 'ready',
    retrievedAt: '2026-07-12T12:00:00.000Z',
    weather: {
      observedAt: '2026-07-12T11:45:00.000Z',
      weatherCode: 2,
      temperatureC: 24.1,
      apparentTemperatureC: null,
      precipitationMm: 0,
      cloudCoverPct: null,
      windKph: null,
      windDirectionDeg: null,
      visibilityM: null,
    },
  });
  weather = () => Response.json({ error: true });
  clock.ms += 3_600_000;
  expect(await (await ask()).json()).toEqual({ ...answer, status: 'stale' });
  clock.ms += 50_000;
  await ask();
  expect(queries, 'a failure is remembered for a minute').toHaveLength(2);
  expect((await call('/api/weather-effects?latitude=91&longitude=0')).status).toBe(400);
});

test('names the place and finds its news', async () => {
  const { brief, queries } = setUp();
  expect(await brief(0.1, 0.1)).toMatchObject({
    status: 'ready',
    place: { label: 'Ash, Elmland', locality: null, region: 'Ash', country: 'Elmland', kind: 'province' },
    newsStatus: 'ready',
    newsSource: 'Google News RSS',
    articles: [
      {
        title: 'Bridge & ferry reopen',
        url: 'https://news.example/b?x=1&y=2',
        domain: 'elmpost.example',
        publishedAt: '2026-07-12T10:05:00.000Z',
      },
      { title: 'Mill opens - Elm Post', domain: 'news.example' },
    ],
  });
  expect(queries).toContain('Ash Elmland when:1d');
});

test('one broken section leaves the others alone', async () => {
  const fail = () => new Response('', { status: 500 });
  const consent = () => new Response('<html><body>Before you continue</body></html>');
  expect(await setUp({ google: consent }).brief(1, 1)).toMatchObject({
    newsSource: 'GDELT',
    articles: [{ title: 'Fair begins', domain: 'elm.example', publishedAt: '2026-07-12T09:00:00.000Z' }],
  });
  expect(await setUp({ google: fail, gdelt: () => new Response('Too short.') }).brief(1, 1)).toMatchObject({
    status: 'partial',
    newsStatus: 'unavailable',
    articles: [],
    weather: { temperatureC: 24.1 },
  });
  expect(await setUp({ weather: fail }).brief(1, 1)).toMatchObject({
    status: 'partial',
    weather: null,
    newsStatus: 'ready',
  });
});

test.each([
  ['in a hole of the province', 0.6, 0.6, 'Elmland'],
  ['beside the province', 3, 3, 'Elmland'],
  ['in a country within the province', 1.55, 1.55, 'Abbey'],
  ['at sea, without the pack of seas', -10, 0, undefined],
])('%s it names what is known', async (_, latitude, longitude, label) => {
  const { place, newsStatus } = await setUp().brief(latitude, longitude);
  expect([place?.label, newsStatus]).toEqual([label, label ? 'ready' : 'empty']);
});
