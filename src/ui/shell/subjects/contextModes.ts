import { isEmbedMode } from '../../../app/embedBridge.ts';
import { readOnlyStorage, safeStorage } from '../../../lib/storage.ts';
import { bindContextPanel, type SearchableInstallations, showContextMode } from '../../context/contextPanel.ts';
import { ContextControls } from '../../context/modes/contextControls.ts';
import { GLOBAL_CONTEXT } from '../../context/modes/contextModes.ts';
import { ModeMemory } from '../../context/modes/modeMemory.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** The two modes of the Context panel, and the button that clears all layers. */
export const contextModes: ShellSubject = {
  setUp(parts) {
    const { lifetime, panels, links, feedback, visuals, bindings, layers } = parts;
    const clearButton = document.getElementById('clear-selected-layers');
    const claimVisualAuthority = () => links.claimRestoreLane('visual');
    const showToast = (text: string) => feedback.showToast(text);
    let shown = '';

    const controls = new ContextControls({
      claimVisualAuthority,
      showToast,
      leaveCockpit: () => void parts.cockpitView?.exit({ restoreTracking: false }),
      onStateChange(state) {
        const { mode, changing } = state;
        parts.cockpitView?.syncEntry();
        links.onLayerStateChange();
        const hasContacts = bindings.dataManager?.isEnabled(GLOBAL_CONTEXT) ?? false;
        const next = [mode, changing, hasContacts].join();
        if (shown === next) return; // this is told after every change of any layer
        shown = next;
        showContextMode(state, hasContacts);
        if (!changing) visuals.detection.syncContactsDetection(mode === 'flights', visuals.activeStyle);
        panels.schedulePanelLayout();
      },
      setClearBusy(isBusy) {
        if (!clearButton) return;
        clearButton.ariaBusy = clearButton.ariaDisabled = String(isBusy);
        clearButton.ariaLabel = isBusy ? 'Clearing selected data layers' : 'Clear selected data layers';
      },
    });
    parts.contextControls = controls;
    const storage = safeStorage(() => sessionStorage);
    parts.modeMemory = new ModeMemory({ controls, storage: isEmbedMode() ? readOnlyStorage(storage) : storage });
    lifetime.listen(clearButton, 'click', () => controls.clearSelectedLayers());
    bindContextPanel({
      controls,
      lifetime,
      claimVisualAuthority,
      showToast,
      installations: layers['military-installations'] as SearchableInstallations | undefined,
      readDataManager: () => bindings.dataManager,
      expandPanel: () => panels.setPanelCollapsed('global-context-panel', false, { explicit: true }),
    });
  },

  connect({ contextControls, modeMemory }, dataManager) {
    contextControls.connect(dataManager);
    modeMemory.resume();
  },

  operations: ({ contextControls: controls }) => ({
    setContextMode: (mode, options) => controls.setContextMode(mode, options),
    getContextModeState: () => controls.getContextModeState(),
    clearSelectedLayers: () => controls.clearSelectedLayers(),
    waitForContextLayerSettlement: () => controls.waitForContextLayerSettlement(),
  }),

  tearDown({ contextControls: controls }) {
    controls?.stop();
    return controls?.getContextModeState().snapshotCaptured && controls.restoreForDisposal();
  },
};
