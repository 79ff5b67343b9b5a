import { resolveImageryHost } from '../../../app/mapStacks/imageryHost.ts';
import type { LayerShellServices } from '../../../data/layerHooks.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import { WEATHER_PRODUCT_ORDER } from '../../weather/weatherCards.ts';
import type { ShellSubject } from '../shellSubject.ts';

/** Tells the weather layers where their imagery can be drawn. */
export const weather: ShellSubject = {
  connect(parts, dataManager) {
    const { viewer, mapStackController } = parts;
    parts.withdrawWeatherServices?.();
    attach(dataManager, {
      imageryHost: () => resolveImageryHost({ viewer, tileset: mapStackController?.getImageryHostTileset() }),
    });
    parts.withdrawWeatherServices = () => attach(dataManager, null);
  },
  tearDown: ({ withdrawWeatherServices }) => withdrawWeatherServices?.(),
};

function attach(dataManager: DataManager, services: LayerShellServices | null): void {
  for (const id of WEATHER_PRODUCT_ORDER) dataManager.layers.get(id)?.module.attachShellServices?.(services);
}
