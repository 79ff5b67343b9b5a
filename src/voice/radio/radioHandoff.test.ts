import { expect, test, vi } from 'vitest';
import { pause } from '../../lib/abort.ts';
import type { RunAction } from '../session/sessionEvents.ts';
import { called, created, done, speechStarted, testVoice } from '../testing/testVoice.ts';
import type { SharedRadio } from './radioHandoff.ts';

const runner: RunAction = async (action, args) => {
  await pause(args.action === 'select' ? 50 : 0);
  return { ok: true, action, radioAction: args.action, radioPlaybackRequested: args.action !== 'pause' };
};

/** The model has asked for a station and announced it; the station takes a second to start. */
async function handingOver({ starts = true } = {}) {
  const radio = {
    pause: vi.fn(),
    setVoiceDucked: vi.fn(),
    stopPlayback: vi.fn(),
    playForVoice: vi.fn(() => pause(1000).then(() => starts)),
    subscribePlaybackControls: vi.fn(),
    getUIState: () => ({ enabled: true, audioState: 'paused' }),
  };
  const call = testVoice({ runner, radioLayer: radio as unknown as SharedRadio });
  await call.session.start();
  await call.hear(created('r1'), ...called('r1', 'control_radio', { action: 'play' }), done('r1'), created('r2'));
  expect(radio.playForVoice).not.toHaveBeenCalled();
  await call.hear(done('r2'));
  return { ...call, radio };
}

type Handing = Awaited<ReturnType<typeof handingOver>>;

test('the session ends only when the station plays, and gives it its volume back', async () => {
  const { voice, radio } = await handingOver();
  expect([voice.status, radio.setVoiceDucked.mock.calls]).toEqual(['listening', [[true]]]);
  await vi.advanceTimersByTimeAsync(1000);
  expect([voice.status, radio.setVoiceDucked.mock.calls]).toEqual(['idle', [[true], [false]]]);
  expect(radio.stopPlayback).not.toHaveBeenCalled();
});

test('a station that fails is corrected aloud', async () => {
  const { ui, responseRequests } = await handingOver({ starts: false });
  await vi.advanceTimersByTimeAsync(1000);
  expect(ui.showStatus).toHaveBeenLastCalledWith('listening', 'Radio did not start');
  expect(responseRequests().at(-1).response.instructions).toContain('could not start');
});

test.each([
  ['speech', [speechStarted]],
  ['a pause by the agent', called('r3', 'control_radio', { action: 'pause' }, 'pause')],
])('%s stops a starting station, and the voice stays on', async (_, events) => {
  const { voice, radio, hear } = await handingOver();
  await hear(...events);
  expect(radio.stopPlayback).toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect([voice.status, radio.playForVoice.mock.calls.length]).toEqual(['listening', 1]);
});

test.each([
  [
    'Space is held',
    ({ voice }: Handing) => {
      voice.input.pushToTalkKeyHeld = true;
      voice.setStatus('listening');
    },
  ],
  ['the assistant speaks on', ({ voice }: Handing) => voice.setVoiceSpeaker('ai')],
])('a station that starts is left alone while %s', async (_, happens) => {
  const call = await handingOver();
  const pauses = call.radio.pause.mock.calls.length;
  happens(call);
  expect([pauses, call.radio.pause.mock.calls.length]).toEqual([1, 1]);
  await vi.advanceTimersByTimeAsync(1000);
  expect([call.voice.status, call.radio.stopPlayback.mock.calls.length]).toEqual(['idle', 0]);
});

test("the user's own play ends the session", async () => {
  const { voice, radio } = await handingOver();
  radio.subscribePlaybackControls.mock.calls[0]![0]({ action: 'play', origin: 'user' });
  expect([voice.status, radio.setVoiceDucked.mock.lastCall]).toEqual(['idle', [false]]);
});

test.each([
  ['runs', 'set_layer_visibility'],
  ['still gets its screenshot', 'get_entity_context'],
])('the radio waits while another call of its response %s', async (_, other) => {
  const playForVoice = vi.fn(async () => true);
  const radioLayer = {
    pause() {},
    setVoiceDucked() {},
    stopPlayback() {},
    playForVoice,
    subscribePlaybackControls() {},
    getUIState: () => ({ enabled: true, audioState: 'paused' }),
  } as unknown as SharedRadio;
  const slowShips: RunAction = async (action, _, options) => {
    if (action === 'set_layer_visibility') await pause(2000, options?.signal);
    const scene = { basemap: { viewScale: 'local' } };
    return { ok: true, action, scene, radioPlaybackRequested: action === 'control_radio' };
  };
  const { session, voice, hear, outputs } = testVoice({ runner: slowShips, radioLayer, captureMs: 2000 });
  await session.start();
  await hear(created('r1'), ...called('r1', 'control_radio', { action: 'play' }));
  await hear(...called('r1', other, { layerId: 'ais-live-vessels' }), done('r1'));
  expect(playForVoice).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect(outputs()).toMatchObject([{ ok: true }, { ok: true }]);
  await hear(created('r2'), done('r2'));
  expect([playForVoice.mock.calls.length, voice.status]).toEqual([1, 'idle']);
});
