import { LOCAL_TOOL_NAMES } from '../../../contract/localTools/schemas.ts';
import { toFunctionOutput } from '../runtime/defineTool.ts';
import type { ToolCatalog } from '../runtime/toolCatalog.ts';
import type { ToolCallOptions, ToolRunner } from './toolCall.ts';

/** Sends a call to the executor or, for any other name, to the query tools. A local tool hides a query tool of its name. */
export function createToolRunner(executor: ToolRunner, toolCatalog?: () => Promise<ToolCatalog>): ToolRunner {
  if (!toolCatalog) return executor;
  const run = async (name: string, args?: unknown, options?: ToolCallOptions) => {
    const catalog = LOCAL_TOOL_NAMES.has(name) ? null : await toolCatalog();
    if (!catalog?.get(name)) return executor(name, args, options);
    return toFunctionOutput(name, await catalog.call(name, args ?? {}, { signal: options?.signal }));
  };
  return Object.assign(run, { resetConversation: executor.resetConversation, dispose: executor.dispose });
}
