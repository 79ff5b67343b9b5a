/** The events of the OpenAI Realtime API, as far as we read them. */
import { isRecord } from '../../../contract/values.ts';
import { attempt } from '../../lib/attempt.ts';
import type { ToolArguments, VoiceSessionEvent } from '../session/sessionEvents.ts';

interface InputTokenCounts {
  readonly text_tokens?: number;
  readonly audio_tokens?: number;
  readonly image_tokens?: number;
}

export interface Usage {
  readonly input_tokens?: number;
  readonly output_tokens?: number;
  readonly input_token_details?: InputTokenCounts & {
    readonly cached_tokens?: number;
    readonly cached_tokens_details?: InputTokenCounts;
  };
  readonly output_token_details?: { readonly text_tokens?: number; readonly audio_tokens?: number };
  /** Some caption models bill by "duration". */
  readonly type?: string;
  readonly seconds?: number;
}

interface ServiceError {
  /** Of the client event that was refused. */
  readonly event_id?: string | null;
  readonly type?: string;
  readonly code?: string;
  readonly param?: string | null;
  readonly message?: string;
}

export interface FunctionCall {
  readonly id?: string;
  readonly call_id?: string;
  readonly name: string;
  readonly arguments?: unknown;
}

export interface OutputItem extends Partial<FunctionCall> {
  readonly type?: string;
  readonly content?: readonly { readonly transcript?: string; readonly text?: string }[];
}

export interface ServerEvent extends Omit<Partial<FunctionCall>, 'id'> {
  readonly type: string;
  readonly event_id?: string;
  readonly response_id?: string;
  readonly item_id?: string;
  readonly delta?: string;
  readonly transcript?: string;
  readonly text?: string;
  readonly usage?: Usage;
  readonly item?: OutputItem;
  readonly error?: ServiceError;
  readonly response?: {
    readonly id?: string;
    readonly status?: string;
    readonly status_details?: { readonly reason?: string; readonly error?: ServiceError } | null;
    readonly usage?: Usage | null;
    readonly output?: readonly OutputItem[];
    readonly metadata?: { readonly zlm?: string } | null;
  };
}

export interface ClientEvent {
  readonly type: string;
  readonly [field: string]: unknown;
}

/** Marks a response that only reads out a progress line. */
export const PROGRESS_METADATA_TAG = 'progress';

const ASSISTANT_TRANSCRIPT = /^response\.(output_)?(audio_transcript|text)\.(delta|done)$/;

export function parseServerEvent(text: string): ServerEvent | null {
  const event = parseRecord(text);
  return typeof event?.type === 'string' ? (event as unknown as ServerEvent) : null;
}

export const responseIdOf = (event: ServerEvent): string | null => event.response_id ?? event.response?.id ?? null;

export const textMessage = (role: 'user' | 'system', text: string) => ({
  type: 'message',
  role,
  content: [{ type: 'input_text', text }],
});

export function toSessionEvent(event: ServerEvent): VoiceSessionEvent | null {
  const { type, item_id: itemId = null } = event;
  const responseId = responseIdOf(event);
  if (type === 'input_audio_buffer.speech_started') return { type: 'interruption', reason: 'user-speech' };
  if (type === 'response.done') return { type: 'completion', responseId, status: event.response?.status ?? 'unknown' };
  if (type === 'conversation.item.input_audio_transcription.completed') {
    return { type: 'transcript', role: 'user', text: event.transcript ?? '', final: true, itemId };
  }
  if (!ASSISTANT_TRANSCRIPT.test(type)) return null;
  const final = type.endsWith('.done');
  const text = (final ? (event.transcript ?? event.text) : event.delta) ?? '';
  return { type: 'transcript', role: 'assistant', text, final, itemId, responseId };
}

/** The service announces each call twice; `callKeys` tells the repeat. */
export function extractFunctionCalls(event: ServerEvent): FunctionCall[] {
  const { type, item, name } = event;
  if (type === 'response.function_call_arguments.done' && name) {
    return [{ id: event.item_id, call_id: event.call_id, name, arguments: event.arguments }];
  }
  if (type === 'response.output_item.done' && item?.type === 'function_call' && item.name) {
    return [{ ...item, name: item.name }];
  }
  return [];
}

export function callKeys({ call_id, id }: FunctionCall): string[] {
  return [...(call_id ? [`call:${call_id}`] : []), ...(id ? [`item:${id}`] : [])];
}

export const parseToolArguments = (args: unknown): ToolArguments => parseRecord(args) ?? {};

function parseRecord(value: unknown): Record<string, unknown> | null {
  const parsed = typeof value === 'string' ? attempt<unknown>(() => JSON.parse(value)) : value;
  return isRecord(parsed) ? parsed : null;
}
