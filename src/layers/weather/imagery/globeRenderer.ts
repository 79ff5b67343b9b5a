import type { Box } from '../../../../contract/geo.ts';
import {
  overlapOf,
  WEATHER_IMAGE_SIZES,
  type WeatherManifest,
  weatherTileBounds,
} from '../../../../contract/weather.ts';
import { governorRequestRender } from '../../../app/renderGovernor.ts';
import { readBoundedBody } from '../../../app/sources/boundedReaders.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { RecentMap } from '../../../lib/recentMap.ts';
import { assignChanged } from '../../../lib/reconcile.ts';
import { fetchWeather } from '../weatherRequests.ts';
import { viewBounds } from '../weatherView.ts';
import { DrapedFrame } from './drapedFrame.ts';
import { fetchWeatherFrameImage, type InfraredMode } from './frameDownload.ts';
import { FrameLoader, Prefetcher } from './frameLoader.ts';
import { createMosaicImageryProvider, createTileProvider, TILE_SIZE, tileUrl } from './frameProviders.ts';
import { DEFAULT_ALPHA, type FrameId, isSameFrame, type RendererOptions, type WeatherRenderer } from './renderer.ts';
import { weatherTileUrlTemplate } from './weatherSource.ts';

const MAX_MOSAICS = 6;
const MAX_MOSAIC_BYTES = 4 * 1024 ** 2;
const MAX_TILE_BYTES = MAX_MOSAIC_BYTES + 64 * 1024;
const MAX_PREFETCHED_TILES = 8;

