import type { ToolCatalog } from '../runtime/toolCatalog.ts';
import { cameraKey } from './deixis/cameraKey.ts';
import type { RetainedImageFrame } from './deixis/deixisContext.ts';
import { createPointerPick } from './deixis/pointerPick.ts';
import { createPointerTracker, type PointerTracker } from './deixis/pointerTracker.ts';
import { createVoiceToolExecutor, type ExecutorOptions } from './executor.ts';
import { ReferentStore } from './referentStore.ts';
import type { ToolRunner } from './toolCall.ts';
import { createToolRunner } from './toolRunner.ts';

/** What the voice is mounted on. */
export interface VoiceTools {
  readonly runner: ToolRunner;
  readonly pointer: PointerTracker;
  readonly referents: ReferentStore;
}

/** What the tools ask of the mounted voice. */
export interface MountedVoice {
  retainedImageFrame?(): RetainedImageFrame | null | undefined;
  announcePointer?(): void;
  /** Its signal ends the pointer tracking. */
  readonly session?: { readonly signal: AbortSignal };
}

export interface VoiceCommandsOptions<Handle> extends Omit<ExecutorOptions, 'deixis'> {
  /** Aborts when the page is taken down. */
  readonly signal: AbortSignal;
  /** Loads the query tools. */
  readonly toolCatalog?: () => Promise<ToolCatalog>;
  /** Builds the voice over the tools; what it returns is the result. */
  readonly mount: (tools: VoiceTools) => Handle;
}

/** Wires the pointer, the numbered list, the executor and the query tools together, and mounts the voice on them. */
export function createVoiceCommands<Handle extends object>(
  options: VoiceCommandsOptions<Handle & MountedVoice>,
): Handle {
  const { viewer, dataManager, signal, toolCatalog, mount } = options;
  const currentCameraKey = () => cameraKey(viewer);
  const pointer = createPointerTracker({
    element: viewer.scene.canvas,
    cameraKey: currentCameraKey,
    pick: createPointerPick({ viewer, dataManager }),
  });
  const referents = new ReferentStore();
  const executor = createVoiceToolExecutor({
    ...options,
    deixis: {
      pointer,
      referents,
      cameraKey: currentCameraKey,
      imageFrame: () => handle.retainedImageFrame?.(),
      onPointerUsed: () => handle.announcePointer?.(),
    },
  });
  const handle = mount({ runner: createToolRunner(executor, toolCatalog), pointer, referents });
  (handle.session?.signal ?? signal).addEventListener('abort', pointer.destroy, { once: true });
  return handle;
}
