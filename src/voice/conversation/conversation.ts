import { firstSentence } from '../../tools/speech/phrases.ts';
import {
  extractFunctionCalls,
  parseServerEvent,
  responseIdOf,
  type ServerEvent,
  textMessage,
  toSessionEvent,
} from '../realtime/protocol.ts';
import { RecentIds } from '../realtime/recentIds.ts';
import type { VoiceParts } from '../voiceController.ts';

const MAX_SPOKEN_RESPONSES = 8;
/** By the service's code. */
const WHY_NO_ANSWER: Readonly<Record<string, string>> = {
  rate_limit_exceeded:
    'The assistant has reached the rate limit of your OpenAI account. Wait a moment, then ask again.',
  insufficient_quota: "The assistant can't answer: the credit of your OpenAI account is used up.",
  input_image_safety_violation: "The assistant can't answer: OpenAI refused the picture of the view.",
};

type Voice = VoiceParts<
  | 'connection'
  | 'responses'
  | 'progressLines'
  | 'toolCalls'
  | 'narration'
  | 'radio'
  | 'viewport'
  | 'pointerTurns'
  | 'cost'
  | 'metrics'
  | 'diagnostics'
  | 'emitSessionEvent'
  | 'notify'
  | 'setStatus'
  | 'setVoiceSpeaker'
>;

/** Reads every event of the service, and starts and interrupts the user's turns. */
export class RealtimeConversation {
  readonly #voice: Voice;
  /** Responses in which the model has spoken: a tool that they call needs no announcement. */
  readonly #speechResponseIds = new RecentIds(MAX_SPOKEN_RESPONSES);
  #assistantAudioPlaying = false;

  constructor(voice: Voice) {
    this.#voice = voice;
  }

  /** Called for each message without waiting for the one before: handlers interleave wherever one waits. */
  async handleRealtimeEvent(message: string): Promise<void> {
    const event = parseServerEvent(message);
    if (!event) return;
    const { cost, progressLines, radio, toolCalls } = this.#voice;
    this.#observe(event);
    if (event.type === 'error') return this.#handleError(event);
    if (event.type === 'conversation.item.input_audio_transcription.completed')
      cost.recordTranscriptionUsage(event.usage);
    if (cost.costCapStopped) return;
    if (progressLines.isProgressEvent(event)) return progressLines.handleProgressEvent(event);
    if (event.type === 'input_audio_buffer.speech_started') this.#beginSpokenTurn();
    this.#updateResponseState(event);
    if (cost.costCapStopped) return;
    if (event.type === 'response.done' && radio.pendingRadioPlaybackResult) return this.#handOverToRadio(event);

    const responseId = responseIdOf(event);
    for (const call of extractFunctionCalls(event)) {
      toolCalls.handle({ ...call, responseId, hasPreamble: this.#speechResponseIds.has(responseId) });
    }
  }

  /** A running response is left to finish, but its further calls are refused. */
  sendTextCommand(command: string): void {
    const { connection, radio, responses, metrics, narration, pointerTurns } = this.#voice;
    if (!connection.openChannel) throw new Error('ZLM voice is not connected');
    const text = command.trim();
    if (!text) return;
    radio.cancelRadioHandoff({ abortTools: true });
    responses.supersedeActiveResponseForUserTurn();
    responses.userTurns += 1;
    metrics.userText();
    narration.cancel();
    narration.userTurnEnded();
    pointerTurns.beginPointerTurn('text');
    connection.sendRealtimeEvent(
      { type: 'conversation.item.create', item: textMessage('user', text) },
      'client.user_text',
    );
    responses.requestUserTextResponse();
  }

  /** Tells the model something without asking it to answer. */
  notifyMapEvent(event: object): boolean {
    const item = textMessage('system', JSON.stringify(event));
    return this.#voice.connection.sendRealtimeEvent({ type: 'conversation.item.create', item }, 'client.map_event');
  }

  /** Stops the assistant in mid-answer; false when there was nothing to stop. */
  bargeIn(): boolean {
    const { connection, responses, progressLines, radio, narration, metrics, diagnostics } = this.#voice;
    const audioPlaying = this.#assistantAudioPlaying;
    const { activeResponseId: responseId, phase } = responses;
    const isAnswering = audioPlaying || phase === 'active' || progressLines.hasLine;
    if (!connection.openChannel || !isAnswering || !radio.mayVoiceClaimSpeaker()) return false;
    narration.cancel();
    metrics.bargeIn();
    responses.supersedeActiveResponseForUserTurn();
    if (phase === 'active') responses.cancelResponse(responseId);
    if (audioPlaying) responses.clearAudio();
    diagnostics.debugLog('voice.barge_in', { responseId, audioPlaying });
    return true;
  }

  canNarrate(): boolean {
    const { connection, responses, progressLines, radio } = this.#voice;
    const isQuiet = responses.phase === 'none' && !responses.userTurnPending && !this.#assistantAudioPlaying;
    return isQuiet && !progressLines.hasLine && connection.openChannel !== null && radio.mayVoiceClaimSpeaker();
  }

  reset(): void {
    this.#assistantAudioPlaying = false;
    this.#speechResponseIds.clear();
  }

  #observe(event: ServerEvent): void {
    const { metrics, narration, progressLines, diagnostics } = this.#voice;
    const { type } = event;
    const responseId = responseIdOf(event);
    const sessionEvent = toSessionEvent(event);
    if (sessionEvent) this.#voice.emitSessionEvent(sessionEvent);
    metrics.serverEvent(event);
    switch (type) {
      case 'input_audio_buffer.speech_started':
        narration.cancel();
        break;
      case 'input_audio_buffer.speech_stopped':
        narration.userTurnEnded();
        break;
      case 'response.output_audio_transcript.delta':
        if (!progressLines.isProgressEvent(event)) this.#speechResponseIds.add(responseId);
        break;
      case 'output_audio_buffer.started':
        this.#assistantAudioPlaying = true;
        progressLines.audioStarted(responseId);
        narration.audible();
        break;
      case 'output_audio_buffer.stopped':
      case 'output_audio_buffer.cleared':
        this.#assistantAudioPlaying = false;
        progressLines.audioStopped(responseId);
        narration.quiet();
    }
    if (type.endsWith('.delta')) return;
    diagnostics.debugLog('server.event', { type, eventId: event.event_id ?? null, responseId, payload: event });
  }

  #beginSpokenTurn(): void {
    const { responses, radio, pointerTurns } = this.#voice;
    responses.userTurnPending = true;
    responses.userTurns += 1;
    responses.pendingResponseInstructions = null;
    radio.cancelRadioHandoff({ abortTools: true });
    this.#voice.setVoiceSpeaker('user');
    pointerTurns.beginPointerTurn('speech_start');
  }

