import { ImageryLayer, type ImageryProvider } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';

/** A map that is still incomplete then is shown as far as it has come. */
const EXCHANGED_AFTER_MS = 4_000;

/**
 * The map at the bottom of the globe. A new map loads unseen and then takes the former one's place at one stroke, so that
 * the globe is never bare. Two maps drawn together would need shaders of their own, which take long to compile.
 */
export class BaseMap {
  readonly #viewer: GlobeViewer;
  readonly #former: ImageryLayer[] = [];
  #shown: { readonly provider: ImageryProvider; readonly layer: ImageryLayer } | null = null;
  #stopWaiting = () => {};

  constructor(viewer: GlobeViewer) {
    this.#viewer = viewer;
  }

  get provider(): ImageryProvider | null {
    return this.#shown?.provider ?? null;
  }

  show(provider: ImageryProvider): void {
    if (this.provider === provider) return;
    this.#retire();
    this.#add(provider);
  }

  /** Asks for every tile again: the engine does so for a new layer only. */
  drawAnew(): void {
    const { provider } = this;
    if (!provider) return;
    this.#retire();
    this.#add(provider);
  }

  remove(): void {
    this.#retire();
    this.#dropFormer();
  }

  /** What nobody has seen yet needn't stay, nor keep the next map waiting for its tiles. */
  #retire(): void {
    if (!this.#shown) return;
    const { layer } = this.#shown;
    if (layer.alpha > 0) this.#former.push(layer);
    else this.#viewer.imageryLayers.remove(layer, true);
    this.#shown = null;
  }

  #add(provider: ImageryProvider): void {
    const layer = new ImageryLayer(provider);
    // Only the lowest layer is stretched over the poles, where street maps end, and only from its first moment on.
    layer.isBaseLayer = () => true;
    this.#stopWaiting();
    if (this.#former.length > 0) this.#exchangeWhenLoaded(layer);
    this.#viewer.imageryLayers.add(layer, this.#former.length);
    this.#shown = { provider, layer };
  }

  #exchangeWhenLoaded(layer: ImageryLayer): void {
    const exchange = () => {
      layer.alpha = 1;
      this.#dropFormer();
    };
    layer.alpha = 0;
    const timer = setTimeout(exchange, EXCHANGED_AFTER_MS);
    const { tileLoadProgressEvent } = this.#viewer.scene.globe;
    const stopListening = listenToScene(tileLoadProgressEvent, 'the exchange of maps', (waiting: number) => {
      if (waiting === 0) exchange();
    });
    this.#stopWaiting = () => {
      clearTimeout(timer);
      stopListening();
    };
  }

  #dropFormer(): void {
    this.#stopWaiting();
    for (const layer of this.#former.splice(0)) this.#viewer.imageryLayers.remove(layer, true);
  }
}
