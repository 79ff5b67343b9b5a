/** Plays the model's side of a call from a script, in the events and the order of the real service. */

export interface ScriptedTurn {
  /** What the user is taken to have said, once the microphone carries any sound. */
  readonly heard: string;
  readonly calls?: readonly { readonly name: string; readonly arguments: object }[];
  /** The answer: at once, or after the calls' outputs. */
  readonly say: string;
  /** How long the answer sounds; by its length otherwise. */
  readonly speakMs?: number;
}

export interface ClientEvent {
  readonly type: string;
  readonly event_id?: string;
  readonly item_id?: string;
  readonly item?: { id?: string; type: string; call_id?: string; output?: string; content?: { text?: string }[] };
  readonly response?: {
    conversation?: string;
    metadata?: object;
    instructions?: string;
    input?: ClientEvent['item'][];
  };
}

/** Time passes in audio packets. */
export const TICK_MS = 20;
const SILENCE_MS = 500;
/** A test browser's microphone beeps without end. */
const MAX_UTTERANCE_MS = 1500;
const MAX_GENERATION_MS = 400;

/** The figures of a recorded response. */
const USAGE = {
  total_tokens: 82,
  input_tokens: 12,
  output_tokens: 70,
  input_token_details: {
    text_tokens: 12,
    audio_tokens: 0,
    image_tokens: 0,
    cached_tokens: 0,
    cached_tokens_details: { text_tokens: 0, audio_tokens: 0, image_tokens: 0 },
  },
  output_token_details: { text_tokens: 9, audio_tokens: 61 },
};

interface RunningResponse {
  readonly id: string;
  readonly metadata: object | null;
  readonly output: object[];
  /** Sends the events that close its last item. */
  closeItem?: () => void;
  leftMs: number;
}

export class ScriptedModel {
  readonly #script: ScriptedTurn[];
  readonly #send: (event: object) => void;
  readonly #itemIds = new Set<string>();
  readonly #openCalls = new Set<string>();
  #sequence = 0;
  #turn: ScriptedTurn | null = null;
  #utterance: { itemId: string; lastedMs: number; silentMs: number } | null = null;
  #response: RunningResponse | null = null;
  #sound: { responseId: string; leftMs: number } | null = null;

  /** Turns are taken from `script`, which may grow meanwhile. */
  constructor(script: ScriptedTurn[], send: (event: object) => void) {
    this.#script = script;
    this.#send = send;
    this.#emit('session.created', { session: { type: 'realtime', object: 'realtime.session', id: this.#id('sess') } });
  }

  get isSpeaking(): boolean {
    return this.#sound !== null;
  }

