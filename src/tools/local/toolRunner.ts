import { LOCAL_TOOL_NAMES } from '../../../contract/localTools/schemas.ts';
import type { ToolCallOptions, ToolRunner, VoiceToolResult } from './toolCall.ts';

interface QueryOutput {
  readonly summary: string;
  readonly data: unknown;
  readonly images?: readonly unknown[];
}

/** What the runner needs of the query tools. */
export interface QueryCatalog {
  get(name: string): unknown;
  call(name: string, args: unknown, options: { signal?: AbortSignal }): Promise<QueryOutput>;
}

/** Sends a call to the executor or, for any other name, to the query tools. A local tool hides a query tool of its name. */
export function createToolRunner(executor: ToolRunner, toolCatalog?: () => Promise<QueryCatalog>): ToolRunner {
  if (!toolCatalog) return executor;
  const run = async (name: string, args?: unknown, options?: ToolCallOptions) => {
    const catalog = LOCAL_TOOL_NAMES.has(name) ? null : await toolCatalog();
    if (!catalog?.get(name)) return executor(name, args, options);
    return toFunctionOutput(name, await catalog.call(name, args ?? {}, { signal: options?.signal }));
  };
  return Object.assign(run, { resetConversation: executor.resetConversation, dispose: executor.dispose });
}

function toFunctionOutput(tool: string, { summary, data, images }: QueryOutput): VoiceToolResult {
  return { ok: true, tool, summary, data, ...(images?.length ? { images_omitted: images.length } : {}) };
}
