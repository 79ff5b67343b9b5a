import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { ToolArgs, VoiceToolResult } from './toolCall.ts';

/** The parts of the page that the local tools act on. */
export interface ToolPage {
  readonly viewer: GlobeViewer;
  readonly dataManager: DataManager;
}

/** What a handler gets besides its arguments: the page, and the state of this call. */
export interface ToolContext extends ToolPage {
  readonly signal?: AbortSignal;
  /** False once the call was aborted, or its turn or conversation is over. Ask after every wait. */
  isCurrent(): boolean;
  progress(step: string, label?: string): void;
}

/** The executor adds `action`. */
export type ToolHandler = (args: ToolArgs, context: ToolContext) => VoiceToolResult | Promise<VoiceToolResult>;
