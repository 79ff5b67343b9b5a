import { PROGRESS_METADATA_TAG, responseIdOf, type ServerEvent, textMessage } from '../realtime/protocol.ts';
import { RecentIds } from '../realtime/recentIds.ts';
import type { VoiceParts } from '../voiceController.ts';

const MAX_TRACKED_RESPONSE_IDS = 8;
const PROGRESS_MAX_OUTPUT_TOKENS = 60;
const PROGRESS_INSTRUCTIONS =
  'Read the user message aloud exactly, as a brief status update in your normal voice. Say nothing else.';

interface ProgressResponse {
  /** Unknown until its `response.created`. */
  id: string | null;
  readonly eventId: string;
  generating: boolean;
  audio: 'waiting' | 'playing' | 'over';
  retracted: boolean;
  stopped: boolean;
}

type Voice = VoiceParts<'connection' | 'responses' | 'cost' | 'diagnostics'>;

/** Has the model read out one short line at a time, outside the conversation, so that it never enters its memory. */
export class ProgressLines {
  readonly #voice: Voice;
  readonly #responseIds = new RecentIds(MAX_TRACKED_RESPONSE_IDS);
  #line: ProgressResponse | null = null;

  constructor(voice: Voice) {
    this.#voice = voice;
  }

  get hasLine(): boolean {
    return this.#line !== null;
  }

  progressGenerating(): boolean {
    return this.#line?.generating ?? false;
  }

  speakProgressLine(text: string): boolean {
    const eventId = this.#voice.responses.nextEventId('progress');
    const response = {
      conversation: 'none',
      output_modalities: ['audio'],
      tool_choice: 'none',
      max_output_tokens: PROGRESS_MAX_OUTPUT_TOKENS,
      metadata: { zlm: PROGRESS_METADATA_TAG },
      instructions: PROGRESS_INSTRUCTIONS,
      input: [textMessage('user', text)],
    };
    const event = { type: 'response.create', event_id: eventId, response };
    if (!this.#voice.connection.sendRealtimeEvent(event, 'client.response_create.progress')) return false;
    this.#line = { id: null, eventId, generating: true, audio: 'waiting', retracted: false, stopped: false };
    return true;
  }

  /** Withdraws a line that nobody has heard yet. */
  retractProgressLine(): void {
    const line = this.#line;
    if (line?.audio !== 'waiting' || !line.generating) return;
    line.retracted = true;
    if (line.id) this.#voice.responses.cancelResponse(line.id);
  }

  stopProgressLine(): void {
    const line = this.#line;
    if (!line || line.stopped) return;
    line.stopped = true;
    if (line.generating && line.id) this.#voice.responses.cancelResponse(line.id);
    if (line.audio === 'playing') this.#voice.responses.clearAudio();
  }

  isProgressEvent(event: ServerEvent): boolean {
    return event.response?.metadata?.zlm === PROGRESS_METADATA_TAG || this.#responseIds.has(responseIdOf(event));
  }

  handleProgressEvent(event: ServerEvent): void {
    const { responses, cost } = this.#voice;
    const id = responseIdOf(event);
    const line = this.#line;
    if (event.type === 'response.created') {
      this.#responseIds.add(id);
      if (!line || line.id) return;
      line.id = id;
      if (line.retracted || line.stopped) responses.cancelResponse(id);
    } else if (event.type === 'response.done') {
      cost.recordUsage(event.response?.usage);
      if (line?.id === id) {
        line.generating = false;
        if (line.audio !== 'playing') this.#line = null;
      }
      responses.resumeInBandResponses();
    }
  }

  audioStarted(responseId: string | null): void {
    if (this.#line?.id === responseId) this.#line.audio = 'playing';
  }

  audioStopped(responseId: string | null): void {
    const line = this.#line;
    if (line?.audio !== 'playing' || (responseId && responseId !== line.id)) return;
    line.audio = 'over';
    if (!line.generating) this.#line = null;
  }

  /** Whether the error was the refusal of our line. */
  consumeRejection({ error }: ServerEvent): boolean {
    if (!this.#line || error?.event_id !== this.#line.eventId) return false;
    this.#line = null;
    this.#voice.diagnostics.debugLog('client.progress.rejected', { code: error.code });
    this.#voice.responses.resumeInBandResponses();
    return true;
  }

  reset(): void {
    this.#line = null;
    this.#responseIds.clear();
  }
}
