import { isAskedFor } from '../../../data/dataLayer.ts';
import { isExplicitLayerStateOrigin } from '../../../data/layerState/registry.ts';
import { CCTV_LAYER_ID } from '../../../layers/cameras/cctv/cctvState.ts';
import { RECENT_IMAGERY_LAYER_ID } from '../../../layers/imagery/recent/recentImageryState.ts';
import { STREET_LEVEL_LAYER_ID } from '../../../layers/imagery/street/streetState.ts';
import { WEATHER_PRODUCT_ORDER } from '../../weather/weatherCards.ts';
import type { ShellSubject } from '../shellSubject.ts';

const LAYERS_OF_PANELS = {
  'cctv-panel': [CCTV_LAYER_ID],
  'weather-panel': WEATHER_PRODUCT_ORDER,
  'recent-imagery-panel': [RECENT_IMAGERY_LAYER_ID],
  'street-level-panel': [STREET_LEVEL_LAYER_ID],
};

/**
 * A panel opens when one of its layers is switched on, and closes with the last of them. Layers that a link or the last
 * visit brings back leave it as it is.
 */
export const layerPanels: ShellSubject = {
  connect({ panels, lifetime }, dataManager) {
    /** Those with a layer that is on. Layers that are off already are told of, too. */
    const inUse = new Set<string>();
    /** Those whose layers nobody switched off by hand, as for a context mode. They open again when the layers return. */
    const closed = new Set<string>();
    lifetime.add(
      dataManager.subscribe((event) => {
        if (event.type !== 'visibility') return;
        for (const [panelId, layerIds] of Object.entries(LAYERS_OF_PANELS)) {
          if (!layerIds.includes(event.layerId)) continue;
          if (event.enabled) {
            inUse.add(panelId);
            const wasClosed = closed.delete(panelId);
            const explicit = isAskedFor(event.origin);
            if (explicit || wasClosed) panels.offerPanel(panelId, { explicit });
          } else if (!layerIds.some((id) => dataManager.isEnabled(id)) && inUse.delete(panelId)) {
            const wasOpen = panels.withdrawPanel(panelId);
            if (wasOpen && !isExplicitLayerStateOrigin(event.origin)) closed.add(panelId);
          }
        }
      }),
    );
  },
};
