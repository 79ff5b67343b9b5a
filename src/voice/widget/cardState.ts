/** What the voice card shows, as a pure function of the session's events. */
import { normalizeReferents, type Referent } from '../../tools/local/referentStore.ts';
import { clampText, firstSentence } from '../../tools/speech/phrases.ts';
import type { ResultDisplay } from '../../tools/speech/speech.ts';
import { buildResultCard } from '../../tools/speech/speechBuilders.ts';
import { actionCardTitle, progressStepLabel } from '../../tools/speech/stepTexts.ts';
import type { PointerChip, ToolOutput, VoiceSessionEvent } from '../session/sessionEvents.ts';

const MAX_CAPTION_CHARS = 220;
const MAX_PLAN_STEPS = 6;
const TRACING = 'Tracing outline';

interface PlanStep {
  readonly callId?: string;
  readonly name: string;
  readonly label: string;
  readonly status: 'running' | 'done' | 'partial' | 'failed' | 'cancelled';
  readonly detail: string;
  /** What of it failed, or why. */
  readonly missing?: string;
  /** Marks whose outline is still being traced. */
  readonly annotationIds: readonly string[];
}

export interface VoiceCardState {
  readonly visible: boolean;
  /** It stays hidden until the user speaks again. */
  readonly dismissed: boolean;
  /** Empty while the user's words are not written down yet. */
  readonly user?: string;
  readonly pointer?: PointerChip;
  readonly assistant?: string;
  readonly assistantResponse?: string | null;
  readonly steps: readonly PlanStep[];
  readonly result?: { readonly display: ResultDisplay; readonly referents: readonly Referent[] };
  /** For screen readers. */
  readonly announce: string;
}

export type VoiceCardEvent =
  | VoiceSessionEvent
  | { readonly type: 'dismiss' }
  | { readonly type: 'idle' }
  | { readonly type: 'outline'; readonly id: string; readonly status: string };

type EventOf<Type> = Extract<VoiceCardEvent, { type: Type }>;

export const EMPTY_VOICE_CARD: VoiceCardState = { visible: false, dismissed: false, steps: [], announce: '' };

/** Returns the very same state when nothing changes. */
export function reduceVoiceCard(state: VoiceCardState, event: VoiceCardEvent): VoiceCardState {
  switch (event.type) {
    case 'state':
      return event.state === 'idle' || event.state === 'error' ? EMPTY_VOICE_CARD : state;
    case 'interruption':
      return { ...EMPTY_VOICE_CARD, visible: true, user: '', announce: state.announce };
    case 'dismiss':
      return { ...state, visible: false, dismissed: true };
    case 'idle':
      return { ...state, visible: false };
    case 'pointer': {
      const { pointer } = event;
      if (!pointer) return state.pointer ? { ...state, pointer: undefined } : state;
      return shown(state, {
        pointer,
        announce: `${pointer.kind === 'here' ? 'Here' : 'This'}: ${clampText(pointer.label, 32)}`,
      });
    }
    case 'transcript':
      return event.text ? withTranscript(state, event) : state;
    case 'action-call': {
      const { callId, name } = event;
      const label = actionCardTitle(name, event.arguments);
      const step: PlanStep = { callId, name, label, status: 'running', detail: '', annotationIds: [] };
      return shown(state, { steps: [...state.steps, step].slice(-MAX_PLAN_STEPS) });
    }
    case 'progress':
      return withStep(state, runningStep(state, event), { detail: progressStepLabel(event.step, event.label) });
    case 'action-result':
      return withResult(state, event);
    case 'action-cancelled':
      return withStep(state, runningStep(state, event), { status: 'cancelled', detail: '' });
    case 'outline':
      return withOutline(state, event);
    default:
      return state;
  }
}

function withTranscript(
  state: VoiceCardState,
  { role, text, final, responseId }: EventOf<'transcript'>,
): VoiceCardState {
  const caption = lastCharacters(text.replace(/\s+/g, ' ').trim());
  if (role === 'user') return shown(state, { user: caption });
  if (final) {
    // After the answer, the user's words are no longer waited for: the service may write none down.
    const user = state.user || undefined;
    return shown(state, { user, assistant: caption, assistantResponse: responseId, announce: caption });
  }
  const before = responseId === state.assistantResponse ? (state.assistant ?? '') : '';
  return shown(state, { assistant: lastCharacters(before + text), assistantResponse: responseId });
}

function withResult(state: VoiceCardState, event: EventOf<'action-result'>): VoiceCardState {
  const { name, result } = event;
  const step = runningStep(state, event);
  if (!step) return state;
  const card = buildResultCard(name, result);
  const next = withStep(state, step, {
    status: outcomeOf(result),
    detail: result.outlinePending ? TRACING : '',
    missing: clampText(missingOf(result, card), 96),
    annotationIds: pendingOutlineIds(result),
  });
  if (!card) return next;
  const { display, referents } = card;
  return {
    ...next,
    result: { display, referents: normalizeReferents(referents) },
    announce: clampText(display.title, 64),
  };
}

function outcomeOf({ ok, cancelled, partial }: ToolOutput): PlanStep['status'] {
  if (cancelled) return 'cancelled';
  if (ok !== true) return 'failed';
  return partial ? 'partial' : 'done';
}

/** Where a card tells why it failed, the step needn't. */
function missingOf({ ok, cancelled, failedLabels, error }: ToolOutput, card: object | null): string {
  if (Array.isArray(failedLabels)) return `Not found: ${failedLabels.join(', ')}`;
  return ok || cancelled || card ? '' : firstSentence(String(error ?? ''));
}

function withOutline(state: VoiceCardState, { id, status }: EventOf<'outline'>): VoiceCardState {
  const step = state.steps.findLast(({ annotationIds }) => annotationIds.includes(id));
  const annotationIds = step?.annotationIds.filter((other) => other !== id) ?? [];
  const outcome = status === 'resolved' ? 'Outline traced' : 'Outline unavailable';
  return withStep(state, step, { annotationIds, detail: annotationIds.length > 0 ? TRACING : outcome });
}

function pendingOutlineIds({ outlinePending, items }: ToolOutput): string[] {
  if (!outlinePending || !Array.isArray(items)) return [];
  return items.filter((item) => item.ok && item.outlinePending && item.id).map(({ id }) => String(id));
}

function runningStep(
  { steps }: VoiceCardState,
  { callId, name }: { callId?: string; name: string },
): PlanStep | undefined {
  return steps.findLast((step) => step.status === 'running' && step.callId === callId && step.name === name);
}

function withStep(state: VoiceCardState, step: PlanStep | undefined, change: Partial<PlanStep>): VoiceCardState {
  if (!step) return state;
  return shown(state, { steps: state.steps.map((other) => (other === step ? { ...step, ...change } : other)) });
}

function shown(state: VoiceCardState, change: Partial<VoiceCardState>): VoiceCardState {
  return { ...state, ...change, visible: !state.dismissed };
}

function lastCharacters(text: string): string {
  return text.length > MAX_CAPTION_CHARS ? `…${text.slice(1 - MAX_CAPTION_CHARS)}` : text;
}
