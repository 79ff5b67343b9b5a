import type { ImageryLayer, ImageryProvider } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';

/** Mostly a new map is there by then and appears at once, which spares the compiling of shaders for two maps. */
const SHOWN_AFTER_MS = 1_500;
/** A map that is still slower bares the dark globe, and the former one costs no more. */
const ALONE_AFTER_MS = 8_000;

/** The map at the bottom of the globe. A former map stays beneath its successor until that covers what is in view. */
export class BaseMap {
  readonly #viewer: GlobeViewer;
  readonly #createLayer: (provider: ImageryProvider) => ImageryLayer;
  readonly #former: ImageryLayer[] = [];
  #shown: { readonly provider: ImageryProvider; readonly layer: ImageryLayer } | null = null;
  #stopWaiting = () => {};

  constructor(viewer: GlobeViewer, createLayer: (provider: ImageryProvider) => ImageryLayer) {
    this.#viewer = viewer;
    this.#createLayer = createLayer;
  }

  get provider(): ImageryProvider | null {
    return this.#shown?.provider ?? null;
  }

  show(provider: ImageryProvider): void {
    if (this.provider === provider) return;
    if (this.#shown) this.#former.push(this.#shown.layer);
    this.#add(provider);
  }

  /** Asks for every tile again: the engine does so for a new layer only. */
  drawAnew(): void {
    if (!this.#shown) return;
    const { provider, layer } = this.#shown;
    this.#former.push(layer);
    this.#add(provider);
  }

  remove(): void {
    if (this.#shown) this.#former.push(this.#shown.layer);
    this.#shown = null;
    this.#dropFormer();
  }

  #add(provider: ImageryProvider): void {
    const layer = this.#createLayer(provider);
    // Only the lowest layer is stretched over the poles, where street maps end, and only from its first moment on.
    layer.isBaseLayer = () => true;
    this.#stopWaiting();
    if (this.#former.length > 0) this.#exchangeWhenLoaded(layer);
    this.#viewer.imageryLayers.add(layer, this.#former.length);
    this.#shown = { provider, layer };
  }

  #exchangeWhenLoaded(layer: ImageryLayer): void {
    const { globe } = this.#viewer.scene;
    const show = () => {
      layer.alpha = 1;
    };
    const drop = () => {
      show();
      this.#dropFormer();
    };
    layer.alpha = 0;
    const timers = [setTimeout(show, SHOWN_AFTER_MS), setTimeout(drop, ALONE_AFTER_MS)];
    const stopListening = listenToScene(globe.tileLoadProgressEvent, 'the former map', (waiting: number) => {
      if (waiting === 0) drop();
    });
    this.#stopWaiting = () => {
      timers.forEach(clearTimeout);
      stopListening();
    };
  }

  #dropFormer(): void {
    this.#stopWaiting();
    for (const layer of this.#former.splice(0)) this.#viewer.imageryLayers.remove(layer, true);
  }
}
