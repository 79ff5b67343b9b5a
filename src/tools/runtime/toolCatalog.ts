import { type Surface, type SurfaceTable, toolsForSurface } from '../../../contract/tools/surfaces.ts';
import { validateArguments } from '../../../contract/tools/toolSchema.ts';
import type { ToolDefinition, ToolResult } from './defineTool.ts';
import { ToolError, toToolError } from './toolError.ts';

export interface ToolCatalog {
  list(): ToolDefinition[];
  get(name: string): ToolDefinition | undefined;
  call(name: string, args?: unknown, options?: { signal?: AbortSignal }): Promise<ToolResult>;
}

interface ToolCallContext {
  readonly tool: ToolDefinition;
  /** Not yet validated. */
  readonly args: unknown;
  readonly signal?: AbortSignal;
  /** The tool that made this call, if one did. */
  readonly parent?: string;
}

type CallStep = (context: ToolCallContext) => Promise<ToolResult>;
export type ToolInterceptor = (context: ToolCallContext, next: CallStep) => Promise<ToolResult>;

export interface CatalogOptions {
  tools: readonly ToolDefinition[];
  /** Names that may come twice: the last definition takes the place of the first. */
  replace?: readonly string[];
  services?: object;
  /** The first is the outermost. */
  interceptors?: readonly ToolInterceptor[];
}

export function composeCatalog({ tools, replace = [], services = {}, interceptors = [] }: CatalogOptions): ToolCatalog {
  const byName = new Map<string, ToolDefinition>();
  for (const tool of tools) {
    if (byName.has(tool.name) && !replace.includes(tool.name)) throw new TypeError(`Duplicate tool name: ${tool.name}`);
    byName.set(tool.name, tool);
  }
  const unknown = replace.find((name) => !byName.has(name));
  if (unknown !== undefined) throw new TypeError(`Cannot replace unknown tool: ${unknown}`);
  for (const { name, requires } of byName.values()) {
    if (requires.some((key) => Reflect.get(services, key) == null)) byName.delete(name);
  }

  const chain = interceptors.reduceRight<CallStep>((next, intercept) => (context) => intercept(context, next), run);

  async function call(name: string, args: unknown = {}, signal?: AbortSignal, parent?: string): Promise<ToolResult> {
    const tool = byName.get(name);
    if (!tool) throw noSuchTool(name);
    return chain({ tool, args, signal, ...(parent && { parent }) });
  }

  async function run({ tool, args, signal }: ToolCallContext): Promise<ToolResult> {
    const failures = validateArguments(tool.inputSchema, args);
    if (failures.length > 0) throw new ToolError('invalid_arguments', failures.join('; '));
    const nested = {
      has: (name: string) => byName.has(name),
      call: (name: string, nestedArgs?: unknown) => call(name, nestedArgs, signal, tool.name),
    };
    try {
      return checkResult(tool.name, await tool.run(args, { services, signal, tools: nested }));
    } catch (cause) {
      throw toToolError(cause);
    }
  }

  return Object.freeze<ToolCatalog>({
    list: () => [...byName.values()],
    get: (name) => byName.get(name),
    call: (name, args, options) => call(name, args, options?.signal),
  });
}

/** Guards only the outermost call: a tool still reaches the tools that its surface doesn't list. */
export function catalogForSurface(catalog: ToolCatalog, surface: Surface, overrides?: SurfaceTable): ToolCatalog {
  const names = new Set(toolsForSurface(catalog.list(), surface, overrides).map(({ name }) => name));
  return Object.freeze<ToolCatalog>({
    list: () => catalog.list().filter(({ name }) => names.has(name)),
    get: (name) => (names.has(name) ? catalog.get(name) : undefined),
    call: (name, args, options) =>
      names.has(name) ? catalog.call(name, args, options) : Promise.reject(noSuchTool(name)),
  });
}

function noSuchTool(name: string): ToolError {
  return new ToolError('unsupported', `No tool named ${name} is available`);
}

/** A host may add tools of its own, which no compiler has seen. */
function checkResult(name: string, result: ToolResult | undefined): ToolResult {
  if (typeof result?.summary !== 'string' || !result.data) throw new TypeError(`${name} returned no summary or data`);
  const { images = [] } = result;
  const isImage = (image: (typeof images)[number]) =>
    typeof image?.mimeType === 'string' && typeof image.data === 'string';
  if (!Array.isArray(images) || !images.every(isImage)) throw new TypeError(`${name} returned malformed images`);
  return result;
}
