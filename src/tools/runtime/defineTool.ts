import { checkSchema, type ToolDescription } from '../../../contract/tools/toolSchema.ts';

const TOOL_NAME_PATTERN = /^[a-z][a-z0-9_]{0,63}$/;
const TOOL_KINDS = ['query', 'action'] as const;
const UI_VISIBILITIES = ['model', 'app'] as const;

export interface ToolResult<Data = object> {
  /** What a host can show or speak as the answer. */
  readonly summary: string;
  readonly data: Data;
  /** `data` is Base64. */
  readonly images?: readonly { readonly mimeType: string; readonly data: string }[];
}

export interface ToolRunContext<Services = object> {
  readonly services: Services;
  readonly signal?: AbortSignal;
  /** The whole catalog, whichever surface the call came from. */
  readonly tools: {
    has(name: string): boolean;
    call(name: string, args?: unknown): Promise<ToolResult>;
  };
}

/** For hosts that can display an app. */
interface ToolUi {
  readonly resourceUri?: string;
  readonly visibility?: readonly (typeof UI_VISIBILITIES)[number][];
}

export interface ToolDefinition<Args = unknown, Services = object> extends ToolDescription {
  readonly kind: (typeof TOOL_KINDS)[number];
  readonly title: string;
  readonly annotations: Readonly<Record<string, unknown>>;
  /** A catalog that lacks one of these services leaves the tool out. */
  readonly requires: readonly string[];
  readonly ui: ToolUi | null;
  /** The arguments have passed `inputSchema`. */
  run(this: void, args: Args, context: ToolRunContext<Services>): Promise<ToolResult>;
}

type Optional = 'kind' | 'annotations' | 'requires' | 'ui';
export type ToolOptions<Args, Services> = Omit<ToolDefinition<Args, Services>, Optional> &
  Partial<Pick<ToolDefinition, Optional>>;

/** Checks what the compiler cannot, and freezes a copy. */
export function defineTool<Args, Services = object>(options: ToolOptions<Args, Services>): ToolDefinition {
  const { name, kind = 'query', title, description, inputSchema, annotations, requires = [], ui = null, run } = options;
  if (!TOOL_NAME_PATTERN.test(name)) throw new TypeError(`Invalid tool name: ${name}`);
  if (!TOOL_KINDS.includes(kind)) throw new TypeError(`Invalid tool kind: ${kind}`);
  if (!title) throw new TypeError(`${name} needs a title`);
  if (!description) throw new TypeError(`${name} needs a description`);
  checkSchema(inputSchema, `${name}.inputSchema`);
  if (inputSchema.type !== 'object') throw new TypeError(`${name}.inputSchema must describe an object`);
  if (ui) checkUi(name, ui);

  return Object.freeze({
    name,
    kind,
    title,
    description,
    inputSchema: structuredClone(inputSchema),
    annotations: Object.freeze({ readOnlyHint: kind === 'query', ...annotations }),
    requires: Object.freeze([...requires]),
    ui: ui && Object.freeze(structuredClone(ui)),
    // The catalog keeps both promises: it validates the arguments and checks for the services.
    run: run as ToolDefinition['run'],
  });
}

/** A result as a model's function call gets it: the images are only counted. */
export function toFunctionOutput(tool: string, { summary, data, images = [] }: ToolResult) {
  return { ok: true as const, tool, summary, data, ...(images.length > 0 && { images_omitted: images.length }) };
}

function checkUi(name: string, { resourceUri, visibility }: ToolUi): void {
  if (resourceUri !== undefined && !resourceUri.startsWith('ui://')) {
    throw new TypeError(`${name}.ui.resourceUri must be a ui:// URI`);
  }
  if (visibility && !(visibility.length > 0 && visibility.every((who) => UI_VISIBILITIES.includes(who)))) {
    throw new TypeError(`${name}.ui.visibility must list model and/or app`);
  }
  if (!resourceUri && !visibility) throw new TypeError(`${name}.ui needs a resourceUri or a visibility`);
}
