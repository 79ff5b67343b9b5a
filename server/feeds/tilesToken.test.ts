import { createVerify, generateKeyPairSync } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { serveFeed } from '../testing/serveFeed.ts';
import { tilesToken } from './tilesToken.ts';

const NOON = Date.parse('2026-01-31T12:00:00Z');
const { publicKey, privateKey } = generateKeyPairSync('rsa', {
  modulusLength: 2048,
  publicKeyEncoding: { type: 'spki', format: 'pem' },
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
});
const keyFile = join(tmpdir(), `zelmora-account-${process.pid}.json`);
beforeAll(() => writeFile(keyFile, JSON.stringify({ client_email: 'tiles@own.example', private_key: privateKey })));
afterAll(() => rm(keyFile));

function setUp({ answer, file = keyFile }: { answer?: () => Response | Promise<Response>; file?: string } = {}) {
  const clock = { ms: NOON };
  let count = 0;
  const fetchImpl = vi.fn<typeof fetch>(
    async () => answer?.() ?? Response.json({ access_token: `ya29.${++count}`, expires_in: 3599 }),
  );
  const call = serveFeed(tilesToken, { fetchImpl, now: () => clock.ms, env: { ZLM_GOOGLE_TILES_ACCOUNT: file } });
  return { clock, fetchImpl, ask: () => call('/api/google/tiles-token') };
}

test('has a token ready before the first page asks, signed by the account', async () => {
  const { ask, clock, fetchImpl } = setUp();
  await vi.waitFor(() => expect(fetchImpl).toHaveBeenCalledTimes(1));
  expect(await (await ask()).json()).toEqual({ accessToken: 'ya29.1', expiresAt: NOON + 3_599_000 });
  const assertion = new URLSearchParams(String(fetchImpl.mock.lastCall![1]!.body)).get('assertion')!;
  const [head, claim, signature] = assertion.split('.') as [string, string, string];
  expect(createVerify('RSA-SHA256').update(`${head}.${claim}`).verify(publicKey, signature, 'base64url')).toBe(true);
  expect(JSON.parse(Buffer.from(claim, 'base64url').toString())).toMatchObject({
    iss: 'tiles@own.example',
    aud: 'https://oauth2.googleapis.com/token',
    iat: NOON / 1000,
  });
  clock.ms += 61_000;
  expect((await (await ask()).json()).accessToken, 'a page that asks again needs another').toBe('ya29.2');
});

test('serves on with the last token while Google is away, but not beyond its end', async () => {
  let isAway = false;
  const { ask, clock } = setUp({
    answer: () =>
      isAway ? new Response('', { status: 500 }) : Response.json({ access_token: 'ya29.1', expires_in: 1800 }),
  });
  await ask();
  isAway = true;
  clock.ms += 1_700_000;
  expect((await (await ask()).json()).expiresAt).toBe(NOON + 1_800_000);
  clock.ms += 200_000;
  expect((await ask()).status).toBe(503);
});

test('answers 503 at once without a usable account', async () => {
  for (const file of ['', '/nowhere.json', import.meta.filename]) {
    const { ask, fetchImpl } = setUp({ file });
    expect((await ask()).status).toBe(503);
    expect(fetchImpl).not.toHaveBeenCalled();
  }
});
