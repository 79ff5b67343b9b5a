import { isRecord, safeNumber } from '../../../../contract/values.ts';
import { resolveMapStack, resolvePanelId, resolveVisualStyle } from '../aliases.ts';
import { asGiven, flagOf } from '../args.ts';
import type { ToolArgs } from '../toolCall.ts';
import { refusal, type ToolHandler } from '../toolContext.ts';

export const setPanelOpen: ToolHandler = (args, { controls }) => {
  const name = args.panelId || args.panel;
  const panelId = resolvePanelId(name);
  if (!panelId) throw new Error(`Unknown panel: ${asGiven(name)}`);
  const open = args.open !== false;
  if (open && document.getElementById(panelId)?.hidden) {
    return refusal('That panel appears only while its layer is on — enable the layer first', { panelId, open: false });
  }
  controls.setPanelCollapsed(panelId, !open, { explicit: true });
  return { ok: true, panelId, open };
};

export const setVisualStyle: ToolHandler = (args, { controls }) => {
  const style = resolveVisualStyle(args.style);
  if (!style) throw new Error(`Unknown visual style: ${asGiven(args.style)}`);
  controls.setStyle(style, { userInitiated: true });
  return { ok: true, style };
};

export const setHud: ToolHandler = ({ layout, visible }, { controls }) => {
  const laidOut = layout == null ? { ok: true } : controls.setHudLayout(layout);
  if (!laidOut.ok) return { ...laidOut };
  const shown = visible == null ? { ok: true } : controls.setHudVisible(visible);
  if (!shown.ok) return { ...shown };
  return { ...laidOut, ...shown, hud: controls.getControlState().hud };
};

export const setDetection: ToolHandler = (args, { controls }) => ({
  ...controls.setDetection({
    enabled: flagOf(args.enabled),
    mode: onlyText(args.mode),
    densityPct: safeNumber(args.densityPct),
    allocationStrategy: onlyText(args.allocationStrategy),
  }),
});

export const setMapStack: ToolHandler = async (args, { controls }) => {
  const requested = resolveMapStack(args.stack);
  if (!requested) throw new Error(`Unknown map stack: ${asGiven(args.stack)}`);
  return { requested, ...(await controls.setMapStack(requested)) };
};

export const setPostProcessing: ToolHandler = ({ bloom, sharpen }, { controls }) => ({
  ok: true,
  ...(isRecord(bloom) && controls.setBloom(effectRequest(bloom))),
  ...(isRecord(sharpen) && controls.setSharpen(effectRequest(sharpen))),
});

function effectRequest({ enabled, intensityPct }: ToolArgs) {
  return { enabled: flagOf(enabled), intensityPct: safeNumber(intensityPct) };
}

function onlyText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