/** Drapes frames on the globe. The next one loads unseen, and then takes the place of the last. */
export function createGlobeWeatherRenderer(options: RendererOptions): WeatherRenderer {
  const { viewer, getHost, onChange, timeoutMs, fetchImpl } = options;
  const loader = new FrameLoader(options);
  const prefetcher = new Prefetcher(timeoutMs);
  const mosaics = new RecentMap<string, HTMLCanvasElement>(MAX_MOSAICS);
  const retiring = new Set<DrapedFrame>();
  let shown: DrapedFrame | null = null;
  let coming: DrapedFrame | null = null;
  let alpha = DEFAULT_ALPHA;
  let hidden = false;

  /** The global clouds come as one picture, since tiles of it would each have their own contrast. */
  async function loadMosaic(time: string, mode: InfraredMode, signal: AbortSignal): Promise<HTMLCanvasElement> {
    const key = `${time}|${mode}`;
    const request = { signal, mode, size: WEATHER_IMAGE_SIZES.clouds, maxBytes: MAX_MOSAIC_BYTES, fetchImpl };
    const texture = mosaics.get(key) ?? (await fetchWeatherFrameImage('clouds', time, request)).texture;
    mosaics.set(key, texture);
    return texture;
  }

  async function prepare(id: FrameId, signal: AbortSignal): Promise<() => void> {
    const { snapshot, time, infrared } = id;
    const mosaic = snapshot.product === 'clouds' ? await loadMosaic(time, infrared, signal) : null;
    if (retiring.size > 0) await nextRender();
    signal.throwIfAborted();
    const createProvider = (closed: AbortSignal) =>
      mosaic ? createMosaicImageryProvider(snapshot, mosaic) : createTileProvider(snapshot, time, closed);
    const frame = new DrapedFrame(id, createProvider, () => {
      loader.error = 'Some weather tiles unavailable';
      onChange();
    });
    frame.onTileLoaded = () => {
      if (coming === frame) loader.noteProgress();
    };
    coming = frame;
    signal.addEventListener('abort', () => {
      frame.close();
      coming = null;
    });
    frame.moveTo(getHost().collection);
    // Of a frame that lies elsewhere the engine wants no tiles, so it has nothing to wait for.
    if (areasInView(snapshot.bounds, viewBounds(viewer)).length > 0) await frame.untilLoaded(viewer);
    return () => commit(frame);
  }

  function commit(frame: DrapedFrame): void {
    if (shown) {
      // At one stroke: two translucent frames drawn together would flash.
      shown.layer.alpha = 0;
      retiring.add(shown);
      void nextRender().then(closeRetiring);
    }
    [shown, coming] = [frame, null];
    rehome();
  }

  function nextRender(): Promise<void> {
    governorRequestRender('weather frame');
    return new Promise((resolve) => {
      const stop = listenToScene(viewer.scene.postRender, 'weather frame', () => {
        stop();
        resolve();
      });
    });
  }

  function closeRetiring(): void {
    for (const frame of retiring) frame.close();
    retiring.clear();
    governorRequestRender('weather frame: retired');
  }

  function stopLoading(): void {
    prefetcher.cancel();
    loader.abandon();
    closeRetiring();
  }

  function rehome(): boolean {
    const { collection } = getHost();
    if (!collection || [shown, coming].some((frame) => frame && frame.collection !== collection)) stopLoading();
    if (!shown) return false;
    const { layer } = shown;
    const show = !hidden && collection !== null;
    const hasMoved = shown.collection !== collection;
    if (!hasMoved && layer.show === show && layer.alpha === alpha) return false;
    assignChanged(layer, { show, alpha });
    if (hasMoved) shown.moveTo(collection);
    governorRequestRender('weather imagery');
    return true;
  }

  function prefetchTile(url: string, signal: AbortSignal) {
    return fetchWeather(url, { label: 'Weather', signal, fetchImpl }, (response) =>
      readBoundedBody(response, MAX_TILE_BYTES, signal),
    );
  }

  return {
    async setFrame(snapshot, time, { signal, infrared = 'filtered' } = {}) {
      signal?.throwIfAborted();
      prefetcher.cancel();
      rehome();
      loader.abandon();
      if (getHost().kind === 'none') return false;
      const id = { snapshot, time, infrared };
      return isSameFrame(shown?.id, id) || loader.load(id, signal, (signal) => prepare(id, signal));
    },
    async prefetch(snapshot, time, { infrared = 'filtered' } = {}) {
      if (hidden || loader.frame || getHost().kind === 'none' || !snapshot.times.includes(time)) return false;
      if (snapshot.product === 'clouds')
        return prefetcher.fetch(`${time}|${infrared}`, (signal) => loadMosaic(time, infrared, signal));
      const urls = coarseTileUrls(snapshot, time, viewBounds(viewer));
      return (
        urls.length > 0 &&
        prefetcher.fetch(urls.join('|'), (signal) => Promise.all(urls.map((url) => prefetchTile(url, signal))))
      );
    },
    cancelPrefetch: () => prefetcher.cancel(),
    rehome,
    setHidden(value) {
      hidden = value;
      if (hidden) stopLoading();
      rehome();
    },
    setAlpha(value) {
      alpha = value;
      if (shown) rehome();
    },
    clear() {
      stopLoading();
      prefetcher.reset();
      mosaics.clear();
      shown?.close();
      [shown, hidden, loader.error, loader.loadMs] = [null, false, null, null];
    },
    getDiagnostics: () => ({
      host: 'globe',
      ...loader.describe(shown?.id, hidden),
      imageryCount: Number(shown !== null) + Number(coming !== null) + retiring.size,
      cache: { mosaics: mosaics.size, prefetching: prefetcher.key !== null },
      pendingTiles: coming?.pending ?? 0,
      deferredTiles: coming?.deferred.size ?? 0,
      loadedTiles: (coming ?? shown)?.loaded ?? 0,
    }),
  };
}

function areasInView(bounds: Box, view: Box | null): Box[] {
  const sides =
    view && view.west > view.east
      ? [
          { ...view, east: 180 },
          { ...view, west: -180 },
        ]
      : [view ?? bounds];
  return sides.flatMap((side) => overlapOf(side, bounds) ?? []);
}

/** The tiles of levels 0 and 1 that are in view. Asking for them makes the server fetch the whole frame. */
function coarseTileUrls({ product, bounds }: WeatherManifest, time: string, view: Box | null): string[] {
  const areas = areasInView(bounds, view);
  const template = weatherTileUrlTemplate(product, time, { size: TILE_SIZE });
  const urls: string[] = [];
  for (const z of [0, 1]) {
    for (let index = 0; index < 2 * 4 ** z; index++) {
      const [x, y] = [index % 2 ** (z + 1), index >> (z + 1)];
      if (!areas.some((area) => overlapOf(area, weatherTileBounds(z, x, y)))) continue;
      urls.push(tileUrl(template, z, x, y));
    }
  }
  return urls.slice(0, MAX_PREFETCHED_TILES);
}
