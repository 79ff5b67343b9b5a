import type { LayerParams } from '../../../data/dataLayer.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';

const SATELLITES = 'satellites';
const MISSION_PARAMS = { catalog: 'dense', showPoints: false, showOrbits: false };

/**
 * Borrows the satellites layer: hidden, with its whole catalog to look payloads up in. The changes are programmatic, so
 * neither links nor the browser keep them as the user's choice.
 */
export function createSatelliteDependency(manager: DataManager) {
  let before: { enabled: boolean; params: LayerParams } | null = null;

  async function turn(enabled: boolean): Promise<boolean> {
    // A second request would cancel one under way, such as the restore of a link.
    if (manager.isEffectivelyEnabled(SATELLITES) === enabled) await manager.waitForLayerSettled(SATELLITES);
    else await manager.setEnabled(SATELLITES, enabled);
    return manager.isEnabled(SATELLITES) === enabled;
  }

  return {
    async capture(): Promise<void> {
      before ??= {
        enabled: manager.isEffectivelyEnabled(SATELLITES),
        params: manager.getLayerParams(SATELLITES) ?? {},
      };
      manager.setLayerParams(SATELLITES, MISSION_PARAMS);
      if (!(await turn(true))) throw new Error('Space Missions requires the satellites layer, which failed to start');
    },

    async restore(): Promise<void> {
      if (!before) return;
      const { enabled, params } = before;
      before = null;
      // At the page's end it may be gone already.
      if (!manager.setLayerParams(SATELLITES, params) && !manager.layers.has(SATELLITES)) return;
      if (!(await turn(enabled))) throw new Error('Space Missions could not restore the satellites layer');
      // Camera moves in between took the follow out of the link. Now that it goes on, it belongs there again.
      const followed = manager.getLayerParams(SATELLITES)?.selectedSatTrackingId;
      if (followed) manager.adoptLayerParams(SATELLITES, { selectedSatTrackingId: followed }, { origin: 'tool' });
    },
  };
}
