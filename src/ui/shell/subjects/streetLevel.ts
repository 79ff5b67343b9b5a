import type { StreetLevelLayer } from '../../../layers/imagery/street/streetLevelLayer.ts';
import { STREET_LEVEL_LAYER_ID } from '../../../layers/imagery/street/streetState.ts';
import { createStreetLevelPanel } from '../../streetLevel/streetLevelPanel.ts';
import type { ShellSubject } from '../shellSubject.ts';

const PANEL_ID = 'street-level-panel';

/** The Street Level panel. */
export const streetLevel: ShellSubject = {
  setUp(parts) {
    const { navigation } = parts;
    const layer = parts.layers['street-level'] as StreetLevelLayer | undefined;
    const root = document.getElementById(PANEL_ID);
    if (!layer || !root) return;
    layer.hearHandoffs((listener) => navigation.subscribeCameraHandoff(listener));
    const manager = () => parts.bindings.dataManager;
    parts.streetLevelPanel = createStreetLevelPanel({
      root,
      layer,
      actions: {
        isEnabled: () => manager()?.isEffectivelyEnabled(STREET_LEVEL_LAYER_ID) === true,
        setEnabled: async (on) => manager()?.setEnabled(STREET_LEVEL_LAYER_ID, on, { origin: 'user' }),
        setParams: (params) => manager()?.setLayerParams(STREET_LEVEL_LAYER_ID, params, { origin: 'user' }),
        expandPanel: () => parts.panels.setPanelCollapsed(PANEL_ID, false, { persist: false }),
        showToast: (text) => parts.feedback.showToast(text),
      },
    });
  },
  tearDown: ({ streetLevelPanel }) => streetLevelPanel?.destroy(),
};
