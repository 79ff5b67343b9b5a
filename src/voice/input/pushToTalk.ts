import type { Lifetime } from '../../lib/lifetime.ts';
import type { VoiceParts } from '../voiceController.ts';
import { isPushToTalkKeyEvent, isSpaceKey, nativeSpaceControl } from './spaceKey.ts';

/** A shorter press is a tap, and keeps its ordinary meaning. */
const PUSH_TO_TALK_HOLD_MS = 500;

type Voice = VoiceParts<
  | 'ui'
  | 'connection'
  | 'conversation'
  | 'radio'
  | 'pointer'
  | 'pointerTurns'
  | 'status'
  | 'isActive'
  | 'setStatus'
  | 'start'
>;

/** Holding Space starts a session or opens its microphone; this also decides when the microphone is muted. */
export class PushToTalk {
  /** The session was started by the key: the microphone is open only while it is held. */
  pushToTalkMode = false;
  /** The press has lasted long enough to count as a hold. */
  pushToTalkKeyHeld = false;
  readonly #voice: Voice;
  /** The press under way. */
  #press: { readonly control: HTMLElement | null; timer?: ReturnType<typeof setTimeout> } | null = null;

  constructor(voice: Voice) {
    this.#voice = voice;
  }

  get spaceKeyHeld(): boolean {
    return this.#press !== null;
  }

  get isMicrophoneOpen(): boolean {
    // In the error status the widget says that the voice is unavailable, so nothing may be heard or billed.
    return this.#voice.status !== 'error' && (!this.pushToTalkMode || this.pushToTalkKeyHeld);
  }

  /** What the key does now; null in a session whose microphone is always open. */
  get hint(): string | null {
    if (!this.pushToTalkMode) return null;
    return this.pushToTalkKeyHeld ? 'Release Space to send' : 'Hold Space to talk';
  }

  bindPushToTalkShortcut(lifetime: Lifetime): void {
    lifetime.listen(document, 'keydown', (event) => this.#keyDown(event), true);
    lifetime.listen(document, 'keyup', (event) => this.#keyUp(event), true);
    lifetime.listen(window, 'blur', () => this.#release());
    lifetime.listen(document, 'visibilitychange', () => document.hidden && this.#release());
  }

  syncMicrophone(): void {
    const {
      ui,
      connection: { stream },
    } = this.#voice;
    const isOpen = this.isMicrophoneOpen;
    for (const track of stream?.getAudioTracks() ?? []) track.enabled = isOpen;
    ui.showInput({ microphone: stream && (isOpen ? 'active' : 'muted'), isKeyHeld: this.pushToTalkKeyHeld });
  }

  /** A press outlives the session: if it were forgotten here, its release would activate a control or scroll. */
  resetSession(): void {
    clearTimeout(this.#press?.timer);
    this.pushToTalkMode = this.pushToTalkKeyHeld = false;
    this.syncMicrophone();
  }

  #keyDown(event: KeyboardEvent): void {
    if (!isPushToTalkKeyEvent(event)) return;
    if (event.repeat) {
      if (this.pushToTalkKeyHeld || this.#press?.control === null) event.preventDefault();
      return;
    }
    clearTimeout(this.#press?.timer);
    const focused = document.activeElement;
    const control = nativeSpaceControl(focused) ?? nativeSpaceControl(event.target);
    this.#press = { control };
    if (!control) event.preventDefault();
    // What the user points at when the key goes down counts, not where the mouse has drifted by the time they speak.
    if (!this.#isAlwaysOpen()) this.#voice.pointer?.hold('keydown');
    this.#press.timer = setTimeout(() => {
      const hasLeft = document.activeElement !== focused || document.hidden || !document.hasFocus();
      if (hasLeft || this.pushToTalkKeyHeld) return;
      // Or the release would activate it. After a click that is the microphone's button, which would end the call.
      control?.blur();
      if (!this.#isAlwaysOpen()) this.#engage();
    }, PUSH_TO_TALK_HOLD_MS);
  }

  #keyUp(event: KeyboardEvent): void {
    if (!isSpaceKey(event)) return;
    if (this.pushToTalkKeyHeld || this.#press?.control === null) event.preventDefault();
    this.#release();
  }

  #engage(): void {
    const voice = this.#voice;
    this.pushToTalkKeyHeld = true;
    if (!voice.isActive()) {
      void voice.start({ pushToTalk: true });
      return;
    }
    voice.conversation.bargeIn();
    voice.pointerTurns.beginPointerTurn('keydown');
    this.#showKey();
  }

  #release(): void {
    if (!this.#press) return;
    clearTimeout(this.#press.timer);
    this.#press = null;
    this.#voice.pointer?.releaseHold();
    if (!this.pushToTalkKeyHeld) return;
    this.pushToTalkKeyHeld = false;
    this.#showKey();
  }

  #showKey(): void {
    this.syncMicrophone();
    if (this.#voice.status === 'listening') this.#voice.setStatus('listening');
  }

  #isAlwaysOpen(): boolean {
    return this.#voice.isActive() && !this.pushToTalkMode;
  }
}
