import type { TurnSpan } from '../diagnostics/turnMetrics.ts';

export type VoiceStatus = 'idle' | 'connecting' | 'listening' | 'executing' | 'error';

export const isActiveStatus = (status: VoiceStatus): boolean => status !== 'idle' && status !== 'error';

export type ToolArguments = Readonly<Record<string, unknown>>;

/** What a local tool or a query tool answers. The voice reads few of its fields and hands all to the model. */
export type ToolOutput = Readonly<Record<string, unknown>>;

export interface ProgressReport {
  readonly step: string;
  readonly label?: string | null;
}

interface ActionOptions {
  readonly signal?: AbortSignal;
  readonly callId?: string;
  readonly isCurrent?: () => boolean;
  readonly progress?: (report: ProgressReport) => void;
}

export type RunAction = (name: string, args: ToolArguments, options?: ActionOptions) => Promise<ToolOutput>;

/** What the user points at while saying "this" or "here". */
export interface PointerChip {
  readonly kind: 'this' | 'here';
  readonly label: string;
  readonly screenPx?: { readonly x: number; readonly y: number } | null;
}

interface OfCall {
  readonly name: string;
  readonly callId?: string;
}

export type VoiceSessionEvent =
  | { readonly type: 'state'; readonly state: VoiceStatus; readonly detail?: string }
  | { readonly type: 'interruption'; readonly reason: 'user-speech' }
  | {
      readonly type: 'transcript';
      readonly role: 'user' | 'assistant';
      readonly text: string;
      readonly final: boolean;
      readonly itemId?: string | null;
      readonly responseId?: string | null;
    }
  | { readonly type: 'completion'; readonly responseId: string | null; readonly status: string }
  | { readonly type: 'pointer'; readonly pointer: PointerChip | null }
  | ({ readonly type: 'action-call'; readonly arguments: ToolArguments } & OfCall)
  | ({ readonly type: 'progress' } & ProgressReport & OfCall)
  | ({ readonly type: 'action-result'; readonly result: ToolOutput } & OfCall)
  | ({ readonly type: 'action-cancelled' } & OfCall)
  | { readonly type: 'turn-metrics'; readonly span: TurnSpan }
  | { readonly type: 'disposed' };
