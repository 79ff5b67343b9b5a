import { probeLayerLifecycle } from '../../agentLayers/layerLifecycle.ts';
import { resolveLayerId } from '../aliases.ts';
import { asGiven, textOf } from '../args.ts';
import { feedOf, layerOf } from '../contacts.ts';
import type { ToolArgs, VoiceToolResult } from '../toolCall.ts';
import { cancellation, refusal, type ToolContext, type ToolHandler } from '../toolContext.ts';
import { switchLayer } from './layerSwitch.ts';

const ROW_FOCUS_CLASS = 'zlm-voice-focus';
const ROW_FOCUS_MS = 3_000;

export async function setLayerVisibility(args: ToolArgs, context: ToolContext): Promise<VoiceToolResult> {
  const { dataManager } = context;
  const layerId = resolveLayerId(args.layerId) ?? '';
  const state = () => ({ layerId, ...probeLayerLifecycle(dataManager, layerId) });
  const layer = layerOf(dataManager, layerId);
  if (!layer && layerId === 'radio') return refusal('Radio layer unavailable', state());
  if (!layer) throw new Error(`Unknown data layer: ${asGiven(args.layerId)}`);

  const enabled = Boolean(args.enabled);
  const label = layer.name ?? layerId;
  if (enabled) context.progress('layer', label);
  const { reached, isStale, isCancelled, failure, intent } = await switchLayer(layerId, enabled, context);
  if (isCancelled) return { ok: false, cancelled: true, ...intent, ...state() };
  if (isStale) return cancellation('Layer request was superseded by a newer voice turn', state());
  if (!reached) return refusal(failure || `Could not ${enabled ? 'enable' : 'disable'} the requested layer`, state());
  if (!enabled) return { ok: true, label, ...state() };

  context.analyst.noteEnabled(layerId);
  const { feedState, source } = feedOf(dataManager, layerId)!;
  return { ok: true, label, ...state(), feedState, ...(source && { source }) };
}

export const showDataLayersMenu: ToolHandler = (args, { controls, dataManager }) => {
  const layerId = resolveLayerId(args.layerId || args.layer);
  controls.setPanelCollapsed('data-panel', false, { explicit: true });
  return {
    ok: true,
    panelId: 'data-panel',
    focusedLayer: layerId && dataManager.layers.has(layerId) ? flashLayerRow(layerId) : null,
    layers: dataManager
      .getAll()
      .filter(({ showInTogglePanel }) => showInTogglePanel !== false)
      .map(({ id, name, enabled, stats }) => ({ id, name, enabled, count: stats.count })),
  };
};

function flashLayerRow(id: string): { id: string; name: string } | null {
  const row = document.querySelector<HTMLElement>(`#data-toggles [data-layer-id="${CSS.escape(id)}"]`);
  if (!row) return null;
  row.scrollIntoView({ block: 'center', behavior: 'smooth' });
  row.classList.add(ROW_FOCUS_CLASS);
  setTimeout(() => row.classList.remove(ROW_FOCUS_CLASS), ROW_FOCUS_MS);
  return { id, name: textOf(row.querySelector('.data-name')?.textContent) || id };
}
