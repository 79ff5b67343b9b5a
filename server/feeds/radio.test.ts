import * as v from 'valibot';
import { expect, onTestFinished, test, vi } from 'vitest';
import { normalizeCountry } from '../../contract/countries.ts';
import { isSafeRadioHttpsUrl, RadioDirectoryResponse } from '../../contract/radio.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { radio } from './radio.ts';

const idOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const row = (number: number, odd: object) => ({
  stationuuid: idOf(number),
  name: 'Plain',
  url_resolved: 'https://sound.example/a',
  codec: 'MP3',
  geo_lat: 1,
  geo_long: 2,
  ...odd,
});

test('odd stations are tidied or dropped, so that the page accepts the rest; an outage serves them as stale', async () => {
  const rows = [
    row(1, {
      name: ' Radio\t Uno ',
      url_resolved: '',
      url: 'https://sound.example/b',
      countrycode: 'de',
      bitrate: 0,
      homepage: 'http://a.example',
    }),
    row(2, { url_resolved: '', url: 'https://sound.example/list.pls' }),
    row(3, { geo_long: -273 }),
    row(4, { codec: 'OGG' }),
    row(5, { countrycode: 'XK', tags: Array.from({ length: 30 }, (_, index) => ` tag ${index}`).join() }),
    null,
  ];
  let now = Date.UTC(2026, 0, 1);
  const fetchImpl = vi.fn(async () => new Response('', { status: 500 })).mockResolvedValueOnce(Response.json(rows));
  const call = serveFeed(radio, { fetchImpl, now: () => now });
  const ask = async () => v.parse(RadioDirectoryResponse, await (await call('/api/radio/stations')).json());
  const fresh = await ask();
  expect(fresh.stations).toMatchObject([
    { name: 'Radio Uno', streamUrl: 'https://sound.example/b', countryCode: 'DE', bitrate: null, homepage: null },
    { id: idOf(5), countryCode: '' },
  ]);
  now += 7 * 3_600_000;
  expect(await ask()).toEqual({ ...fresh, stale: true });
});

test.each([
  ['the usual server of the directory', 1],
  ['another one when the usual is gone', 2],
])('waits 18 seconds for %s', async (_, answering) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const fetchImpl = vi.fn<typeof fetch>(async (input) => {
    if (answering === 2 && String(input).startsWith('https://de1.')) return new Response('', { status: 502 });
    await new Promise((resolve) => setTimeout(resolve, 18_000));
    return Response.json([row(1, {})]);
  });
  const answer = serveFeed(radio, { fetchImpl })('/api/radio/stations');
  await vi.waitFor(() => expect(fetchImpl).toHaveBeenCalledTimes(answering));
  await vi.advanceTimersByTimeAsync(28_000);
  expect(await (await answer).json()).toMatchObject({ stale: false, stations: [{ id: idOf(1) }] });
});

test('gives the old list in time when no server of the directory answers', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const silence: typeof fetch = (_, init) =>
    new Promise((_resolve, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal?.reason)));
  const fetchImpl = vi.fn(silence).mockResolvedValueOnce(Response.json([row(1, {})]));
  const call = serveFeed(radio, { fetchImpl });
  await call('/api/radio/stations');
  vi.advanceTimersByTime(7 * 3_600_000);
  const answer = call('/api/radio/stations');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await (await answer).json()).toMatchObject({ stale: true, stations: [{ id: idOf(1) }] });
});

test('a play is passed on once a minute, and only by a station id', async () => {
  const fetchImpl = vi.fn(async () => Response.json({}));
  const call = serveFeed(radio, { fetchImpl });
  const click = async (id: string) => (await call(`/api/radio/click/${id}`, { method: 'POST' })).status;
  expect([await click(idOf(1)), await click(idOf(1)), await click('stations')]).toEqual([204, 204, 400]);
  await vi.waitFor(() => expect(fetchImpl).toHaveBeenCalledTimes(1));
});

test('only public https addresses are safe', () => {
  const hosts = [
    '0x7f.1',
    '192.0.2.1',
    '100.64.0.1',
    '[2001:db8::1]',
    'nas.local.',
    'me:pw@a.example',
    'a.localhost',
    '8.8.8.8',
    'a.example',
  ];
  expect(hosts.filter((host) => isSafeRadioHttpsUrl(`https://${host}/`))).toEqual(['8.8.8.8', 'a.example']);
});

test('countries are known by code and by name', () => {
  const codes = ['uk', 'Turkey', 'U.S.A.', 'bosnia and herzegovina', 'XK', 'Guinea–Bissau'].map(
    (name) => normalizeCountry(name).code,
  );
  expect(codes).toEqual(['GB', 'TR', 'US', 'BA', '', '']);
});
