import { expect, test, vi } from 'vitest';
import { TOOL_TEXT_IS_DATA } from '../../../contract/voice.ts';
import { pause } from '../../lib/abort.ts';
import type { RunAction } from '../session/sessionEvents.ts';
import { called, created, done, speechStarted, testVoice } from '../testing/testVoice.ts';
import { EMPTY_VOICE_CARD, reduceVoiceCard } from '../widget/cardState.ts';
import { voiceCardView } from '../widget/cardView.ts';
import { toolFollowUpInstructions } from './followUp.ts';

const slow = (ms: number) =>
  vi.fn<RunAction>(async (action, _, options) => {
    options?.progress?.({ step: 'search', label: 'Paris' });
    await pause(ms, options?.signal);
    return { ok: true, action };
  });

/** Of such a view the model gets a screenshot. */
const LOCAL_VIEW = { scene: { basemap: { viewScale: 'local' } } };

async function connected(options?: Parameters<typeof testVoice>[0]) {
  const call = testVoice(options);
  await call.session.start();
  return call;
}

test('a call announced twice runs once, and is followed up only when its response is done', async () => {
  const runner = slow(100);
  const { voice, hear, outputs, responseRequests } = await connected({ runner });
  await hear(created('r1'), ...called('r1', 'zoom_to_globe'));
  expect(voice.status).toBe('executing');
  await vi.advanceTimersByTimeAsync(100);
  expect([runner.mock.calls.length, outputs().length, responseRequests().length]).toEqual([1, 1, 0]);
  await hear(done('r1'));
  expect([voice.status, responseRequests().length]).toEqual(['listening', 1]);
});

test('a call whose second announcement comes late runs once', async () => {
  const runner = slow(0);
  const { hear } = await connected({ runner });
  const [first, second] = called('r1', 'control_scene', { action: 'play' });
  await hear(first!);
  await vi.advanceTimersByTimeAsync(10_000);
  await hear(second!);
  expect(runner).toHaveBeenCalledOnce();
});

test('the calls of a response run one after another, and are followed up together', async () => {
  const runner = slow(100);
  const { hear, outputs, responseRequests } = await connected({ runner });
  await hear(created('r1'), ...called('r1', 'set_layer_visibility'), ...called('r1', 'select_camera'), done('r1'));
  expect(runner).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(100);
  expect([runner.mock.calls.length, responseRequests().length]).toEqual([2, 0]);
  await vi.advanceTimersByTimeAsync(100);
  expect([outputs().length, responseRequests().length]).toEqual([2, 1]);
});

test('an answer that the service refuses is explained on the page, and leaves the card as it is', async () => {
  const { voice, hear, events, notify } = await connected();
  await hear(created('r1'), ...called('r1', 'zoom_to_globe'), done('r1'), created('r2'));
  const before = events.reduce(reduceVoiceCard, EMPTY_VOICE_CARD);
  await hear(done('r2', { status: 'failed', status_details: { error: { code: 'rate_limit_exceeded' } } }));
  expect(notify.mock.calls).toEqual([[expect.stringContaining('Wait a moment')]]);
  expect([voice.status, events.reduce(reduceVoiceCard, EMPTY_VOICE_CARD)]).toEqual(['listening', before]);
});

test('speech drops the calls that still wait, and holds up none that follow', async () => {
  const runner = vi.fn<RunAction>(() => new Promise(() => {})); // deaf to its signal
  const { hear, outputs } = await connected({ runner });
  await hear(created('r1'), ...called('r1', 'fly_route'), ...called('r1', 'zoom_to_globe'), done('r1'), speechStarted);
  expect(outputs()).toMatchObject([{ action: 'zoom_to_globe', superseded: true }]);
  await hear(created('r2'), ...called('r2', 'set_hud'));
  expect(runner.mock.calls.map(([name]) => name)).toEqual(['fly_route', 'set_hud']);
});

