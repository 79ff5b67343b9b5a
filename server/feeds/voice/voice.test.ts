import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { VOICE_DEBUG_LOG_FILE } from '../../../contract/voice.ts';
import { serveFeed } from '../../testing/serveFeed.ts';
import type { Feed } from '../feed.ts';
import { voiceDebugLog } from './voiceDebugLog.ts';
import { voiceToken } from './voiceToken.ts';

const env = { OPENAI_API_KEY: 'sk-own' };
const secret = async () => Response.json({ value: 'ek_1', expires_at: 9, session: { expires_at: 0 } });

test('the secret carries the whole session, is never shared, and is rationed', async () => {
  const fetchImpl = vi.fn<typeof fetch>(secret);
  const call = serveFeed(voiceToken, { fetchImpl, env });
  const response = await call('/api/realtime/token?tier=MINI');
  expect(await response.json()).toEqual({ value: 'ek_1', expires_at: 9 });
  const { session } = JSON.parse(String(fetchImpl.mock.calls[0]![1]!.body));
  expect([session.model, response.headers.get('X-ZLM-Voice-Model')]).toEqual(Array(2).fill('gpt-realtime-2.1-mini'));
  expect(new Set(session.tools.map(({ name }: { name: string }) => name)).size).toBe(55);
  for (const tool of session.tools) {
    expect(tool).toMatchObject({ type: 'function', description: expect.any(String), parameters: { type: 'object' } });
    expect(tool.parameters).not.toHaveProperty('anyOf');
  }
  for (let asked = 1; asked < 12; asked++) await call('/api/realtime/token');
  expect([(await call('/api/realtime/token')).status, fetchImpl.mock.calls.length]).toEqual([429, 12]);
});

// biome-ignore format: a table
test.each([
  ['no key', {}, secret, 503, 'needs OPENAI_API_KEY'],
  ['a wrong key', env, async () => Response.json({ error: { message: 'Incorrect: sk-own' } }, { status: 401 }), 502, 'refused OPENAI_API_KEY'],
  ['an empty account', env, async () => Response.json({}, { status: 429 }), 429, 'no credit left'],
  ['a retired model', env, async () => Response.json({}, { status: 404 }), 502, 'may be retired'],
  ['nonsense', env, async () => new Response('<html>'), 502, 'no secret'],
])('%s is told in our own words', async (_, env, fetchImpl, status, words) => {
  const response = await serveFeed(voiceToken, { fetchImpl, env })('/api/realtime/token');
  expect([response.status, await response.json()]).toEqual([status, { error: expect.stringContaining(words) }]);
});

test('a retired caption model costs only the captions', async () => {
  const fetchImpl: typeof fetch = async (_, init) =>
    String(init!.body).includes('transcription') ? Response.json({}, { status: 400 }) : secret();
  const response = await serveFeed(voiceToken, { fetchImpl, env })('/api/realtime/token');
  expect([response.status, response.headers.get('X-ZLM-Voice-Transcribe-Model')]).toEqual([200, null]);
});

test('the debug log takes one line a record, and rotates', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-voice-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, VOICE_DEBUG_LOG_FILE);
  mkdirSync(dirname(file));
  writeFileSync(file, Buffer.alloc(9_999_999));
  const feed: Feed = (services) =>
    voiceDebugLog({ ...services, settings: { ...services.settings, envFile: join(folder, '.env') } });
  const call = serveFeed(feed, { fetchImpl: secret });
  const post = async (body: string) =>
    (await call('/api/realtime/debug-log', { method: 'POST', body, headers: { origin: 'http://localhost' } })).status;
  expect(await Promise.all([post('{\n"a":1}'), post('{"a":1}'), post('[]')])).toEqual([204, 204, 400]);
  expect([readFileSync(file, 'utf8'), statSync(`${file}.1`).size]).toEqual(['{"a":1}\n{"a":1}\n', 9_999_999]);
});
