import { LOCAL_TOOL_NAMES, type LocalToolName } from '../../../contract/localTools/schemas.ts';
import { attempt } from '../../lib/attempt.ts';
import { initCameraVerbs } from '../../overlay/camera/cameraMotion.ts';
import { pickScreenCenter } from '../../places/view/screenPicks.ts';
import { installViewTargetPrewarm } from '../../places/view/viewTarget.ts';
import { applySpeechBuilder } from '../speech/speechBuilders.ts';
import { createAnalyst } from './analyst.ts';
import type { DeixisContext } from './deixis/deixisContext.ts';
import { resolveDeixis } from './deixis/resolveDeixis.ts';
import { TOOL_HANDLERS } from './handlers/index.ts';
import type { ToolCallOptions, ToolRunner, VoiceToolResult } from './toolCall.ts';
import type { ToolContext, ToolPage } from './toolContext.ts';

export interface ExecutorOptions extends ToolPage {
  readonly deixis?: DeixisContext;
}

/** Runs the local tools: resolves what a call refers to, calls its handler, adds the spoken line, and records the numbered items. */
export function createVoiceToolExecutor({ deixis = {}, ...page }: ExecutorOptions): ToolRunner {
  let conversation = 0;
  let isDisposed = false;
  const analyst = createAnalyst(page);
  const stopPrewarm = installViewTargetPrewarm(page.viewer);
  initCameraVerbs(page.viewer, pickScreenCenter);

  async function run(tool: string, given?: unknown, options: ToolCallOptions = {}): Promise<VoiceToolResult> {
    if (isDisposed) return { ok: false, action: tool, cancelled: true, error: 'Voice ended.' };
    const handler = LOCAL_TOOL_NAMES.has(tool) ? TOOL_HANDLERS[tool as LocalToolName] : undefined;
    if (!handler) throw new Error(`Unknown ZLM tool: ${tool}`);

    const context = contextOf(options);
    const { args, used, error } = resolveDeixis(tool, given, {
      pointer: deixis.pointer?.activeSnapshot(),
      referents: deixis.referents,
      imageFrame: deixis.imageFrame?.(),
      cameraKey: deixis.cameraKey?.(),
    });
    if (error) return applySpeechBuilder<VoiceToolResult>(tool, { ok: false, action: tool, error }, args);

    const since = deixis.referents?.generation();
    const answer = { ...(await handler(args, context)), action: tool, ...(used && { resolvedFrom: used }) };
    const result = applySpeechBuilder<VoiceToolResult>(tool, answer, args);
    if (context.isCurrent()) {
      deixis.referents?.recordResult(tool, result, { since });
      if (used?.source === 'pointer') deixis.onPointerUsed?.();
    }
    return result;
  }

  function contextOf({ signal, isCurrent, progress }: ToolCallOptions): ToolContext {
    const began = conversation;
    return {
      ...page,
      analyst,
      signal,
      isCurrent: () => conversation === began && !signal?.aborted && (isCurrent?.() ?? true),
      progress: (step, label = '') => attempt(() => progress?.({ step, label })),
    };
  }

  function resetConversation(): void {
    conversation++;
    analyst.reset();
  }

  function dispose(): void {
    resetConversation();
    stopPrewarm();
    isDisposed = true;
  }

  return Object.assign(run, { resetConversation, dispose });
}
