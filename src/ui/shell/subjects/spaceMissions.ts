import type { ShellSubject } from '../shellSubject.ts';

/** Lends the missions layer the camera. */
export const spaceMissions: ShellSubject = {
  connect({ layers: { rocketLaunchesLayer }, lifetime, navigation }) {
    // What the user followed stays their choice: it comes back when the layer is switched off.
    rocketLaunchesLayer?.attachShellServices?.({
      runNavigation: (navigate) => navigation.order('mission', navigate, { keep: 'wish' }),
    });
    lifetime.add(() => rocketLaunchesLayer?.attachShellServices?.(null));
  },
};
