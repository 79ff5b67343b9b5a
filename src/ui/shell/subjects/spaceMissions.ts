import type { ShellSubject } from '../shellSubject.ts';

const LAYER_ID = 'rocket-launches';
const PANEL_ID = 'global-context-panel';

/** Lends the missions layer the camera, and shows its view in the Context panel while it is on. */
export const spaceMissions: ShellSubject = {
  connect({ layers: { rocketLaunchesLayer }, lifetime, navigation, panels }, dataManager) {
    // What the user followed stays their choice: it comes back when the layer is switched off.
    rocketLaunchesLayer?.attachShellServices?.({
      runNavigation: (navigate) =>
        navigation.runExplicitNavigation('mission', navigate, { trackingOrigin: 'programmatic' }),
    });
    lifetime.add(() => rocketLaunchesLayer?.attachShellServices?.(null));

    lifetime.add(
      dataManager.subscribe((event) => {
        if (event.type !== 'visibility' || event.layerId !== LAYER_ID) return;
        document.getElementById('context-missions-view')?.toggleAttribute('hidden', !event.enabled);
        document.getElementById('context-mode-standby')?.toggleAttribute('hidden', event.enabled);
        if (event.enabled) document.getElementById('cockpit-context')?.toggleAttribute('hidden', true);
        if (event.enabled && event.origin === 'user') panels.setPanelCollapsed(PANEL_ID, false);
      }),
    );
  },
};
