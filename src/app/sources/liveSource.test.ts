import { expect, test, vi } from 'vitest';
import { feedSourceLabel, fetchLiveJson, liveSourceHttpError } from './liveSource.ts';
import { epochMsOrNull, finiteNumberOrNull, isValidLatLon } from './readers.ts';

test('a failed answer tells what happened and when to ask again', () => {
  const describe = (status: number) => {
    const { code, message, retryAfterMs } = liveSourceHttpError({ status }, 'Military aircraft');
    return [code, message, retryAfterMs];
  };
  expect(describe(429)).toEqual(['limited', 'Military aircraft rate limited', 45_000]);
  expect(describe(403)).toEqual(['denied', 'Military aircraft HTTP 403', 45_000]);
  expect(describe(503)).toEqual(['unavailable', 'Military aircraft HTTP 503', 20_000]);
});

test('a feed that is down is no cancelled request, and garbage is no payload', async () => {
  const ask = (fetchImpl: typeof fetch, signal?: AbortSignal) =>
    fetchLiveJson(fetchImpl, '/api/x', { signal }, 'Ships');
  const down = vi.fn<typeof fetch>().mockRejectedValue(new TypeError('Failed to fetch'));
  await expect(ask(down)).rejects.toMatchObject({ name: 'LiveSourceError', message: 'Ships network error' });

  const hung: typeof fetch = (_, init) =>
    new Promise((_resolve, reject) => init!.signal!.addEventListener('abort', () => reject(new Error('closed'))));
  const controller = new AbortController();
  const asked = ask(hung, controller.signal);
  controller.abort();
  await expect(asked).rejects.toMatchObject({ name: 'AbortError' });

  await expect(ask(async () => new Response('<html>'))).resolves.toMatchObject({ payload: null });
});

test('readers keep what is a value and nothing else', () => {
  expect([true, '', null, undefined, 'x', Infinity, '12.5', 7].map(finiteNumberOrNull)).toEqual([
    ...Array(6).fill(null),
    12.5,
    7,
  ]);
  expect([0, -5, 9e15].map((value) => epochMsOrNull(value))).toEqual([null, null, null]);
  expect(epochMsOrNull(1_700_000_000, 1000)).toBe(1_700_000_000_000);
  expect([isValidLatLon(90, -180), isValidLatLon(90.01, 0), isValidLatLon('10', 0), isValidLatLon(NaN, 0)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(feedSourceLabel(new Response(null, { headers: { 'x-feed-source': ' ' } }), 'Ours')).toBe('Ours');
});
