import type { DataLayer } from '../../../data/dataLayer.ts';
import type { GlobalContextLayer } from '../../../layers/globalContext/globalContextLayer.ts';
import { isContactSonarActive } from '../../../overlay/sonar/sonarActivity.ts';
import { createSonarSweepField } from '../../../overlay/sonar/sonarField.ts';
import { createAwarenessView } from '../../context/awarenessView.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** Layers whose things the camera flies to on a click, and what a refusal calls those. */
const FLOWN_TO = { 'local-datacenters': 'datacenter', 'local-dams': 'dam', 'telegeography-submarine-cables': 'cable' };

export const infrastructure: ShellSubject = {
  setUp({ viewer, layers, lifetime }) {
    const layer = layers.militaryAwarenessLayer as GlobalContextLayer | undefined;
    const panel = document.getElementById('military-awareness-panel');
    if (!layer || !panel) return;
    const view = createAwarenessView({
      viewer,
      layer,
      panel,
      readSweep: (width, height) => (isContactSonarActive() ? createSonarSweepField(width, height).at : null),
    });
    lifetime.add(() => view.destroy());
  },

  connect({ navigation, lifetime }, dataManager) {
    for (const [layerId, noun] of Object.entries(FLOWN_TO)) {
      const layer: DataLayer | undefined = dataManager.layers.get(layerId)?.module;
      layer?.attachShellServices?.({ runNavigation: (navigate) => navigation.order(noun, navigate) });
      lifetime.add(() => layer?.attachShellServices?.(null));
    }
  },
};
