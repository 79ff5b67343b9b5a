import { FLOOD_EVENT_ID } from '../../../../contract/floodEvent.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** Lets the flood's story move the camera under the page's navigation rules, and say why it can't start. */
export const flood: ShellSubject = {
  connect({ navigation, feedback, lifetime }, dataManager) {
    const layer = dataManager.layers.get(FLOOD_EVENT_ID)?.module;
    layer?.attachShellServices?.({
      runNavigation: (navigate) => navigation.order('location', navigate),
      showToast: (text) => feedback.showToast(text),
    });
    lifetime.add(() => layer?.attachShellServices?.(null));
  },
};
