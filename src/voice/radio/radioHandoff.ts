import { messageOf } from '../../../contract/messageOf.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { RadioLayer } from '../../layers/radio/radioLayer.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { probeLayerLifecycle } from '../../tools/agentLayers/layerLifecycle.ts';
import type { ToolOutput } from '../session/sessionEvents.ts';
import type { VoiceParts } from '../voiceController.ts';

export type SharedRadio = Pick<
  RadioLayer,
  'pause' | 'setVoiceDucked' | 'playForVoice' | 'stopPlayback' | 'subscribePlaybackControls' | 'getUIState'
>;

export type AuthorityDomain = 'visibility' | 'query' | 'playback';

/** A request to silence the radio that has not taken effect yet. While there is one, no station starts. */
export interface Reservation {
  /** Which running radio calls it ends. */
  readonly abortScope: 'all' | 'playback';
}

interface Attempt {
  readonly attemptId: string;
  readonly result: ToolOutput;
}

type Voice = VoiceParts<'connection' | 'responses' | 'toolCalls' | 'diagnostics' | 'isActive' | 'stop' | 'setStatus'>;

/**
 * The voice and the radio share one speaker. The radio is ducked and paused for the whole session. When the user asks
 * for a station, it starts in silence, and only once it really plays does the session end and give it the speaker.
 */
export class RadioHandoff {
  /** The result that asked for playback, while the model announces it. */
  pendingRadioPlaybackResult: ToolOutput | null = null;
  /** Rises with every attempt, cancellation and stop, and so outdates all earlier requests. */
  radioHandoffEpoch = 0;
  radioHandoffCancellation: { readonly epoch: number; readonly responseId: string | null } | null = null;
  readonly activeRadioTools = new Map<AbortController, AuthorityDomain>();
  readonly #voice: Voice;
  readonly #radio: SharedRadio | null;
  readonly #dataManager: DataManager | null;
  readonly #toolReservations = new Set<Reservation>();
  /** The user's latest request to switch the layer off. */
  #userReservation: Reservation | null = null;
  #attempt: Attempt | null = null;
  /** The pending result waits for nothing but reservations. */
  #isDeferred = false;
  #isDucked = false;

  constructor(voice: Voice, radio: SharedRadio | null, dataManager: DataManager | null) {
    this.#voice = voice;
    this.#radio = radio;
    this.#dataManager = dataManager;
  }

