import type { RadioLayer } from '../../../layers/radio/radioLayer.ts';
import { createRadioControls } from '../../radio/radioControls.ts';
import type { ShellSubject } from '../shellSubject.ts';

export const radio: ShellSubject = {
  connect(parts, dataManager) {
    const layer = parts.layers.radio as RadioLayer | undefined;
    if (!layer || !document.getElementById('radio-panel')) return;
    parts.radioControls?.destroy();
    parts.radioControls = createRadioControls({
      radio: layer,
      dataManager,
      setPanelCollapsed: (...request) => parts.panels.setPanelCollapsed(...request),
      mustStayOpen: () => parts.contextControls.isClearing || (parts.localSdrControls?.isActive() ?? false),
      runUserAction: (...action) => parts.contextControls.runUserFacingContextAction(...action),
    });
  },
  tearDown: ({ radioControls }) => radioControls?.destroy(),
};
