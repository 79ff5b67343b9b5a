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
  let stopListening = () => {};

  /** The last word on the layer that isn't this one's own, such as that of a context mode that ends, holds afterwards. */
  function listen(): () => void {
    return manager.subscribeVisibilityRequests(({ layerId, enabled, origin }) => {
      if (before && layerId === SATELLITES && origin !== 'programmatic') before.enabled = enabled;
    });
  }

  async function turn(enabled: boolean): Promise<boolean> {
    // A second request would cancel one under way, such as the restore of a link.
    if (manager.isEffectivelyEnabled(SATELLITES) === enabled) await manager.waitForLayerSettled(SATELLITES);
    else await manager.setEnabled(SATELLITES, enabled);
    return manager.isEnabled(SATELLITES) === enabled;
  }

  return {
    async capture(): Promise<void> {
      if (!before) {
        before = {
          enabled: manager.isEffectivelyEnabled(SATELLITES),
          params: manager.getLayerParams(SATELLITES) ?? {},
        };
        stopListening = listen();
      }
      manager.setLayerParams(SATELLITES, MISSION_PARAMS);
      if (!(await turn(true))) throw new Error('Space Missions requires the satellites layer, which failed to start');
    },

    async restore(): Promise<void> {
      if (!before) return;
      const { enabled, params } = before;
      before = null;
      stopListening();
      // At the page's end it may be gone already.
      if (!manager.setLayerParams(SATELLITES, params) && !manager.layers.has(SATELLITES)) return;
      // Somebody is switching it off just now, as when all layers are cleared.
      if (!manager.isEffectivelyEnabled(SATELLITES)) return;
      if (!(await turn(enabled))) throw new Error('Space Missions could not restore the satellites layer');
      // Camera moves in between took the follow out of the link. Now that it goes on, it belongs there again.
      const followed = manager.getLayerParams(SATELLITES)?.selectedSatTrackingId;
      if (followed) manager.adoptLayerParams(SATELLITES, { selectedSatTrackingId: followed }, { origin: 'tool' });
    },
  };
}
