import {
  type PointerSnapshot,
  pointerContextMessage,
  pointerReferentChip,
} from '../../tools/local/deixis/pointerSnapshot.ts';
import { POINTER_RECENT_MS, type PointerTracker } from '../../tools/local/deixis/pointerTracker.ts';
import type { VoiceParts } from '../voiceController.ts';

const POINTER_NONE_KEY = 'none';

type Voice = VoiceParts<'conversation' | 'input' | 'viewport' | 'diagnostics' | 'emitSessionEvent'>;

/** At the start of each turn, fixes what the user points at, and tells the model when that has changed. */
export class PointerTurns {
  readonly #voice: Voice;
  readonly #pointer: PointerTracker | null;
  #sentKey: string | null = null;
  #announced: PointerSnapshot | null = null;

  constructor(voice: Voice, pointer: PointerTracker | null) {
    this.#voice = voice;
    this.#pointer = pointer;
  }

  beginPointerTurn(at: 'speech_start' | 'keydown' | 'text'): void {
    const pointer = this.#pointer;
    if (!pointer) return;
    const { input, viewport } = this.#voice;
    viewport.beginTurn();
    const isKeyedSpeech = at === 'speech_start' && input.pushToTalkMode;
    if (isKeyedSpeech && !pointer.isHeld()) return; // the key press began this turn

    // With an open microphone the mouse may just lie there: the model only learns that something is under it.
    const isExplicit = at === 'keydown' || isKeyedSpeech;
    const snapshot = pointer.beginTurn(at, isExplicit ? {} : { recentMs: POINTER_RECENT_MS });
    const isPointing = pointerReferentChip(snapshot) !== null;
    this.#announce(isExplicit && isPointing ? snapshot : null);
    if (!isPointing) {
      if (this.#sentKey) this.#send(at, { target: 'none' }, POINTER_NONE_KEY, 'cleared', 'none');
      return;
    }
    const context = isExplicit
      ? { ...pointerContextMessage(snapshot), at: undefined }
      : { pointing: snapshot.entity?.kind ?? 'ground' };
    this.#send(at, context, JSON.stringify(context), isExplicit ? 'target' : 'available', snapshot.target);
  }

  /** A tool has used the pointer: shows on the card and on the globe what it took. */
  announcePointer(): boolean {
    const snapshot = this.#pointer?.activeSnapshot();
    if (!snapshot || snapshot === this.#announced || !pointerReferentChip(snapshot)) return false;
    this.#announce(snapshot);
    return true;
  }

  reset(): void {
    this.#pointer?.clear({ keepHold: this.#voice.input.pushToTalkKeyHeld });
    this.#sentKey = this.#announced = null;
  }

  #announce(snapshot: PointerSnapshot | null): void {
    this.#announced = snapshot;
    const chip = snapshot && pointerReferentChip(snapshot);
    this.#voice.emitSessionEvent({ type: 'pointer', pointer: chip && { ...chip, screenPx: snapshot?.screenPx } });
  }

  #send(at: string, context: object, key: string, detail: string, target?: string): void {
    if (key === this.#sentKey || !this.#voice.conversation.notifyMapEvent({ type: 'pointer_context', ...context, at }))
      return;
    this.#sentKey = key;
    this.#voice.diagnostics.debugLog('pointer.context', { at, target, detail });
  }
}
