import { responseIdOf, type ServerEvent } from '../realtime/protocol.ts';
import { RecentIds } from '../realtime/recentIds.ts';
import type { VoiceParts } from '../voiceController.ts';

const MAX_SUPERSEDED_RESPONSES = 8;
const MAX_BEST_EFFORT_IDS = 16;

type Voice = VoiceParts<'connection' | 'diagnostics' | 'progressLines'>;

/** The service runs one response at a time. This knows whether one is under way, and holds back what must wait. */
export class Responses {
  /** "requested": our `response.create` is sent, and its `response.created` has not come yet. */
  phase: 'none' | 'requested' | 'active' = 'none';
  activeResponseId: string | null = null;
  /** The user began to speak, and no response was created since. */
  userTurnPending = false;
  /** Counts what the user said and typed. */
  userTurns = 0;
  /** The one follow-up that waits; a later one replaces it. */
  pendingResponseInstructions: string | null = null;
  /** Their function calls must not run. */
  readonly superseded = new RecentIds(MAX_SUPERSEDED_RESPONSES);
  /** Events of ours whose refusal is no error: what they were to stop may be over already. */
  readonly bestEffortEventIds = new RecentIds(MAX_BEST_EFFORT_IDS);
  readonly #voice: Voice;
  #pendingUserTextResponse = false;
  #eventSequence = 0;

  constructor(voice: Voice) {
    this.#voice = voice;
  }

  created(event: ServerEvent): void {
    this.phase = 'active';
    this.userTurnPending = false;
    this.activeResponseId = responseIdOf(event);
  }

  done(): void {
    this.phase = 'none';
    this.activeResponseId = null;
  }

  supersedeActiveResponseForUserTurn(): void {
    this.superseded.add(this.activeResponseId);
    this.pendingResponseInstructions = null;
  }

  requestUserTextResponse(): void {
    this.#pendingUserTextResponse = this.#mustWait();
    if (!this.#pendingUserTextResponse) this.#request({}, 'client.response_create.user_text');
    else this.#voice.diagnostics.debugLog('response.create.deferred_user_text', { phase: this.phase });
  }

  queueResponseCreate(instructions: string): void {
    if (this.userTurnPending) {
      this.#voice.diagnostics.debugLog('response.create.skipped_user_turn', { instructions });
      return;
    }
    this.pendingResponseInstructions = instructions;
    this.flushPendingResponse();
  }

  flushPendingResponse(): void {
    const instructions = this.pendingResponseInstructions;
    if (!instructions || this.#mustWait() || this.userTurnPending) return;
    this.pendingResponseInstructions = null;
    this.#request({ response: { instructions } }, 'client.response_create.tool_followup');
  }

  /** A typed command goes before a follow-up. */
  resumeInBandResponses(): void {
    if (this.#pendingUserTextResponse) this.requestUserTextResponse();
    else this.flushPendingResponse();
  }

  dropWaiting(): void {
    this.pendingResponseInstructions = null;
    this.#pendingUserTextResponse = false;
  }

  cancelResponse(responseId: string | null): void {
    this.#sendBestEffort('response.cancel', 'client.response_cancel', responseId ? { response_id: responseId } : {});
  }

  clearAudio(): void {
    this.#sendBestEffort('output_audio_buffer.clear', 'client.output_audio_clear');
  }

  nextEventId(kind: 'progress' | 'be'): string {
    return `zlm_${kind}_${++this.#eventSequence}`;
  }

  reset(): void {
    this.done();
    this.dropWaiting();
    this.userTurnPending = false;
    this.superseded.clear();
    this.bestEffortEventIds.clear();
  }

  #mustWait(): boolean {
    return this.phase !== 'none' || this.#voice.progressLines.progressGenerating();
  }

  #request(fields: object, logName: string): void {
    if (this.#voice.connection.sendRealtimeEvent({ type: 'response.create', ...fields }, logName))
      this.phase = 'requested';
  }

  #sendBestEffort(type: string, logName: string, fields: object = {}): void {
    const eventId = this.nextEventId('be');
    this.bestEffortEventIds.add(eventId);
    this.#voice.connection.sendRealtimeEvent({ type, event_id: eventId, ...fields }, logName);
  }
}
