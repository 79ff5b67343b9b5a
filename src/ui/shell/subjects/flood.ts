import { FLOOD_EVENT_ID } from '../../../../contract/floodEvent.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** Lets the flood's story say why it can't start. */
export const flood: ShellSubject = {
  connect({ feedback, lifetime }, dataManager) {
    const layer = dataManager.layers.get(FLOOD_EVENT_ID)?.module;
    layer?.attachShellServices?.({ showToast: (text) => feedback.showToast(text) });
    lifetime.add(() => layer?.attachShellServices?.(null));
  },
};
