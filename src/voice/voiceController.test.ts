import { expect, test, vi } from 'vitest';
import { pause } from '../lib/abort.ts';
import { called, created, done, SECRET, testVoice } from './testing/testVoice.ts';

type TestPeer = ReturnType<typeof testVoice>['peer'];

const refuse = () => Promise.reject(new DOMException('Permission denied', 'NotAllowedError'));

// biome-ignore format: a table
test.each([
  ['no key', { token: () => Response.json({ error: 'The voice needs a key.' }, { status: 503 }) }, 'The voice needs a key.'],
  ['no JSON', { token: () => new Response('<html>', { status: 502 }) }, 'Realtime token failed: HTTP 502'],
  ['no secret', { token: () => Response.json({}) }, 'did not include a client secret'],
  ['a refused microphone', { prompt: refuse }, 'Permission denied'],
  ['a secret that expires during the prompt', { prompt: async () => vi.advanceTimersByTime(601_000) }, 'secret has expired'],
])('%s ends in plain words, with nothing left running', async (_, options, words) => {
  const { session, ui, microphone } = testVoice(options);
  await session.start();
  expect(ui.showStatus).toHaveBeenLastCalledWith('error', expect.stringContaining(words));
  expect([microphone.isLive, vi.getTimerCount()]).toEqual([false, 0]);
});

test('a stop during the prompt releases the microphone when it comes, and reports nothing', async () => {
  const { session, voice, microphone } = testVoice({ prompt: () => pause(100) });
  const started = session.start();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1), { interval: 1 });
  session.stop();
  await vi.advanceTimersByTimeAsync(100);
  await started;
  expect([voice.status, microphone.isLive, voice.getDiagnostics().recentErrors]).toEqual(['idle', false, []]);
});

test('a line may drop for six seconds, and no longer', async () => {
  const { session, voice, peer, microphone, ui } = testVoice();
  await session.start();
  peer.become('disconnected');
  vi.advanceTimersByTime(5900);
  peer.become('connected');
  peer.become('disconnected');
  vi.advanceTimersByTime(5900);
  expect(voice.status).toBe('listening');
  vi.advanceTimersByTime(100);
  expect(ui.showStatus).toHaveBeenLastCalledWith('error', expect.stringContaining('WebRTC connection lost'));
  expect([microphone.isLive, peer.connectionState]).toEqual([false, 'closed']);
});

test.each([
  ['the service hangs up', 'that error', 'maximum duration', (peer: TestPeer) => peer.channel.close()],
  ['the line is lost', 'the loss', 'WebRTC connection', (peer: TestPeer) => peer.become('failed')],
])('when %s after an error, the page tells of %s', async (_, __, words, happens) => {
  const { session, hear, peer, microphone, ui } = testVoice();
  await session.start();
  await hear({ type: 'error', error: { code: 'session_expired', message: 'Your session hit its maximum duration.' } });
  happens(peer);
  expect(ui.showStatus).toHaveBeenLastCalledWith('error', expect.stringContaining(words));
  expect(microphone.isLive).toBe(false);
});

test('a call that fails is explained by that, not by a relay that was silent before', async () => {
  const { session, peer, ui } = testVoice();
  peer.setLocalDescription = async () => void peer.dispatchEvent(new Event('icecandidateerror'));
  peer.setRemoteDescription = () => Promise.reject(new Error('Bad answer'));
  await session.start();
  expect(ui.showStatus).toHaveBeenLastCalledWith('error', expect.stringContaining('Bad answer'));
});

test.each([false, true])('an error mutes the microphone until it is over (push-to-talk: %s)', async (pushToTalk) => {
  const { session, voice, hear, microphone } = testVoice();
  await session.start({ pushToTalk });
  await hear({ type: 'error', error: { code: 'string_above_max_length', message: 'Too long' } });
  expect([voice.status, microphone.enabled]).toEqual(['error', false]);
  await hear(...called('r1', 'zoom_to_globe'));
  expect([voice.status, microphone.enabled]).toEqual(['listening', !pushToTalk]);
});

test('no key or secret is logged, stored, printed or shown', async () => {
  const printed = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { session, hear, log, stored, ui } = testVoice();
  await session.start();
  await hear({ type: 'error', error: { message: `Incorrect API key provided: sk-proj-${'x'.repeat(30)}, ${SECRET}` } });
  for (const place of [log, [...stored], printed.mock.calls, ui.showStatus.mock.calls]) {
    expect(JSON.stringify(place)).toContain('Incorrect API key');
    expect(JSON.stringify(place)).not.toMatch(/sk-proj|ek_0/);
  }
  printed.mockRestore();
});

test('usage is priced, the user is warned once in words, and the cap ends the session', async () => {
  const usage = {
    input_tokens: 1000,
    input_token_details: { text_tokens: 200, audio_tokens: 800, cached_tokens: 300 },
    output_tokens: 500,
    output_token_details: { text_tokens: 100, audio_tokens: 400 },
  };
  const { session, voice, hear, ui, notify, microphone } = testVoice();
  voice.setVoiceCostLimits({ warnUsd: 0.04, capUsd: 0.13 });
  await session.start();
  await hear(created('r1'), done('r1', { usage }));
  expect(voice.getDiagnostics().cost.totalUsd).toBeCloseTo(0.04492, 6);
  voice.setVoiceTier('mini'); // for the next session
  await hear(created('r2'), done('r2', { usage }));
  expect(notify.mock.calls).toEqual([['The voice call has cost about $0.04. It ends at $0.13.']]);
  await hear(created('r3'), done('r3', { usage }));
  expect(ui.showStatus).toHaveBeenLastCalledWith('idle', 'Session ended — cost cap ~$0.13');
  expect(microphone.isLive).toBe(false);
});
