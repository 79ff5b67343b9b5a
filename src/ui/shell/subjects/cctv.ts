import { navigation } from '../../../app/navigation.ts';
import type { CctvLayer } from '../../../layers/cameras/cctv/cctvLayer.ts';
import { CCTV_LAYER_ID, isCockpitMode } from '../../../layers/cameras/cctv/cctvState.ts';
import {
  CCTV_FOCUS_REQUEST_EVENT,
  CCTV_WORLD_CLICK_FOCUS_DURATION_SEC,
  setCctvEnabledAndFocus,
} from '../../../layers/cameras/cctv/focusRequests.ts';
import { CctvControls } from '../../cctv/cctvControls.ts';
import type { ShellParts } from '../shellParts.ts';
import type { ShellSubject } from '../shellSubject.ts';

const SWITCH_ON_FOCUS_SEC = 1.6;
/** The cameras take a while to come on, and whoever presses twice by accident still wants them. */
const DOUBLE_PRESS_MS = 1_000;

/** The CCTV panel, its switch, and the flights to cameras. */
export const cctv: ShellSubject = {
  setUp(parts) {
    const layer = layerOf(parts);
    if (!layer || !document.getElementById('cctv-panel')) return;
    parts.cctvControls = new CctvControls({
      cctv: layer,
      actions: {
        setParams: (params) =>
          parts.bindings.dataManager?.setLayerParams(CCTV_LAYER_ID, params, { origin: 'user' }) ?? false,
        toggleEnabled: (target) => toggleCctvEnabled(parts, target),
        expandPanel: () => parts.panels.setPanelCollapsed('cctv-panel', false, { persist: false }),
        showToast: (text) => parts.feedback.showToast(text),
      },
    });
    parts.lifetime.listen(window, CCTV_FOCUS_REQUEST_EVENT, ({ detail }) => {
      const cameraId = detail?.cameraId;
      if (cameraId) navigation.order('camera', () => layer.focusCamera(cameraId, CCTV_WORLD_CLICK_FOCUS_DURATION_SEC));
    });
  },
  connect: ({ cctvControls }) => cctvControls?.connect(),
  tearDown: ({ cctvControls }) => cctvControls?.destroy(),
};

/** Without a target, to the opposite state. True when the layer ends up as asked. */
export async function toggleCctvEnabled(parts: ShellParts, target?: boolean): Promise<boolean> {
  const { lifetime, viewer, bindings, feedback } = parts;
  const layer = layerOf(parts);
  const manager = bindings.dataManager;
  if (lifetime.destroyed) return false;
  if (!manager || !layer) {
    feedback.showToast('CCTV layer unavailable');
    return false;
  }
  // While it still goes off, another press switches it on again.
  const isOn = () => manager.isEffectivelyEnabled(CCTV_LAYER_ID);
  const isDoublePress = Date.now() - (layer.getUIState().startingSinceMs ?? 0) < DOUBLE_PRESS_MS;
  if (target === undefined && isDoublePress) return false;
  const wanted = target ?? !isOn();
  if (wanted === isOn()) return true;
  await setCctvEnabledAndFocus({
    target: wanted,
    setEnabled: (value) => manager.setEnabled(CCTV_LAYER_ID, value, { origin: 'user' }),
    readOwnership: () => ({ trackedEntity: viewer.trackedEntity, cockpitActive: isCockpitMode() }),
    shouldFocus: () => !lifetime.destroyed && isOn() && !layer.getUIState().activeCameraChosen,
    activate: () => layer.focusNearest({ focus: false }),
    fly: (id) => navigation.order('camera', () => layer.focusCamera(id, SWITCH_ON_FOCUS_SEC)),
  });
  return wanted === isOn();
}

const layerOf = ({ layers }: ShellParts) => layers.cctv as CctvLayer | undefined;
