import type { ShellSubject } from '../shellSubject.ts';

/** Lets the recent imagery layer zoom in under the page's navigation rules. */
export const recentImagery: ShellSubject = {
  connect({ navigation, lifetime }, dataManager) {
    const layer = dataManager.layers.get('recent-imagery')?.module;
    layer?.attachShellServices?.({
      runNavigation: (navigate) => navigation.order('location', navigate),
    });
    lifetime.add(() => layer?.attachShellServices?.(null));
  },
};
