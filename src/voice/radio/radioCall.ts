import type { ToolArguments, ToolOutput } from '../session/sessionEvents.ts';
import type { AuthorityDomain, RadioHandoff, Reservation } from './radioHandoff.ts';

const PLAYBACK_STARTS: readonly unknown[] = ['play', 'resume', 'select', 'next', 'previous'];
const SWITCHES_OFF: readonly unknown[] = ['disable', 'pause', 'stop'];

export function isRadioPlaybackStart({ ok, action, radioAction }: ToolOutput): boolean {
  return ok === true && action === 'control_radio' && PLAYBACK_STARTS.includes(radioAction);
}

interface RunningCall {
  readonly handle: AbortController;
  readonly responseId: string | null;
  readonly isCurrent: () => boolean;
}

/** One tool call that concerns the radio: it may ask for the speaker, or overrule a call that did. */
export class RadioCall {
  readonly #radio: RadioHandoff;
  readonly #call: RunningCall;
  readonly #domain: AuthorityDomain;
  readonly #reservation: Reservation | null;
  readonly #epoch: number;

  /** Null for a call that has nothing to do with the radio. */
  static begin(radio: RadioHandoff, name: string, args: ToolArguments, call: RunningCall): RadioCall | null {
    if (name === 'control_radio') return new RadioCall(radio, String(args.action).toLowerCase(), call);
    if (name !== 'set_layer_visibility' || args.layerId !== 'radio') return null;
    return new RadioCall(radio, args.enabled === false ? 'disable' : 'enable', call);
  }

  private constructor(radio: RadioHandoff, action: string, call: RunningCall) {
    this.#radio = radio;
    this.#call = call;
    this.#domain =
      action === 'enable' || action === 'disable' ? 'visibility' : action === 'status' ? 'query' : 'playback';
    this.#reservation = SWITCHES_OFF.includes(action)
      ? radio.reserveRadioToolHandoff(action === 'disable' ? 'all' : 'playback')
      : null;
    this.#epoch = radio.radioHandoffEpoch;
    radio.activeRadioTools.set(call.handle, this.#domain);
  }

  /** A newer radio command has come. */
  isOutdated(): boolean {
    return this.#domain === 'playback' && this.#epoch !== this.#radio.radioHandoffEpoch;
  }

  lifecycle(result: ToolOutput = {}) {
    return this.#radio.probeLifecycle(result.enabled === true);
  }

  /** Returns the result as the model should see it. */
  finish(result: ToolOutput): ToolOutput {
    const radio = this.#radio;
    const { handle, responseId } = this.#call;
    radio.activeRadioTools.delete(handle);
    if (this.#reservation) {
      radio.settleRadioToolHandoffReservation(this.#reservation, { commit: result.ok === true, responseId });
      if (!result.ok) return result;
      const state = this.#stateAfter(result);
      return { ...result, ...state, ...(result.radioAction === 'pause' && !state.enabled && { changed: false }) };
    }
    if (!result.ok) return result;
    if (result.radioPlaybackRequested) return this.#requestPlayback(result);
    if (SWITCHES_OFF.includes(result.radioAction)) {
      radio.cancelRadioHandoff({ abortRadioSiblings: result.radioAction === 'stop', responseId });
    }
    return result;
  }

  #requestPlayback(result: ToolOutput): ToolOutput {
    const { radioHandoffEpoch: epoch, radioHandoffCancellation: cancellation } = this.#radio;
    const { isCurrent, responseId } = this.#call;
    if (isCurrent() && epoch === this.#epoch) {
      this.#radio.setPendingPlayback(result);
      return result;
    }
    // "Pick a jazz station, but leave it paused": both calls come from one response, and both are meant.
    if (isCurrent() && responseId && cancellation?.epoch === epoch && cancellation.responseId === responseId) {
      return { ...result, ...this.#stateAfter(result), radioPlaybackRequested: false, radioPlaybackSuppressed: true };
    }
    const error = 'Radio request was superseded by a newer Radio control or voice turn';
    return { ...result, ok: false, radioPlaybackRequested: false, cancelled: true, error };
  }

  #stateAfter(result: ToolOutput) {
    return { ...this.lifecycle(result), audioState: this.#radio.audioState() ?? result.audioState ?? 'stopped' };
  }
}
