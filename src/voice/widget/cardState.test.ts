import { expect, test } from 'vitest';
import { EMPTY_VOICE_CARD, reduceVoiceCard, type VoiceCardEvent } from './cardState.ts';
import { voiceCardView } from './cardView.ts';

const viewAfter = (...events: VoiceCardEvent[]) => voiceCardView(events.reduce(reduceVoiceCard, EMPTY_VOICE_CARD));
const speech: VoiceCardEvent = { type: 'interruption', reason: 'user-speech' };
const says = (text: string, responseId: string, final = false): VoiceCardEvent => ({
  type: 'transcript',
  role: 'assistant',
  text,
  final,
  responseId,
});
const ran = (name: string, result: Record<string, unknown>): VoiceCardEvent[] => [
  { type: 'action-call', name, callId: 'a', arguments: {} },
  { type: 'action-result', name, callId: 'a', result: { ok: true, ...result } },
];

test('the words of one response join, and a dismissed card waits for the next turn', () => {
  expect(viewAfter(says('Old', 'a'), says('Over', 'b'), says(' Paris', 'b')).assistant.text).toBe('Over Paris');
  expect(viewAfter(speech, { type: 'dismiss' }, says('Hello', 'a')).visible).toBe(false);
  expect(viewAfter({ type: 'dismiss' }, speech)).toMatchObject({ visible: true, user: { text: '…' } });
  expect(viewAfter(speech, says('Hello', 'a', true)).user.visible).toBe(false);
});

test('a step follows its outlines to the last, and tells what was not found or why it failed', () => {
  const marked = ran('annotate_map', {
    outlinePending: true,
    items: ['x', 'y'].map((id) => ({ id, ok: true, outlinePending: true })),
  });
  const traced = (id: string): VoiceCardEvent => ({ type: 'outline', id, status: 'resolved' });
  expect(viewAfter(...marked, traced('x')).steps).toMatchObject([{ status: 'done', detail: 'Tracing outline' }]);
  expect(viewAfter(...marked, traced('x'), traced('y')).steps).toMatchObject([{ detail: 'Outline traced' }]);
  const items = [{ id: 'x', ok: true, outlinePending: true }, { ok: false }];
  const partly = ran('annotate_map', { partial: true, outlinePending: true, items, failedLabels: ['Airport'] });
  expect(viewAfter(...partly, traced('x')).steps).toMatchObject([
    { status: 'partial', detail: 'Not found: Airport · Outline traced' },
  ]);
  const failed = ran('analyst_query', { ok: false, error: 'No storms are known there. Offer what would help.' });
  expect(viewAfter(...failed).steps).toMatchObject([{ status: 'failed', detail: 'No storms are known there.' }]);
});

test('a ranked list shows what it is ranked by', () => {
  const items = [{ layerKey: 'flights', id: 'AF1', altitudeM: 12_500 }];
  const { referents } = viewAfter(...ran('analyst_query', { count: 1, sortedBy: 'altitudeM', items })).result;
  expect(referents).toEqual([{ n: 1, label: 'AF1 · 41,000 feet' }]);
});

test('no caveat of a count is dropped', () => {
  const { notes } = viewAfter(
    ...ran('analyst_query', { count: 1, coverage: { note: [...'123456789'].join(';') } }),
  ).result;
  expect(notes).toEqual(['1', '2', '3', '4', '5', '6; 7; 8; 9']);
});
