import { QUERY_TOOLS, type QueryToolName } from '../../../../contract/tools/queryTools.ts';
import type { SchemaValue } from '../../../../contract/tools/toolSchema.ts';
import { defineTool, type ToolDefinition, type ToolResult, type ToolRunContext } from '../../runtime/defineTool.ts';
import type { ToolServices } from '../../runtime/services/toolServices.ts';

/** The services that a tool requires are there. Any other may be missing. */
export type QueryContext<Key extends keyof ToolServices = never> = ToolRunContext<
  Partial<ToolServices> & Pick<ToolServices, Key>
>;

export type QueryArgs<Name extends QueryToolName> = SchemaValue<(typeof QUERY_TOOLS)[Name]['inputSchema']>;

/** Gives a tool of `QUERY_TOOLS` its code. The type of its arguments follows from its schema. */
export function queryTool<Name extends QueryToolName, Key extends keyof ToolServices>(
  name: Name,
  requires: readonly Key[],
  run: (args: QueryArgs<Name>, context: QueryContext<Key>) => Promise<ToolResult>,
  more: Partial<Pick<ToolDefinition, 'ui' | 'inputSchema'>> = {},
): ToolDefinition {
  const { title, description, inputSchema } = QUERY_TOOLS[name];
  return defineTool({ name, title, description, inputSchema, requires, run, ...more });
}

export function nowMs({ services }: QueryContext): number {
  return services.clock?.now() ?? Date.now();
}
