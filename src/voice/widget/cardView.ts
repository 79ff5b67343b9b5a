import { clampText, present } from '../../tools/speech/phrases.ts';
import type { ResultDisplay } from '../../tools/speech/speech.ts';
import type { VoiceCardState } from './cardState.ts';

const MAX_CARD_LINES = 6;
const MAX_CARD_NOTES = 6;
const STEP_STATUS_TEXT = {
  running: 'in progress',
  done: 'done',
  partial: 'partly done',
  failed: 'failed',
  cancelled: 'cancelled',
};

export type VoiceCardView = ReturnType<typeof voiceCardView>;

/** The card's texts, cut to size. */
export function voiceCardView({ visible, user, pointer, assistant = '', steps, result, announce }: VoiceCardState) {
  const busy = steps.some(({ status }) => status === 'running');
  const display = result?.display ?? { title: '' };
  return {
    visible,
    busy,
    phase: busy ? 'WORKING' : steps.length > 0 ? 'DONE' : '',
    user: { visible: user !== undefined, text: user || '…' },
    pointer: {
      visible: pointer !== undefined,
      kind: pointer?.kind === 'here' ? 'HERE' : 'THIS',
      text: clampText(pointer?.label, 32),
    },
    assistant: { visible: assistant !== '', text: assistant },
    steps: steps.map(({ label, status, detail, missing }) => ({
      label,
      status,
      statusText: STEP_STATUS_TEXT[status],
      detail: present([missing, detail]).join(' · '),
    })),
    result: {
      visible: result !== undefined,
      title: clampText(display.title, 64),
      chips: (display.chips ?? []).map(({ label }) => clampText(label, 24)),
      lines: (display.lines ?? []).slice(0, MAX_CARD_LINES).map((line) => clampText(line, 80)),
      referents: (result?.referents ?? []).map(({ n, label, value }) => ({
        n,
        label: clampText(value ? `${clampText(label, 28)} · ${value}` : label, 48),
      })),
      notes: notesOf(display),
    },
    announce,
  };
}

function notesOf({ notes = [], sources = [], preserveNotes }: ResultDisplay): string[] {
  const all = [...notes, ...sources.map(({ label }) => `Source: ${label}`)];
  if (!preserveNotes) return all.slice(0, MAX_CARD_NOTES).map((note) => clampText(note, 96));
  const whole = [...new Set(all.map((note) => clampText(note, Infinity)))].filter(Boolean);
  const last = MAX_CARD_NOTES - 1;
  return whole.length > MAX_CARD_NOTES ? [...whole.slice(0, last), whole.slice(last).join('; ')] : whole;
}