  tick(isMicrophoneLoud: boolean): void {
    const utterance = this.#utterance;
    if (utterance) {
      utterance.lastedMs += TICK_MS;
      utterance.silentMs = isMicrophoneLoud ? 0 : utterance.silentMs + TICK_MS;
      if (utterance.silentMs >= SILENCE_MS || utterance.lastedMs >= MAX_UTTERANCE_MS)
        this.#endUtterance(utterance.itemId);
    } else if (isMicrophoneLoud && this.#script.length > 0) {
      this.#beginUtterance();
    }
    if (hasRunOut(this.#response)) this.#finishResponse();
    if (hasRunOut(this.#sound)) this.#endSound('stopped');
  }

  receive(event: ClientEvent): void {
    const { item, item_id = '', response } = event;
    switch (event.type) {
      case 'conversation.item.create':
        this.#openCalls.delete(item?.call_id ?? '');
        this.#addItem({ id: this.#id('item'), status: 'completed', ...item });
        break;
      case 'conversation.item.delete':
        if (this.#itemIds.delete(item_id)) this.#emit('conversation.item.deleted', { item_id });
        else this.#refuse(event, 'item_delete_invalid_item_id', 'The item does not exist.');
        break;
      case 'response.create':
        if (this.#response) {
          this.#refuse(
            event,
            'conversation_already_has_active_response',
            'Conversation already has an active response in progress.',
          );
        } else if (response?.conversation === 'none') {
          this.#speak({ say: response.input?.[0]?.content?.[0]?.text ?? '' }, response.metadata);
        } else {
          this.#speak(
            this.#openCalls.size > 0 ? { say: 'One moment.' } : (this.#turn ?? { say: 'I only play a script.' }),
          );
        }
        break;
      case 'response.cancel':
        if (this.#response) this.#finishResponse('client_cancelled');
        else this.#refuse(event, 'response_cancel_not_active', 'Cancellation failed: no active response found.');
        break;
      case 'output_audio_buffer.clear':
        this.#endSound('cleared');
    }
  }

  #beginUtterance(): void {
    this.#turn = this.#script.shift()!;
    this.#openCalls.clear();
    this.#utterance = { itemId: this.#id('item'), lastedMs: 0, silentMs: 0 };
    this.#emit('input_audio_buffer.speech_started', { item_id: this.#utterance.itemId });
    this.#finishResponse('turn_detected');
    this.#endSound('cleared');
  }

  #endUtterance(item_id: string): void {
    const turn = this.#turn!;
    this.#utterance = null;
    this.#emit('input_audio_buffer.speech_stopped', { item_id });
    this.#emit('input_audio_buffer.committed', { item_id });
    this.#addItem({ id: item_id, type: 'message', role: 'user', content: [{ type: 'input_audio', transcript: null }] });
    if (turn.calls?.length) this.#call(turn.calls);
    else this.#speak(turn);
    // The caption is done only after the answer has begun.
    const caption = { item_id, content_index: 0, transcript: turn.heard, usage: { type: 'duration', seconds: 3 } };
    this.#emit('conversation.item.input_audio_transcription.completed', caption);
  }

  #call(calls: NonNullable<ScriptedTurn['calls']>): void {
    const response = this.#beginResponse(TICK_MS);
    for (const { name, arguments: args } of calls) {
      const fields = { call_id: this.#id('call'), name, arguments: JSON.stringify(args) };
      const item = { id: this.#id('item'), type: 'function_call', ...fields };
      const place = this.#openItem(response, { ...item, arguments: '' });
      this.#openCalls.add(fields.call_id);
      this.#emit('response.function_call_arguments.delta', {
        ...place,
        call_id: fields.call_id,
        delta: fields.arguments,
      });
      this.#emit('response.function_call_arguments.done', { ...place, ...fields });
      this.#closeItem(response, item);
    }
  }

  #speak({ say, speakMs = say.length * 50 }: Pick<ScriptedTurn, 'say' | 'speakMs'>, metadata?: object): void {
    const response = this.#beginResponse(Math.min(speakMs / 2, MAX_GENERATION_MS), metadata);
    const item = { id: this.#id('item'), type: 'message', role: 'assistant', content: [] };
    const place = { ...this.#openItem(response, item), content_index: 0 };
    this.#emit('response.content_part.added', { ...place, part: { type: 'audio', transcript: '' } });
    for (const delta of say.split(/(?= )/)) this.#emit('response.output_audio_transcript.delta', { ...place, delta });
    this.#sound = { responseId: response.id, leftMs: speakMs };
    this.#emit('output_audio_buffer.started', { response_id: response.id });
    response.closeItem = () => {
      this.#emit('response.output_audio.done', place);
      this.#emit('response.output_audio_transcript.done', { ...place, transcript: say });
      this.#emit('response.content_part.done', { ...place, part: { type: 'audio', transcript: say } });
      this.#closeItem(response, { ...item, content: [{ type: 'output_audio', transcript: say }] });
    };
  }

  #beginResponse(leftMs: number, metadata: object | null = null): RunningResponse {
    const response = { id: this.#id('resp'), metadata, output: [], leftMs };
    this.#response = response;
    this.#emit('response.created', { response: describe(response, { status: 'in_progress', usage: null }) });
    return response;
  }

  #finishResponse(cancelReason?: string): void {
    const response = this.#response;
    if (!response) return;
    this.#response = null;
    response.closeItem?.();
    const outcome = cancelReason
      ? { status: 'cancelled', status_details: { type: 'cancelled', reason: cancelReason } }
      : { status: 'completed' };
    this.#emit('response.done', { response: describe(response, { ...outcome, usage: USAGE }) });
  }

  #openItem({ id: response_id, output }: RunningResponse, fields: { id: string; arguments?: string }) {
    const item = { ...fields, status: 'in_progress' };
    this.#emit('response.output_item.added', { response_id, output_index: output.length, item });
    this.#emit('conversation.item.added', { item });
    return { response_id, item_id: item.id, output_index: output.length };
  }

  #closeItem({ id: response_id, output }: RunningResponse, fields: object): void {
    const item = { ...fields, status: 'completed' };
    this.#emit('conversation.item.done', { item });
    this.#emit('response.output_item.done', { response_id, output_index: output.length, item });
    output.push(item);
  }

  #addItem(item: { id: string; [field: string]: unknown }): void {
    this.#itemIds.add(item.id);
    this.#emit('conversation.item.added', { item });
    this.#emit('conversation.item.done', { item });
  }

  #endSound(how: 'stopped' | 'cleared'): void {
    if (this.#sound) this.#emit(`output_audio_buffer.${how}`, { response_id: this.#sound.responseId });
    this.#sound = null;
  }

  #refuse({ event_id }: ClientEvent, code: string, message: string): void {
    this.#emit('error', {
      error: { type: 'invalid_request_error', code, message, param: null, event_id: event_id ?? null },
    });
  }

  #emit(type: string, fields: object): void {
    this.#send({ type, event_id: this.#id('event'), ...fields });
  }

  #id(kind: string): string {
    return `${kind}_${++this.#sequence}`;
  }
}

function describe({ id, output, metadata }: RunningResponse, state: object) {
  return {
    object: 'realtime.response',
    id,
    status_details: null,
    output,
    output_modalities: ['audio'],
    metadata,
    ...state,
  };
}

/** Counts one tick off. */
function hasRunOut(activity: { leftMs: number } | null): boolean {
  if (!activity) return false;
  activity.leftMs -= TICK_MS;
  return activity.leftMs <= 0;
}
