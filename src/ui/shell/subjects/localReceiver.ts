import type { LocalAdsbLayer } from '../../../layers/aircraft/local/localAdsbLayer.ts';
import { type InternetRadio, LocalSdrControls } from '../../receiver/receiverCard.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** The card of the user's own receiver, which the Local ADS-B layer owns. */
export const localReceiver: ShellSubject = {
  connect(parts, dataManager) {
    const layer = parts.layers['local-adsb'] as LocalAdsbLayer | undefined;
    if (!layer?.receiver) return;
    parts.localSdrControls?.destroy();
    parts.localSdrControls = new LocalSdrControls({
      receiver: layer.receiver,
      feeds: layer.feeds,
      radio: parts.layers.radio as InternetRadio | undefined,
      actions: {
        isLocalAdsbEnabled: () => dataManager.isEnabled(layer.id),
        setLocalAdsbEnabled: (on) => dataManager.setEnabled(layer.id, on, { origin: 'user' }),
        scheduleLayout: () => parts.panels.schedulePanelLayout('right'),
      },
    });
  },
  tearDown: ({ localSdrControls }) => localSdrControls?.destroy(),
};