test('speech cancels a running tool: the model is told, and not asked to answer', async () => {
  const { hear, outputs, responseRequests, events } = await connected({ runner: slow(5000) });
  await hear(created('r1'), ...called('r1', 'fly_route'), done('r1'), speechStarted);
  expect(outputs()).toEqual([{ ok: false, error: 'Voice action cancelled', tool: 'fly_route' }]);
  expect(responseRequests()).toEqual([]);
  expect(events.map(({ type }) => type)).not.toContain('action-result');
});

test('a typed command cancels a running tool, whose failure is not spoken after the answer', async () => {
  const { voice, hear, outputs, responseRequests, events } = await connected({ runner: slow(5000) });
  await hear(created('r1'), ...called('r1', 'fly_route'), done('r1'));
  voice.sendTextCommand('Stop');
  await hear(created('r2'), done('r2'));
  expect(outputs()).toMatchObject([{ ok: false, tool: 'fly_route' }]);
  expect(responseRequests()).toEqual([{ type: 'response.create' }]);
  const card = voiceCardView(events.reduce(reduceVoiceCard, EMPTY_VOICE_CARD));
  expect(card).toMatchObject({ busy: false, steps: [{ status: 'cancelled' }] });
});

test('two calls are answered once, from the last result, though the screenshot of the first takes long', async () => {
  const runner = async (action: string) => ({ action, ok: action === 'get_entity_context', ...LOCAL_VIEW });
  const { hear, responseRequests } = await connected({ runner, captureMs: 500 });
  await hear(created('r1'), ...called('r1', 'get_entity_context'), ...called('r1', 'fly_to_location'), done('r1'));
  await vi.advanceTimersByTimeAsync(500);
  await hear(created('r2'), done('r2'));
  expect(responseRequests()).toMatchObject([{ response: { instructions: expect.stringContaining('it failed') } }]);
});

test('a command typed while a screenshot for the older one is taken is answered alone', async () => {
  const runner = async (action: string) => ({ ok: true, action, ...LOCAL_VIEW });
  const { voice, hear, responseRequests } = await connected({ runner, captureMs: 500 });
  await hear(created('r1'), ...called('r1', 'get_entity_context'), done('r1'));
  voice.sendTextCommand('Stop');
  await vi.advanceTimersByTimeAsync(500);
  await hear(created('r2'), done('r2'));
  expect(responseRequests()).toEqual([{ type: 'response.create' }]);
});

test('a tool that an error of the service cancels is told of, since nobody else answers', async () => {
  const { hear, outputs, responseRequests } = await connected({ runner: slow(5000) });
  await hear(created('r1'), ...called('r1', 'fly_route'), done('r1'), created('r2'));
  await hear({ type: 'error', error: { code: 'conversation_already_has_active_response' } }, done('r2'));
  expect(outputs()).toMatchObject([{ ok: false, tool: 'fly_route' }]);
  expect(responseRequests()).toHaveLength(1);
});

test('a result that is too long for the connection is a failure that the model hears of', async () => {
  const { peer, hear, outputs, responseRequests } = await connected({
    runner: async () => ({ ok: true, summary: 'Many', data: 'x'.repeat(300_000) }),
  });
  const { send } = peer.channel;
  peer.channel.send = (text) => {
    if (text.length > 262_144) throw new TypeError('Message too long');
    return send(text);
  };
  await hear(created('r1'), ...called('r1', 'vessels_in_area'), done('r1'));
  expect(outputs()).toMatchObject([{ ok: false, error: expect.stringContaining('too long') }]);
  expect(responseRequests()).toMatchObject([{ response: { instructions: expect.stringContaining('it failed') } }]);
});

test("a typed command waits for the running response, and refuses that one's further calls", async () => {
  const runner = slow(0);
  const { voice, hear, outputs, responseRequests } = await connected({ runner });
  await hear(created('r1'));
  voice.sendTextCommand('Stop');
  await hear(...called('r1', 'fly_route'));
  expect(runner).not.toHaveBeenCalled();
  expect([outputs(), responseRequests()]).toMatchObject([[{ superseded: true }], []]);
  await hear(done('r1'));
  expect(responseRequests()).toEqual([{ type: 'response.create' }]);
});

