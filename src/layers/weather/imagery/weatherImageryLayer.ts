/*
 * Shows one kind of observed weather on the globe, through a renderer that draws it and a clock
 * that other layers can share. An update fetches the manifest of frame times and then refreshes
 * the clock: in latest mode the layer shows the newest frame itself, in history mode the clock
 * calls back with a time. Both ways load the picture through the same function. Updates do nothing
 * until the layer is enabled, and disabling drops the manifest and the errors but keeps the chosen
 * parameters.
 */
import { messageOf } from '../../../../contract/messageOf.ts';
import type { WeatherManifest } from '../../../../contract/weather.ts';
import { type ImageryHost, imageryHostError } from '../../../app/mapStacks/imageryHost.ts';
import type { DataLayer, LayerParams } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import { reducedMotionQuery } from '../../../lib/reducedMotion.ts';
import { flyToWeather, LayerLinks } from '../layerLinks.ts';
import { formatWeatherTime, noFrameText } from '../weatherCard.ts';
import { createWeatherClock, type WeatherClock, type WeatherProduct } from '../weatherClock.ts';
import { mapCentre } from '../weatherView.ts';
import { isCloudProduct } from './frameDownload.ts';
import { toRectangle } from './frameProviders.ts';
import { type ImageryParams, imageryRowControls, isOutsideCoverage } from './imageryCard.ts';
import { PRODUCT_TRAITS } from './productTexts.ts';
import type { WeatherRenderer } from './renderer.ts';
import { createWeatherRendering } from './rendererChoice.ts';
import type { WeatherSource } from './weatherSource.ts';

const KINDS = {
  'weather-radar': { name: 'Rain radar', icon: '◉', updateInterval: 120_000, product: 'radar' },
  'weather-satellite': { name: 'Satellite clouds', icon: '☁', updateInterval: 120_000, product: 'clouds-regional' },
  'weather-lightning': { name: 'Lightning density', icon: 'ϟ', updateInterval: 600_000, product: 'lightning' },
} as const;

const LIGHT_ALPHA = 0.4;

export interface WeatherImageryLayerOptions extends Pick<LayerServices, 'navigation'> {
  id?: keyof typeof KINDS;
  source: Pick<WeatherSource, 'getSnapshot'>;
  /** Without the shared one, the layer plays its history by itself. */
  clock?: WeatherClock;
  createRendering?: typeof createWeatherRendering;
  now?: () => number;
}

const isPageHidden = () => globalThis.document?.hidden === true;

