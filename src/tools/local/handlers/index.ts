import type { LocalToolName } from '../../../../contract/localTools/schemas.ts';
import type { ToolHandler } from '../toolContext.ts';

export const TOOL_HANDLERS: Readonly<Partial<Record<LocalToolName, ToolHandler>>> = {};
