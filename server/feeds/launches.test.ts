import { expect, test, vi } from 'vitest';
import { serveFeed } from '../testing/serveFeed.ts';
import { DAY_MS, MINUTE_MS } from '../upstream/upstream.ts';
import { launches } from './launches.ts';

const NOW = Date.UTC(2026, 10, 19);
const launch = (id: string, ageDays: number, more = {}) => ({
  id,
  net: new Date(NOW - ageDays * DAY_MS).toISOString(),
  pad: { latitude: '28.5', longitude: -80.5 },
  ...more,
});

test('follows the pages and passes on each usable launch of the last 30 days once', async () => {
  const first = [launch('a', 1, { mission: null, image: 'large' }), launch('future', -1), null];
  const second = [launch('a', 2), launch('no pad', 2, { pad: { latitude: null } }), launch('b', 29), launch('old', 31)];
  let nowMs = NOW;
  const fetchImpl = vi
    .fn<typeof fetch>(async () => new Response(null, { status: 429 }))
    .mockResolvedValueOnce(Response.json({ next: 'https://elsewhere.example/', results: first }))
    .mockResolvedValueOnce(Response.json({ next: null, results: second }));
  const call = serveFeed(launches, { fetchImpl, now: () => nowMs });
  const pad = { latitude: 28.5, longitude: -80.5 };
  const expected = { results: [launch('a', 1, { pad }), launch('b', 29, { pad })] };

  expect(await (await call('/api/launches')).json()).toEqual(expected);
  expect(String(fetchImpl.mock.calls[1]![0])).toMatch(/^https:\/\/ll\.thespacedevs\.com.*offset=100/);
  nowMs += 29 * MINUTE_MS;
  await call('/api/launches');
  expect(fetchImpl).toHaveBeenCalledTimes(2);

  nowMs += 2 * MINUTE_MS;
  const old = await call('/api/launches');
  expect([old.headers.get('x-zlm-cache'), await old.json()]).toEqual(['STALE-ERROR', expected]);
});

test('tells a refused token from other failures', async () => {
  const answerTo = async (status: number, token: string) => {
    const fetchImpl = async () => new Response(null, { status });
    return (await serveFeed(launches, { fetchImpl, env: { LL2_API_TOKEN: token } })('/api/launches')).json();
  };
  expect(await answerTo(401, 'wrong')).toEqual({ error: 'Launch Library refuses the token.', keyRejected: true });
  expect(await answerTo(500, 'right')).not.toHaveProperty('keyRejected');
  expect(await answerTo(401, '')).not.toHaveProperty('keyRejected');
});
