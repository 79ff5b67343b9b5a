import { isRecord } from '../../../../contract/values.ts';
import { resolveMapStack, resolvePanelId, resolveVisualStyle } from '../aliases.ts';
import { asGiven, flagOf, numberOf } from '../args.ts';
import type { ToolArgs } from '../toolCall.ts';
import { refusal, type ToolHandler } from '../toolContext.ts';

export const setPanelOpen: ToolHandler = (args, { styleManager }) => {
  const name = args.panelId || args.panel;
  const panelId = resolvePanelId(name);
  if (!panelId) throw new Error(`Unknown panel: ${asGiven(name)}`);
  const open = args.open !== false;
  if (open && document.getElementById(panelId)?.hidden) {
    return refusal('That panel appears only while its layer is on — enable the layer first', { panelId, open: false });
  }
  styleManager.setPanelCollapsed(panelId, !open, { explicit: true });
  return { ok: true, panelId, open };
};

export const setVisualStyle: ToolHandler = (args, { styleManager }) => {
  const style = resolveVisualStyle(args.style);
  if (!style) throw new Error(`Unknown visual style: ${asGiven(args.style)}`);
  styleManager.setStyle(style, { userInitiated: true });
  return { ok: true, style };
};

export const setHud: ToolHandler = ({ layout, visible }, { styleManager }) => {
  const laidOut = layout == null ? { ok: true } : styleManager.setHudLayout(layout);
  if (!laidOut.ok) return { ...laidOut };
  const shown = visible == null ? { ok: true } : styleManager.setHudVisible(visible);
  if (!shown.ok) return { ...shown };
  return { ...laidOut, ...shown, hud: styleManager.getControlState().hud };
};

export const setDetection: ToolHandler = (args, { styleManager }) => ({
  ...styleManager.setDetection({
    enabled: flagOf(args.enabled),
    mode: onlyText(args.mode),
    densityPct: numberOf(args.densityPct),
    allocationStrategy: onlyText(args.allocationStrategy),
  }),
});

export const setMapStack: ToolHandler = async (args, { styleManager }) => {
  const requested = resolveMapStack(args.stack);
  if (!requested) throw new Error(`Unknown map stack: ${asGiven(args.stack)}`);
  return { requested, ...(await styleManager.setMapStack(requested)) };
};

export const setPostProcessing: ToolHandler = ({ bloom, sharpen }, { styleManager }) => ({
  ok: true,
  ...(isRecord(bloom) && styleManager.setBloom(effectRequest(bloom))),
  ...(isRecord(sharpen) && styleManager.setSharpen(effectRequest(sharpen))),
});

function effectRequest({ enabled, intensityPct }: ToolArgs) {
  return { enabled: flagOf(enabled), intensityPct: numberOf(intensityPct) };
}

function onlyText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
