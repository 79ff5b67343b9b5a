import type { GlobalContextLayer } from '../../../layers/globalContext/globalContextLayer.ts';
import { isContactSonarActive } from '../../../overlay/sonar/sonarActivity.ts';
import { createSonarSweepField } from '../../../overlay/sonar/sonarField.ts';
import { createAwarenessView } from '../../context/awarenessView.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** The CONTACTS list of the Context panel, and its compass on the globe. */
export const awareness: ShellSubject = {
  setUp({ viewer, layers, lifetime }) {
    const layer = layers['military-awareness'] as GlobalContextLayer | undefined;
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
};
