import type { ShellSubject } from '../shellSubject.ts';

/** Lets the directions layer speak to the user. */
export const directions: ShellSubject = {
  connect({ feedback, lifetime }, dataManager) {
    const layer = dataManager.layers.get('directions')?.module;
    layer?.attachShellServices?.({ showToast: (text) => feedback.showToast(text) });
    lifetime.add(() => layer?.attachShellServices?.(null));
  },
};
