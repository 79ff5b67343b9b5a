import {
  ImageryLayer,
  type ImageryLayerCollection,
  type ImageryProvider,
  type TileProviderError,
} from '@cesium/engine';
import { governorRequestRender } from '../../../app/renderGovernor.ts';
import { LiveSourceError } from '../../../app/sources/liveSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { limitImageryRequests } from '../../../engine/tileRequests.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { discardImageryLayer, IMAGERY_PRIORITIES, orderImageryLayers } from '../imageryOrder.ts';
import { applyCloudFilter } from './frameDownload.ts';
import type { FrameId } from './renderer.ts';

const MAX_RETRIES = 3;
/** Longer than for map tiles: for the first tile the server fetches the whole frame, which may take it 25 s. */
const TILE_TIMEOUT_MS = 30_000;
/** The base map may load for much longer, so a pause in this frame's own tiles counts as done too. */
const QUIET_MS = 200;

/** One frame as an imagery layer. It loads at alpha 0, and knows when all its tiles in view have come. */
export class DrapedFrame {
  readonly id: FrameId;
  readonly layer: ImageryLayer;
  collection: ImageryLayerCollection | null = null;
  pending = 0;
  loaded = 0;
  onTileLoaded = () => {};
  /** Tiles that the engine wants and will ask for again: it held them back, or their first try failed. */
  readonly deferred = new Set<string>();
  readonly #lifetime = new Lifetime();
  readonly #retries = new Map<string, number>();
  #lastActivity = performance.now();
  #hasFailed = false;

  constructor(id: FrameId, createProvider: (closed: AbortSignal) => ImageryProvider, onTileFailure: () => void) {
    this.id = id;
    const provider = createProvider(this.#lifetime.signal);
    this.#watchRequests(provider);
    limitImageryRequests(provider, TILE_TIMEOUT_MS);
    const onError = (failure: TileProviderError) => {
      const key = [failure.level, failure.x, failure.y].join('/');
      const retries = (this.#retries.get(key) ?? 0) + 1;
      this.#retries.set(key, retries);
      const status = failure.error instanceof LiveSourceError ? failure.error.status : null;
      failure.retry = (status === 429 || status === 503) && retries <= MAX_RETRIES;
      if (failure.retry || this.#lifetime.destroyed) return;
      this.#hasFailed = true;
      onTileFailure();
    };
    provider.errorEvent.addEventListener(onError);
    this.layer = new ImageryLayer(provider, { alpha: 0 });
    this.#lifetime.add(() => discardImageryLayer(this.collection, this.layer));
  }

  moveTo(collection: ImageryLayerCollection | null): void {
    this.collection?.remove(this.layer, false);
    this.collection = collection;
    if (collection) orderImageryLayers(collection, this.layer, IMAGERY_PRIORITIES[this.id.snapshot.product]);
  }

  /** Fulfilled after two quiet renders in a row; rejected when a tile fails. Never settles once the frame is closed. */
  untilLoaded({ scene, camera }: GlobeViewer): Promise<void> {
    const waiting = new Lifetime();
    const stop = this.#lifetime.add(() => waiting.destroy());
    let quietRenders = 0;
    const afterMove = () => {
      this.deferred.clear();
      quietRenders = 0;
      this.#noteActivity();
    };
    const loading = new Promise<void>((resolve, reject) => {
      const afterRender = () => {
        if (this.#hasFailed) return reject(new Error('A weather tile failed'));
        const hasPaused =
          this.loaded > 0 && this.deferred.size === 0 && performance.now() - this.#lastActivity >= QUIET_MS;
        quietRenders = this.pending === 0 && (scene.globe.tilesLoaded || hasPaused) ? quietRenders + 1 : 0;
        if (quietRenders === 2) resolve();
        else if (this.pending === 0) governorRequestRender('weather tiles');
      };
      waiting.add(listenToScene(camera.moveEnd, 'weather frame', afterMove));
      waiting.add(listenToScene(scene.postRender, 'weather frame', afterRender));
    });
    this.#noteActivity();
    return loading.finally(stop);
  }

  close(): void {
    this.#lifetime.destroy();
  }

  #watchRequests(provider: ImageryProvider): void {
    const requestImage = provider.requestImage.bind(provider);
    provider.requestImage = (x, y, level, request) => {
      if (this.#lifetime.destroyed) return undefined;
      const key = [level, x, y].join('/');
      const tile = requestImage(x, y, level, request);
      if (!tile) {
        this.deferred.add(key);
        this.#lastActivity = performance.now();
        return undefined;
      }
      this.deferred.delete(key);
      this.pending++;
      return tile
        .then((image) => {
          this.#retries.delete(key);
          this.loaded++;
          this.onTileLoaded();
          if (this.id.snapshot.product !== 'clouds-regional' || this.id.infrared === 'full') return image;
          // The engine decodes bitmaps upside down, but takes canvases the right way up.
          return applyCloudFilter(image, 'filtered', { flipY: image instanceof ImageBitmap });
        })
        .catch((error: unknown) => {
          this.deferred.add(key);
          throw error;
        })
        .finally(() => {
          this.pending--;
          this.#noteActivity();
        });
    };
  }

  #noteActivity(): void {
    this.#lastActivity = performance.now();
    if (!this.#lifetime.destroyed) governorRequestRender('weather tiles');
  }
}
