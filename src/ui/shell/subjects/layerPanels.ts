import { isAskedFor } from '../../../data/dataLayer.ts';
import { RECENT_IMAGERY_LAYER_ID } from '../../../layers/imagery/recent/recentImageryState.ts';
import { WEATHER_PRODUCT_ORDER } from '../../weather/weatherCards.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** The panels that stand in the rail only while one of their layers is on. */
const LAYERS_OF_PANELS = {
  'recent-imagery-panel': [RECENT_IMAGERY_LAYER_ID],
  'weather-panel': WEATHER_PRODUCT_ORDER,
};

/** Opens a panel when one of its layers is switched on, but not for layers that a link or the last visit brings back. */
export const layerPanels: ShellSubject = {
  connect({ panels, lifetime }, dataManager) {
    lifetime.add(
      dataManager.subscribe((event) => {
        if (event.type !== 'visibility' || !event.enabled || !isAskedFor(event.origin)) return;
        for (const [panelId, layerIds] of Object.entries(LAYERS_OF_PANELS)) {
          if (layerIds.includes(event.layerId)) panels.offerPanel(panelId);
        }
      }),
    );
  },
};
