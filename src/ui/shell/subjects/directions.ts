import type { ShellSubject } from '../shellSubject.ts';

/** Lets the directions layer fly its route under the page's navigation rules, and speak to the user. */
export const directions: ShellSubject = {
  connect({ navigation, feedback, lifetime }, dataManager) {
    const layer = dataManager.layers.get('directions')?.module;
    layer?.attachShellServices?.({
      runNavigation: (navigate) => navigation.order('route', navigate),
      showToast: (text) => feedback.showToast(text),
    });
    lifetime.add(() => layer?.attachShellServices?.(null));
  },
};