/** Radar, clouds or lightning: lists its frames on the weather clock, and shows the one that the clock selects. */
export function createWeatherImageryLayer({
  id = 'weather-radar',
  source,
  navigation,
  clock = createWeatherClock(),
  createRendering = createWeatherRendering,
  now = () => Date.now(),
}: WeatherImageryLayerOptions) {
  // The product is split off because it is only the starting value: the cloud layer can change it
  // later, so the current one is read from the parameters.
  const { product, ...descriptor } = KINDS[id];
  const params: ImageryParams = { product, opacity: 'strong', infrared: 'filtered' };
  const links = new LayerLinks();
  // Two separate requests, so that a change of map can cancel the picture without losing a
  // manifest that is still loading.
  const manifestRequest = new NewestRequest();
  const frameRequest = new NewestRequest();
  /** All that the layer holds while it is on. */
  let on: { viewer: GlobeViewer; renderer: WeatherRenderer; lifetime: Lifetime; host: ImageryHost } | null = null;
  // A failed update leaves the old manifest in place, so its frames can still be shown.
  let manifest: WeatherManifest | null = null;
  /** Kept apart, so that a frame that plays doesn't hide that the feed is down. */
  let feedError: string | null = null;
  let frameError: string | null = null;
  let motion: MediaQueryList | undefined;

  const traits = () => PRODUCT_TRAITS[params.product];
  const isLatest = () => clock.getState().mode === 'latest';
  // Read from the renderer and not from the manifest or the clock, so it tells what was really
  // drawn while another frame is still loading.
  const shownTime = () => on?.renderer.getDiagnostics().time ?? null;
  const isLoading = () => manifestRequest.isRunning || frameRequest.isRunning;
  // With a limit of 30 minutes and a newest frame of 12:00, 12:30 still counts as on time and
  // anything later as delayed.
  const isDelayed = () => manifest !== null && now() - Date.parse(manifest.latest) > traits().delayedAfterMin * 60_000;
  const errorText = () => feedError ?? frameError ?? on?.renderer.getDiagnostics().error ?? null;
  const withRetained = (problem: string) => (shownTime() ? `${problem}; previous observation retained` : problem);
  const applyOpacity = () => on?.renderer.setAlpha(params.opacity === 'light' ? LIGHT_ALPHA : traits().strongAlpha);

  // The clock reads manifest and traits through these functions at each call, so a change of
  // product needs no new registration.
  const timelineProduct: WeatherProduct = {
    id,
    get maxGapMs() {
      return traits().historyWindowMs;
    },
    getTimes: () => manifest?.times ?? [],
    getShownTime: shownTime,
    isSuspended: () => on?.host.kind === 'none' || isPageHidden() || Boolean(motion?.matches),
    async apply(time, { signal }) {
      if (time) return showFrame(time, signal);
      // No time means that this product has no frame for the moment. The running load is cancelled
      // first, or it could bring its picture back after the hiding.
      frameRequest.cancel();
      frameError = null; // it told of another moment
      on?.renderer.setHidden(true);
      links.notify();
      return true;
    },
  };

  async function showFrame(time: string, caller?: AbortSignal): Promise<boolean> {
    // Must come before the checks and the new request: it brings the host up to date, and it
    // cancels the frame request when the map has changed.
    noticeHost();
    // A hidden page draws nothing, so no frame would get ready. The wanted one loads when the page is back.
    if (!on || on.host.kind === 'none' || isPageHidden() || !manifest?.times.includes(time)) return false;
    const { renderer } = on;
    const { signal, finish } = frameRequest.start(caller);
    links.notify();
    // Three outcomes are kept apart: true is shown, false means that the renderer has no such
    // frame, and null stands for a rejected promise. The last two give different error texts.
    const isShown = await renderer.setFrame(manifest, time, { signal, infrared: params.infrared }).catch(() => null);
    finish();
    // A cancelled load touches neither the error nor the visibility, since these now belong to
    // whatever cancelled it.
    if (signal.aborted) return false;
    if (isShown) {
      // Unhidden only once the new frame is in place, or the picture of an earlier moment would
      // flash up.
      renderer.setHidden(false);
      prefetchAfter(time);
    }
    frameError = isShown ? null : withRetained(isShown === false ? 'Frame unavailable' : 'Weather imagery unavailable');
    links.notify();
    if (isLatest()) void clock.refresh();
    return isShown === true;
  }

  function prefetchAfter(time: string): void {
    if (!manifest || !clock.getState().playing || timelineProduct.isSuspended()) return;
    // Playback wraps around: of three frames, the last one has index 2, nothing is at 3, and so
    // the first is fetched. With a single frame the next equals the current one and nothing is
    // fetched.
    const next = manifest.times[manifest.times.indexOf(time) + 1] ?? manifest.times[0]!;
    if (next !== time) void on?.renderer.prefetch(manifest, next, { infrared: params.infrared });
  }

  /** In history mode the clock tells every product what to show; in latest mode each sees to it itself. */
  async function showWantedFrame(signal?: AbortSignal): Promise<void> {
    // Waited for first, because in history mode this is the step that shows the frame. Manifest,
    // mode and signal are read afterwards, as each may have changed meanwhile.
    await clock.refresh();
    if (manifest && isLatest() && !signal?.aborted) await showFrame(manifest.latest, signal);
  }

  /** Whether the map has changed under the imagery since the last look. */
  function noticeHost(): boolean {
    const host = on && links.imageryHost(on.viewer);
    // Compares the collections and not the hosts, because without a shell the lookup builds a new
    // host object at each call.
    if (!on || !host || host.collection === on.host.collection) return false;
    on.host = host;
    frameRequest.cancel();
    on.renderer.rehome();
    return true;
  }

  function rehome(): void {
    // The listener is told even when the map is the same, because the row controls also depend on
    // the map centre, which a camera move changes.
    if (noticeHost()) void showWantedFrame();
    links.notify();
  }

  // Resolves to true after a failure too, which is reported through the feed error. False means
  // that the layer is off or the request was cancelled.
  async function update(caller?: AbortSignal | null): Promise<boolean> {
    if (!on) return false;
    const { signal, finish } = manifestRequest.start(caller);
    links.notify();
    try {
      const answer = await source.getSnapshot({ product: params.product, signal });
      // An answer that arrives after cancelling must not become the manifest, as it may belong to
      // the product chosen before.
      signal.throwIfAborted();
      if (answer.unavailable) throw new Error(withRetained('Weather source unavailable'));
      [manifest, feedError] = [answer, null];
      await showWantedFrame(signal);
    } catch (error) {
      if (!signal.aborted) feedError = messageOf(error) || 'Weather unavailable';
    }
    finish();
    links.notify();
    return !signal.aborted;
  }

  /** Null unless the moment that the clock shows has no picture of this product. */
  function describeMissingFrame(): string | null {
    const { target } = clock.getState();
    if (!manifest || !target || clock.selectFor(id, target) !== null) return null;
    return noFrameText(traits().historyWindowMs / 60_000, formatWeatherTime(target));
  }

  function forgetFrames(): void {
    // Both requests are cancelled before the state is cleared, so that a late answer finds its
    // signal aborted and writes nothing back.
    manifestRequest.cancel();
    frameRequest.cancel();
    on?.renderer.clear();
    [manifest, feedError, frameError] = [null, null, null];
  }

  function disable(): void {
    // Has to run while the layer still holds its renderer, which it clears.
    forgetFrames();
    on?.lifetime.destroy();
    on = null;
  }

  function setCloudParams({ product, infrared }: LayerParams): void {
    // Worked out before the assignment below, after which the two values would be equal.
    const hasNewMode = (infrared === 'filtered' || infrared === 'full') && infrared !== params.infrared;
    if (hasNewMode) params.infrared = infrared;
    if ((product === 'clouds' || product === 'clouds-regional') && product !== params.product) {
      // Another product has other frames, so everything is dropped and the manifest is fetched
      // anew. A new infrared mode alone keeps the manifest and only loads the picture again.
      params.product = product;
      forgetFrames();
      void clock.refresh();
      links.refresh(id, update);
    } else if (hasNewMode && on) void showWantedFrame();
  }

  function flyToCoverage(viewer: GlobeViewer, { bounds }: WeatherManifest): void {
    flyToWeather(navigation, (duration) =>
      viewer.camera.flyTo({ destination: toRectangle(traits().coveredArea ?? bounds), duration }),
    );
  }

  return {
    id,
    ...descriptor,
    source: 'NOAA nowCOAST · OBSERVED',

    enable(viewer) {
      // Enabling twice would otherwise leave the first set of listeners and clock registration
      // behind.
      disable();
      // Looks the host up at each call, so the renderer also finds a map that the shell supplies
      // after enabling.
      const getHost = () => links.imageryHost(viewer);
      const renderer = createRendering({ viewer, getHost, onChange: links.notify });
      const lifetime = new Lifetime();
      on = { viewer, renderer, lifetime, host: getHost() };
      motion = reducedMotionQuery();
      applyOpacity();
      lifetime.add(listenToScene(viewer.camera.moveEnd, id, rehome));
      lifetime.add(listenToScene(viewer.camera.moveEnd, id, () => links.dataManager?.refreshLayerStats()));
      lifetime.listen(globalThis.window, 'zlm:map-stack-changed', rehome);
      // Frames are refused while the page is hidden, so the wanted one is asked for again when the
      // visibility changes.
      lifetime.listen(globalThis.document, 'visibilitychange', () => void showWantedFrame());
      // Reduced motion suspends this product, so the clock has to look again when the setting
      // changes.
      lifetime.listen(motion, 'change', clock.refresh);
      lifetime.add(clock.register(timelineProduct));
      lifetime.add(
        clock.subscribe(({ playing }) => {
          if (!playing || timelineProduct.isSuspended()) renderer.cancelPrefetch();
          links.notify();
        }),
      );
    },
    update: (_viewer, { signal }) => update(signal),
    disable,
    destroy: disable,

    attachDataManager(manager) {
      links.dataManager = manager;
    },
    attachShellServices(services) {
      links.shell = services;
      // The services may come after enabling, and with them a different map than the plain globe
      // used until then.
      rehome();
    },
    setParams(given: LayerParams) {
      const { opacity, focus, play, latest, step } = given;
      if (opacity === 'light' || opacity === 'strong') params.opacity = opacity;
      applyOpacity();
      // Runs before the focus check: a change of cloud product clears the manifest, so a focus in
      // the same call has no bounds to fly to.
      if (isCloudProduct(params.product)) setCloudParams(given);
      if (on && manifest && focus === true) flyToCoverage(on.viewer, manifest);
      if (on && play === true) void clock.togglePlay();
      if (on && latest === true) void clock.latest();
      if (on && typeof step === 'number') void clock.step(step);
      links.notify();
    },
    getParams(): LayerParams {
      const { product, opacity } = params;
      // Infrared is given only for clouds, and radar leaves out its product, which can't change.
      if (isCloudProduct(product)) return { ...params };
      return product === 'radar' ? { opacity } : { product, opacity };
    },

    getStats() {
      const observedAt = shownTime();
      const error = errorText();
      // After a failure "empty" would read as if all were well.
      const noFrame = !error && describeMissingFrame();
      // When both messages apply, the one about the missing frame wins, because it is spread last.
      const isElsewhere = !error && isOutsideCoverage({ ...params, manifest, centre: on && mapCentre(on.viewer) });
      return {
        count: observedAt ? 1 : 0,
        countLabel: isLatest() ? 'Observed' : 'History',
        lastUpdate: observedAt ? Date.parse(observedAt) : null,
        loading: isLoading(),
        error,
        ...(isElsewhere && { status: 'empty', statusMessage: `Map center outside coverage · ${traits().coverage}` }),
        ...(noFrame && { status: 'empty', statusMessage: noFrame }),
        stale: Boolean(manifest?.stale) || isDelayed(),
        source: 'NOAA nowCOAST',
        observedAt,
      };
    },
    getRowControls() {
      const { target } = clock.getState();
      return imageryRowControls({
        ...params,
        manifest,
        target,
        shownTime: shownTime(),
        noFrame: describeMissingFrame(),
        loading: isLoading(),
        delayed: isDelayed(),
        error: errorText(),
        hostError: on && imageryHostError(on.host),
        centre: on && mapCentre(on.viewer),
        reducedMotion: motion?.matches ?? false,
        nowMs: now(),
      });
    },
    setRowControlsListener: links.setRowControlsListener,
    getDiagnostics() {
      const { mode, target, playing } = clock.getState();
      const historyFrames = manifest?.times.length ?? 0;
      return {
        ...on?.renderer.getDiagnostics(),
        playing,
        followLatest: !target,
        clock: { mode, target, playing },
        historyFrames,
      };
    },
  } satisfies DataLayer & { getDiagnostics: unknown };
}
