/** What goes into a tool call and what comes out. */

/** As the model sent them: nothing has been checked. */
export type ToolArgs = Readonly<Record<string, unknown>>;

interface ToolProgress {
  readonly step: string;
  readonly label: string;
}

export interface ToolCallOptions {
  readonly signal?: AbortSignal;
  /** Whether the caller still wants this call's effect. */
  readonly isCurrent?: () => boolean;
  readonly progress?: (report: ToolProgress) => void;
  readonly callId?: string;
}

/** Where an argument came from, when the model gave a number of the last list or the word "pointer". */
export interface ResolvedFrom {
  readonly source: 'referent' | 'pointer';
  readonly label: string | null;
  readonly layerId?: string;
  readonly km?: number;
  /** The pointer was asked for, and nothing lay under it. */
  readonly missing?: true;
}

/** The result of a local tool, or the output of a query tool (`tool`, `summary`, `data`). */
export interface VoiceToolResult {
  readonly ok: boolean;
  /** The local tool's name. */
  readonly action?: string;
  /** A sentence that the model can speak. */
  readonly error?: string | null;
  /** The turn or the session ended, or a newer request replaced this one. */
  readonly cancelled?: boolean;
  readonly resolvedFrom?: ResolvedFrom;
  /** The tool's own fields, and those of speech shaping (`say`, `identityLine`, `display`, `referents`, `schedule`). */
  readonly [field: string]: unknown;
}

/** Rejects for an unknown tool, for arguments that the schema forbids, and when a query tool fails. */
export interface ToolRunner {
  (name: string, args?: unknown, options?: ToolCallOptions): Promise<VoiceToolResult>;
  /** Ends the calls in flight and forgets the analyst's last answer. */
  resetConversation(): void;
  dispose(): void;
}