test('barging in cancels and silences the answer, and a refused cancel is no error', async () => {
  const { voice, hear, sent } = await connected();
  expect(voice.conversation.bargeIn()).toBe(false);
  await hear(created('r1'), { type: 'output_audio_buffer.started', response_id: 'r1' });
  voice.conversation.bargeIn();
  expect(sent).toMatchObject([{ type: 'response.cancel', response_id: 'r1' }, { type: 'output_audio_buffer.clear' }]);
  await hear({ type: 'error', error: { event_id: sent[0].event_id, code: 'response_cancel_not_active' } });
  expect(voice.status).toBe('listening');
});

test('a slow tool gets a progress line, which is withdrawn if the tool ends first and holds the follow-up back', async () => {
  const { hear, sent, responseRequests } = await connected({ runner: slow(2000) });
  await hear(created('r1'), ...called('r1', 'fly_to_location'), done('r1'));
  await vi.advanceTimersByTimeAsync(2000);
  expect(responseRequests()).toMatchObject([
    { response: { conversation: 'none', input: [{ content: [{ text: 'Looking up Paris.' }] }] } },
  ]);
  await hear(created('p1', { zlm: 'progress' }));
  expect(sent.at(-1)).toMatchObject({ type: 'response.cancel', response_id: 'p1' });
  await hear(done('p1'));
  expect(responseRequests()).toHaveLength(2);
});

test('only the newest screenshot stays, and a failed delete of the older one is no error', async () => {
  const runner = async (action: string) => ({ ok: true, action, ...LOCAL_VIEW });
  const { voice, hear, sent, log } = await connected({ runner });
  await hear(...called('r1', 'get_entity_context', {}, 'a'), ...called('r1', 'get_entity_context', {}, 'b'));
  const deletion = sent.find(({ type }) => type === 'conversation.item.delete');
  expect(deletion.item_id).toBe(sent[1].item.id);
  await hear(
    { type: 'error', error: { event_id: deletion.event_id, code: 'other' } },
    { type: 'error', error: { code: 'item_delete_invalid_item_id' } },
  );
  expect(voice.status).toBe('listening');
  expect(JSON.stringify(log)).not.toContain('base64');
});

test('a turn is measured from the end of speech', async () => {
  const { hear, events } = await connected();
  await hear(speechStarted, { type: 'input_audio_buffer.speech_stopped' }, created('r1'));
  await vi.advanceTimersByTimeAsync(300);
  const output = [{ type: 'message', content: [{ transcript: 'It’s worth noting: thoroughly done.' }] }];
  await hear({ type: 'output_audio_buffer.started' }, done('r1', { output }), { type: 'output_audio_buffer.stopped' });
  await vi.advanceTimersByTimeAsync(2500);
  expect(events.at(-1)).toMatchObject({
    span: { reason: 'settled', first_audio_ms: 300, answer_words: 5, hedge_hits: ["it's worth noting"] },
  });
});

test.each([
  [{ ok: false, action: 'set_hud', error: 'No' }, {}, 'that it failed and why'],
  [{ ok: false, action: 'analyst_query', error: 'There are: rail.', allowed: ['rail'] }, {}, 'call the tool again'],
  [{ ok: true, tool: 'get_weather', summary: 'Rain' }, {}, 'Answer what the user asked'],
  [{ ok: true, action: 'control_scene' }, { action: 'list' }, 'Answer what the user asked'],
  [{ ok: true, action: 'control_scene' }, { action: 'play' }, 'Briefly confirm the completed ZLM action'],
  [{ ok: true, schedule: 'silent', say: 'Camera up.' }, {}, 'That was a lookup'],
])('the follow-up fits %j %j', (result, args, words) => {
  expect(toolFollowUpInstructions(result, args)).toContain(words);
  expect(toolFollowUpInstructions(result, args)).toContain(TOOL_TEXT_IS_DATA);
});
