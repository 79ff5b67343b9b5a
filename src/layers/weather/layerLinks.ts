import type { ImageryHost } from '../../app/mapStacks/imageryHost.ts';
import type { Navigation } from '../../app/navigation.ts';
import type { LayerShellServices } from '../../data/layerHooks.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { reducedMotionQuery } from '../../lib/reducedMotion.ts';

const FLIGHT_SECONDS = 1.4;

/** What the page lends to a weather layer, and who wants to hear when its card changes. */
export class LayerLinks {
  shell: LayerShellServices | null = null;
  dataManager: Pick<DataManager, 'refreshLayer' | 'refreshLayerStats'> | null = null;
  #listener: (() => void) | null = null;

  readonly setRowControlsListener = (listener: (() => void) | null): void => {
    this.#listener = listener;
  };

  readonly notify = (): void => this.#listener?.();

  imageryHost(viewer: GlobeViewer): ImageryHost {
    return this.shell?.imageryHost?.() ?? { kind: 'globe', collection: viewer.imageryLayers };
  }

  /** Loads the layer's data anew, through the data manager if there is one: it asks again after a failure. */
  refresh(layerId: string, update: () => Promise<unknown>): void {
    void (this.dataManager?.refreshLayer(layerId) ?? update());
  }
}

/** With reduced motion the camera jumps. */
export function flyToWeather(navigation: Navigation, flight: (duration: number) => void): void {
  navigation.order('weather', () => flight(reducedMotionQuery()?.matches ? 0 : FLIGHT_SECONDS));
}
