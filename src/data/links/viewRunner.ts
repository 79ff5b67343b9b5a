import type { MapSourceController } from '../../app/mapStacks/mapSourceController.ts';
import type { DataLayer } from '../dataLayer.ts';
import type { DataManager } from '../manager/dataManager.ts';
import { VIEW_LINK_STYLE_TOKENS } from './shareHash.ts';

export interface ViewRunnerOptions {
  readonly dataManager: DataManager;
  readonly mapStackController: Pick<MapSourceController, 'getStacks' | 'getState' | 'setStack'>;
  /** Frees the camera from whatever it follows. */
  readonly releaseCamera?: () => void;
  /** The board of marks. */
  readonly annotations?: {
    annotate(specs: object[]): Promise<{ ok: boolean; drawn: number; failed: number }>;
    clear(): void;
  };
  readonly setStyle?: (style: string) => void;
}

/** What a tool reports; further fields tell the state after it ran. */
export interface ViewToolResult {
  readonly ok: boolean;
  readonly action: string;
  readonly error?: string | null;
  readonly [field: string]: unknown;
}

/** The tools that an embedding page needs to choose layers, the map, the style, and what the camera follows. */
export function createViewRunner({
  annotations,
  dataManager,
  mapStackController,
  releaseCamera,
  setStyle,
}: ViewRunnerOptions) {
  const tools: Record<string, (args: Record<string, unknown>) => Promise<Omit<ViewToolResult, 'action'>>> = {
    set_layer_visibility: ({ layerId, enabled }) => setLayerVisibility(String(layerId ?? 'missing'), Boolean(enabled)),
    set_map_stack: ({ stack }) => setMapStack(String(stack ?? 'missing')),
    async set_visual_style({ style }) {
      const isKnown = typeof style === 'string' && Object.hasOwn(VIEW_LINK_STYLE_TOKENS, style);
      if (!isKnown || !setStyle) return { ok: false, error: `Unknown visual style: ${style ?? 'missing'}` };
      setStyle(style);
      return { ok: true, style };
    },
    async track_entity({ query, layerId }) {
      const layer: DataLayer | undefined = dataManager.layers.get(String(layerId))?.module;
      const ok = layer?.trackById?.(String(query), { origin: 'tool' }) === true;
      return { ok, error: ok ? null : `Nothing to follow by the id ${query}` };
    },
    async stop_tracking() {
      releaseCamera?.();
      return { ok: true };
    },
    async annotate_map({ annotations: specs }) {
      const result = await annotations?.annotate(Array.isArray(specs) ? specs : []);
      return {
        ...result,
        ok: result?.ok === true,
        error: result?.ok ? null : 'Could not place one or more annotations',
      };
    },
    async clear_annotations() {
      annotations?.clear();
      return { ok: true };
    },
  };

  async function setLayerVisibility(layerId: string, enabled: boolean) {
    const layer = dataManager.layers.get(layerId)?.module;
    if (!layer) throw new Error(`Unknown data layer: ${layerId}`);
    const { intentEpoch, promise } = dataManager.setEnabledWithIntent(layerId, enabled, { origin: 'tool' });
    const reached = await promise;
    const outcome = intentEpoch === null ? null : await dataManager.waitForVisibilityIntent(layerId, intentEpoch);

    const lifecycle = dataManager.getLayerLifecycleState(layerId);
    const state = {
      layerId,
      enabled: lifecycle?.enabled ?? false,
      lifecycleState: lifecycle?.lifecycleState ?? 'disabled',
      lifecycleUncertain: lifecycle?.uncertain ?? false,
    };
    if (outcome?.succeeded === false && outcome.cancellationReason) {
      const { phase, cancellationReason, successorIntentEpoch, successorEnabled, successorOrigin } = outcome;
      const successor = { successorIntentEpoch, successorEnabled, successorOrigin };
      return { ok: false, cancelled: true, phase, cancellationReason, ...successor, ...state };
    }
    const settled = state.lifecycleState === (enabled ? 'enabled' : 'disabled') && !state.lifecycleUncertain;
    if (reached === false || state.enabled !== enabled || !settled) {
      return { ok: false, error: `Could not ${enabled ? 'enable' : 'disable'} the requested layer`, ...state };
    }
    return { ok: true, label: layer.name ?? layerId, ...state };
  }

  async function setMapStack(requested: string) {
    const stacks = mapStackController.getStacks();
    const stack = stacks.find(({ id }) => id === requested);
    if (!stack) {
      return { ok: false, error: `Unknown map stack: ${requested}`, available: stacks.map(({ id }) => id), requested };
    }
    if (stack.available) await mapStackController.setStack(requested);
    const { activeId: activeStack, lastError } = mapStackController.getState();
    const ok = activeStack === requested;
    const refusal = stack.available ? lastError : stack.unavailableReason;
    return { ok, error: ok ? null : (refusal ?? 'Map stack did not switch'), activeStack, requested };
  }

  return async function run(name: string, args: Record<string, unknown> = {}): Promise<ViewToolResult> {
    const tool = Object.hasOwn(tools, name) ? tools[name] : undefined;
    if (!tool) throw new Error(`Unknown ZLM tool: ${name}`);
    return { action: name, ...(await tool(args)) } as ViewToolResult;
  };
}
