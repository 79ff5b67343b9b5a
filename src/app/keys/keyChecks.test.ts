import { expect, test, vi } from 'vitest';
import { testProviderKey } from './keyChecks.ts';
import type { KeyName } from './keyStore.ts';

type Answer = Response | Error;

async function tryKey(keyName: KeyName, key: string, answer: Answer = new Error('No request is due')) {
  const fetchImpl = vi.fn<typeof fetch>(async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const result = await testProviderKey(keyName, key, { fetchImpl });
  return { ...result, asked: fetchImpl.mock.calls.length > 0 };
}

const HEX_KEY = '0123456789abcdef0123456789ABCDEF';
const refusal = (body: unknown, status = 403) => Response.json(body, { status, statusText: 'Refused' });
const offline = () => new TypeError('Failed to fetch');

test.each<[name: string, KeyName, key: string, Answer, ok: boolean, message: string]>([
  ['Google: right', 'GOOGLE_MAPS_API_KEY', 'k1', Response.json({}), true, 'Google 3D Tiles API key is valid!'],
  [
    'Google: refused with reason',
    'GOOGLE_MAPS_API_KEY',
    'k1',
    refusal({ error: { message: 'API key not valid.' } }),
    false,
    'Google Maps Error: API key not valid.',
  ],
  [
    'Google: refused without a readable reason',
    'GOOGLE_MAPS_API_KEY',
    'k1',
    new Response('<html>', { status: 500, statusText: 'Oops' }),
    false,
    'Google Maps Error: HTTP 500: Oops',
  ],
  [
    'OpenAI: refused',
    'OPENAI_API_KEY',
    'k1',
    refusal({}, 401),
    false,
    'OpenAI Error: HTTP 401 (Unauthorized or invalid key)',
  ],
  [
    'TomTom: the reason lies deeper',
    'TOMTOM_API_KEY',
    'k1',
    refusal({ detailedError: { message: 'Not allowed' } }),
    false,
    'TomTom Error: Not allowed',
  ],
  ['ion: unreachable', 'CESIUM_ION_TOKEN', 'k1', offline(), false, 'Connection test failed: Failed to fetch'],
  [
    'FIRMS: refused with success',
    'FIRMS_MAP_KEY',
    HEX_KEY,
    new Response('Invalid MAP_KEY.'),
    false,
    'NASA FIRMS key was rejected by provider',
  ],
  [
    'FIRMS: unreachable, good form',
    'FIRMS_MAP_KEY',
    HEX_KEY,
    offline(),
    true,
    'NASA FIRMS key format verified (32-character hex key)!',
  ],
  [
    'FIRMS: unreachable, a digit short',
    'FIRMS_MAP_KEY',
    HEX_KEY.slice(1),
    offline(),
    false,
    'NASA FIRMS connection test: Failed to fetch',
  ],
])('%s', async (_, keyName, key, answer, ok, message) => {
  expect(await tryKey(keyName, key, answer)).toEqual({ ok, message, asked: true });
});

test('some keys are only looked at', async () => {
  expect(await tryKey('AISSTREAM_API_KEY', 'abcde.fgh-')).toMatchObject({ ok: true, asked: false });
  expect(await tryKey('AISSTREAM_API_KEY', 'abcdefghi')).toMatchObject({ ok: false, asked: false });
  expect(await tryKey('AISSTREAM_API_KEY', 'abcde fghi')).toMatchObject({ ok: false, asked: false });
  expect(await tryKey('LL2_API_TOKEN', 'abcdefgh')).toMatchObject({ ok: true, asked: false });
  // Nothing is known about it, so nothing may be claimed.
  expect(await tryKey('OPENSKY_CLIENT_ID', 'me')).toMatchObject({ ok: false, untested: true, asked: false });
});

test('no answer repeats the key', async () => {
  const key = 'sk-a/secret+key';
  const echo = refusal({ error: { message: `Incorrect key ${key} at ?key=${encodeURIComponent(key)}` } }, 401);
  for (const answer of [echo, new TypeError(`Failed to fetch https://x.example/?key=${encodeURIComponent(key)}`)]) {
    const { message } = await tryKey('OPENAI_API_KEY', key, answer);
    expect(message).not.toContain('secret');
  }
});

test('a provider that never answers does not keep the user waiting', async () => {
  const fetchImpl: typeof fetch = (_, init) =>
    new Promise((_resolve, reject) => init!.signal!.addEventListener('abort', () => reject(init!.signal!.reason)));
  const result = await testProviderKey('MAPILLARY_CLIENT_TOKEN', 'k1', { fetchImpl, timeoutMs: 1 });
  expect(result).toMatchObject({ ok: false, message: expect.stringMatching(/^Connection test failed: /) });
});