  /** What the user does to the radio by hand overrules the voice. */
  observe(lifetime: Lifetime): void {
    const stopFollowingControls = this.#radio?.subscribePlaybackControls(({ action, origin }) => {
      if (origin !== 'user') return;
      if (action !== 'play') this.cancelRadioHandoff();
      // In the error status a muted call may still stand, and keep the radio ducked.
      else if (this.#voice.isActive() || this.#isDucked) this.#voice.stop({ preserveRadioPlayback: true });
    });
    const stopFollowingLayer = this.#dataManager?.subscribeVisibilityRequests(({ layerId, enabled, origin }) => {
      if (layerId === 'radio' && !enabled && origin === 'user') void this.#reserveRadioVisibilityOff();
    });
    lifetime.add(() => stopFollowingControls?.());
    lifetime.add(() => stopFollowingLayer?.());
  }

  /**
   * The call is about to listen or to sound, so what plays is paused: once, since whatever starts during the call does
   * so in silence, and because the user wants it. When it plays, it ends the call.
   */
  pauseRadioForVoice(): void {
    if (this.#isDucked) return;
    this.setRadioVoiceDucking(true);
    this.#radio?.pause({ origin: 'voice-duck' });
  }

  setRadioVoiceDucking(ducked: boolean): void {
    if (ducked === this.#isDucked) return;
    this.#isDucked = ducked;
    this.#radio?.setVoiceDucked(ducked);
  }

  mayVoiceClaimSpeaker(): boolean {
    return !this.pendingRadioPlaybackResult && !this.#attempt && !this.isRadioHandoffReserved();
  }

  isRadioHandoffReserved(): boolean {
    return this.#userReservation !== null || this.#toolReservations.size > 0;
  }

  audioState(): string | undefined {
    return this.#radio?.getUIState().audioState;
  }

  probeLifecycle(enabledOtherwise: boolean) {
    return probeLayerLifecycle(this.#dataManager, 'radio', {
      fallbackEnabled: this.#radio?.getUIState().enabled ?? enabledOtherwise,
    });
  }

  setPendingPlayback(result: ToolOutput): void {
    this.pendingRadioPlaybackResult = result;
  }

  clearPendingPlayback(): void {
    this.pendingRadioPlaybackResult = null;
  }

  deferHandoff(): void {
    this.#isDeferred = true;
  }

  reserveRadioToolHandoff(abortScope: Reservation['abortScope']): Reservation {
    const reservation = { abortScope };
    this.#toolReservations.add(reservation);
    this.#freeze();
    return reservation;
  }

  settleRadioToolHandoffReservation(
    reservation: Reservation,
    { commit, responseId }: { commit: boolean; responseId: string | null },
  ): void {
    if (!this.#toolReservations.delete(reservation)) return;
    if (commit) {
      this.#abortRadioSiblingTools(reservation.abortScope);
      this.cancelRadioHandoff({ responseId });
    } else {
      this.#resumeIfUnreserved();
    }
  }

  async startPendingRadioHandoff(): Promise<void> {
    const { connection, responses, diagnostics } = this.#voice;
    const result = this.pendingRadioPlaybackResult;
    if (!result || this.isRadioHandoffReserved() || this.#attempt) return;
    const attemptId = `voice-radio-${diagnostics.sessionId}-${++this.radioHandoffEpoch}`;
    const attempt = { attemptId, result };
    const channel = connection.openChannel;
    this.pendingRadioPlaybackResult = null;
    this.#attempt = attempt;
    this.setRadioVoiceDucking(true);

    let error = 'Radio playback could not start';
    const isPlaying = await this.#radio?.playForVoice({ attemptId }).catch((cause) => {
      error = messageOf(cause) || error;
      return false;
    });
    const isCurrent = this.#attempt === attempt && !responses.userTurnPending && connection.isOpen(channel);
    if (this.#attempt === attempt) this.#attempt = null;
    const log = (outcome: object) => diagnostics.debugLog('tool.radio_handoff', { result: { ...result, ...outcome } });

    if (isCurrent && isPlaying) {
      this.#voice.stop({ preserveRadioPlayback: true });
      log({ audioState: 'playing' });
      return;
    }
    this.#stopPlayback(attempt);
    if (isCurrent) {
      log({ ok: false, audioState: 'error', error });
      this.#voice.setStatus('listening', 'Radio did not start');
      responses.queueResponseCreate(
        'Say exactly one short correction: “The Radio station could not start. Voice is still on.”',
      );
    } else {
      log({ ok: false, audioState: 'stopped', error: 'Radio playback handoff was cancelled' });
    }
  }

  cancelRadioHandoff({
    abortTools = false,
    abortRadioSiblings = false,
    responseId = null as string | null,
  } = {}): void {
    this.radioHandoffCancellation = { epoch: ++this.radioHandoffEpoch, responseId };
    if (abortTools) this.#voice.toolCalls.abortTools();
    if (abortTools || abortRadioSiblings) this.#abortRadioSiblingTools('all');
    this.#forget({ stopPlayback: true });
  }

  /** The session ends. */
  stopHandoff({ preserveRadioPlayback = false }): void {
    this.radioHandoffEpoch++;
    this.#userReservation = null;
    this.activeRadioTools.clear();
    this.#forget({ stopPlayback: !preserveRadioPlayback });
  }

  async #reserveRadioVisibilityOff(): Promise<void> {
    const reservation: Reservation = { abortScope: 'all' };
    this.#userReservation = reservation;
    this.#abortRadioSiblingTools('all');
    this.#freeze();
    await Promise.resolve(); // the request is announced before it is queued
    await this.#dataManager?.waitForLayerSettled('radio');
    if (this.#userReservation !== reservation) return;
    this.#userReservation = null;
    if (this.#dataManager?.isEnabled('radio')) this.#resumeIfUnreserved();
    else this.cancelRadioHandoff({ abortRadioSiblings: true });
  }

  /** Stops a starting station, and keeps its request in case the reservation comes to nothing. */
  #freeze(): void {
    const attempt = this.#attempt;
    if (!attempt) return;
    this.pendingRadioPlaybackResult ??= attempt.result;
    this.#isDeferred = true;
    this.#attempt = null;
    this.#stopPlayback(attempt);
  }

  #resumeIfUnreserved(): void {
    if (this.isRadioHandoffReserved() || !this.#isDeferred) return;
    this.#isDeferred = false;
    void this.startPendingRadioHandoff();
  }

  #forget({ stopPlayback }: { stopPlayback: boolean }): void {
    const attempt = this.#attempt;
    this.#attempt = this.pendingRadioPlaybackResult = null;
    this.#isDeferred = false;
    this.#toolReservations.clear();
    if (attempt && stopPlayback) this.#stopPlayback(attempt);
  }

  /** The radio ignores this when another attempt has taken over. */
  #stopPlayback({ attemptId }: Attempt): void {
    this.#radio?.stopPlayback({ origin: 'voice-cleanup', attemptId });
  }

  #abortRadioSiblingTools(scope: Reservation['abortScope']): void {
    for (const [handle, domain] of this.activeRadioTools) {
      if (scope === 'playback' && domain !== 'playback') continue;
      handle.abort();
      this.activeRadioTools.delete(handle);
    }
  }
}