  #updateResponseState(event: ServerEvent): void {
    const { responses, cost, radio } = this.#voice;
    if (event.type === 'response.created') {
      responses.created(event);
      this.#voice.setVoiceSpeaker('ai');
    } else if (event.type === 'response.done') {
      responses.done();
      cost.recordUsage(event.response?.usage);
      this.#voice.setVoiceSpeaker('idle', { keepVisualizerSpeaker: true });
      if (event.response?.status === 'failed') this.#reportFailedResponse(event);
      if (!radio.pendingRadioPlaybackResult) responses.resumeInBandResponses();
    } else if (event.type.startsWith('response.') && event.response_id) {
      responses.phase = 'active';
    }
  }

  /** The user hears nothing, so the page tells why. The session goes on, with its card and its list. */
  #reportFailedResponse(event: ServerEvent): void {
    const { diagnostics, connection } = this.#voice;
    const { reason: statusReason, error } = event.response?.status_details ?? {};
    const details = { responseId: responseIdOf(event), statusReason, type: error?.type, code: error?.code };
    const extra = { ...details, ...diagnostics.connectionDiagnostics() };
    const { message } = diagnostics.logError('Realtime response failed', error, extra);
    const reason = error?.message ? `: ${firstSentence(message)}` : '. Ask again.';
    this.#voice.notify(WHY_NO_ANSWER[error?.code ?? ''] ?? `The assistant couldn't answer${reason}`);
    if (connection.openChannel) this.#voice.setStatus('listening', 'Ask or command');
  }

  /**
   * The radio starts only after the model has announced it. That ends the session, so tools under way come first; the
   * answer to them leads here again.
   */
  async #handOverToRadio({ response }: ServerEvent): Promise<void> {
    const { radio, responses, toolCalls } = this.#voice;
    if (response?.status !== 'completed' || responses.userTurnPending) radio.clearPendingPlayback();
    else if (responses.pendingResponseInstructions) responses.flushPendingResponse();
    else if (toolCalls.isBusy) return;
    else if (radio.isRadioHandoffReserved()) radio.deferHandoff();
    else await radio.startPendingRadioHandoff();
  }

  #handleError(event: ServerEvent): void {
    const { progressLines, responses, radio, viewport, diagnostics } = this.#voice;
    const { event_id: eventId, error = {} } = event;
    const { code, type, param } = error;
    if (progressLines.consumeRejection(event)) return;
    if (responses.bestEffortEventIds.delete(error.event_id)) {
      diagnostics.debugLog('client.best_effort.rejected', { eventId: error.event_id, code });
      return;
    }
    const isOverlap = code === 'conversation_already_has_active_response';
    if (!isOverlap && viewport.consumeDeleteError(event)) {
      console.warn('[ZLM Realtime] Ignored stale viewport item_not_found', code);
      diagnostics.debugLog('viewport_delete.item_not_found', { eventId, code });
      return;
    }
    responses.phase = isOverlap ? 'active' : 'none';
    responses.dropWaiting();
    radio.cancelRadioHandoff({ abortTools: true });
    if (isOverlap) {
      console.warn('[ZLM Realtime] Skipped overlapping response.create');
      diagnostics.debugLog('response.create.skipped_active', { eventId, activeResponseMessage: error.message ?? null });
      this.#voice.setStatus('listening', 'Ask or command');
    } else {
      diagnostics.reportError('Realtime API', error, {
        eventId,
        type,
        code,
        param,
        ...diagnostics.connectionDiagnostics(),
      });
    }
  }
}
