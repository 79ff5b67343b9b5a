import type { Box } from '../../../../contract/geo.ts';
import { WEATHER_IMAGE_SIZES } from '../../../../contract/weather.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { createWeatherShellSurface, SHELL_HEIGHTS_M, type ShellSurface } from '../shellSurface.ts';
import { viewBounds } from '../weatherView.ts';
import { chooseDetailWindow, windowWithin } from './detailWindow.ts';
import { BackgroundJob, FrameLoader, Prefetcher } from './frameLoader.ts';
import { toRectangle } from './frameProviders.ts';
import { DEFAULT_ALPHA, type FrameId, isSameFrame, type RendererOptions, type WeatherRenderer } from './renderer.ts';
import { createShellImageCache, fitTextureSize, imageKey } from './shellImageCache.ts';
import { boundsKey } from './weatherSource.ts';

/** Shows frames on a shell above 3D tiles: the whole frame, and for radar a sharper window where the camera looks. */
export function createShellWeatherRenderer(options: RendererOptions): WeatherRenderer {
  const { viewer, getHost, timeoutMs, fetchImpl } = options;
  const loader = new FrameLoader(options);
  const prefetcher = new Prefetcher(timeoutMs);
  const detailJob = new BackgroundJob(timeoutMs);
  const images = createShellImageCache(() => [shown && imageKey(shown.frame), detail?.key], fetchImpl);
  let shown: { frame: FrameId; surface: ShellSurface } | null = null;
  /** Where detail is wanted, and the detail on show, which may still be that of the frame before. */
  let box: Box | null = null;
  let detail: { key: string; box: Box } | null = null;
  let stopFollowingCamera: (() => void) | null = null;
  let alpha = DEFAULT_ALPHA;
  let hidden = false;

  const isOff = () => hidden || getHost().kind === 'none';
  const fitsSurface = ({ snapshot }: FrameId) =>
    shown?.frame.snapshot.product === snapshot.product &&
    boundsKey(shown.frame.snapshot.bounds) === boundsKey(snapshot.bounds);

  async function prepare(frame: FrameId, signal: AbortSignal): Promise<() => void> {
    const image = await images.load(frame, null, signal);
    const surface = shown && fitsSurface(frame) ? shown.surface : await buildSurface(frame, image, signal);
    return () => {
      surface.setImage(image);
      commit(frame, surface);
    };
  }

  function buildSurface({ snapshot }: FrameId, image: HTMLCanvasElement, signal: AbortSignal): Promise<ShellSurface> {
    signal.throwIfAborted();
    return new Promise((resolve) => {
      const [rectangle, height] = [toRectangle(snapshot.bounds), SHELL_HEIGHTS_M[snapshot.product]];
      const surface = createWeatherShellSurface({ viewer, rectangle, height, onSettled: () => resolve(surface) });
      surface.setAlpha(0);
      surface.setImage(image);
      signal.addEventListener('abort', surface.destroy);
    });
  }

  function commit(frame: FrameId, surface: ShellSurface): void {
    // Old detail may bridge one change of frame, but not two.
    const isOutdated =
      shown && detail && detail.key !== imageKey(shown.frame, box) && detail.key !== imageKey(frame, box);
    if (isOutdated) dropDetail();
    if (shown?.surface !== surface) {
      shown?.surface.destroy();
      [box, detail] = [null, null];
    }
    shown = { frame, surface };
    surface.setAlpha(alpha);
    stopFollowingCamera ??= listenToScene(viewer.camera.moveEnd, 'weather detail', refreshDetail);
    rehome();
  }

  function refreshDetail(): void {
    if (!shown) return;
    const { frame, surface } = shown;
    const { product, bounds } = frame.snapshot;
    // Of the others the server has no more detail than the whole image shows.
    const wanted = product === 'radar' ? chooseDetailWindow(viewBounds(viewer), bounds, box) : null;
    box = wanted;
    if (detail && detail.box !== wanted) dropDetail();
    const key = imageKey(frame, wanted);
    if (!wanted || isOff() || detail?.key === key) detailJob.cancel();
    else if (detailJob.key !== key) {
      const load = async (signal: AbortSignal) => {
        surface.setDetail(await images.load(frame, wanted, signal), windowWithin(wanted, bounds));
        detail = { key, box: wanted };
      };
      void detailJob.run(key, load).then((hasSucceeded) => hasSucceeded === false && dropDetail());
    }
  }

  function dropDetail(): void {
    detail = null;
    shown?.surface.setDetail(null);
  }

  function stopLoading(): void {
    prefetcher.cancel();
    detailJob.cancel();
    loader.abandon();
  }

  function rehome(): boolean {
    if (getHost().kind === 'none') stopLoading();
    refreshDetail();
    return shown?.surface.setShow(!isOff()) ?? false;
  }

  return {
    async setFrame(snapshot, time, { signal, infrared = 'filtered' } = {}) {
      signal?.throwIfAborted();
      prefetcher.cancel();
      rehome();
      if (getHost().kind === 'none') return false;
      const frame = { snapshot, time, infrared };
      const joined = loader.join(frame, signal);
      if (joined) return joined;
      loader.abandon();
      return isSameFrame(shown?.frame, frame) || loader.load(frame, signal, (signal) => prepare(frame, signal));
    },
    async prefetch(snapshot, time, { infrared = 'filtered' } = {}) {
      const frame = { snapshot, time, infrared };
      if (
        isOff() ||
        loader.frame ||
        shown?.frame.snapshot.product !== snapshot.product ||
        !snapshot.times.includes(time)
      )
        return false;
      const boxes = box && fitsSurface(frame) ? [box, null] : [null];
      return prefetcher.fetch(imageKey(frame, boxes[0]), (signal) =>
        Promise.all(boxes.map((box) => images.load(frame, box, signal))),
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
      shown?.surface.setAlpha(alpha);
    },
    clear() {
      stopLoading();
      prefetcher.reset();
      images.clear();
      stopFollowingCamera?.();
      shown?.surface.destroy();
      [shown, box, detail, stopFollowingCamera, hidden, loader.error, loader.loadMs] = [
        null,
        null,
        null,
        null,
        false,
        null,
        null,
      ];
    },
    getDiagnostics() {
      const product = shown?.frame.snapshot.product ?? null;
      const shell = shown?.surface.getDiagnostics();
      const isFresh = shown !== null && detail?.key === imageKey(shown.frame, box);
      const ready = Boolean(isFresh && shell?.show && shell.detail.uploaded && shell.detail.window);
      return {
        host: 'shell',
        ...loader.describe(shown?.frame, hidden),
        imageryCount: shown ? 1 : 0,
        cache: { ...images.getDiagnostics(), prefetching: prefetcher.key !== null },
        imageSize: product && fitTextureSize(WEATHER_IMAGE_SIZES[product]),
        shell: shell ? { ...shell, detail: { bbox: box, enabled: box !== null, ready } } : null,
      };
    },
  };
}
