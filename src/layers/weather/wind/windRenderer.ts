import { messageOf } from '../../../../contract/messageOf.ts';
import type { ImageryHost } from '../../../app/mapStacks/imageryHost.ts';
import { governorRequestRender } from '../../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { reducedMotionQuery } from '../../../lib/reducedMotion.ts';
import { STREAMLINE_COUNT, STREAMLINE_COUNT_NARROW } from './traceStreamlines.ts';
import { isSameWindField, toWindField, type WindField, type WindOverlay, type WindSnapshot } from './windField.ts';
import { createWindFieldImage, fieldFade, type WindFieldImage } from './windFieldImage.ts';
import { WindParticles } from './windParticles.ts';
import { createWindReliefShading } from './windRelief.ts';
import { createWindStreamlines, streamlineFade } from './windStreamlines.ts';

export interface WindRendererOptions {
  viewer: GlobeViewer;
  getHost(): ImageryHost;
  /**
   * The streamlines became ready, the camera came too low for them or no longer is, the map changed under the colours, or
   * the wish for motion changed.
   */
  onStatusChange(): void;
  createGpuRendering?: typeof createWindStreamlines;
}

export type WindRenderer = ReturnType<typeof createWindRenderer>;

/** About 31 frames a second are enough for a slow pulse. */
const MIN_FRAME_S = 0.032;
const NARROW_PX = 700;

/** Draws one forecast: streamlines or else particles, a colour field if one is chosen, and a shade on the globe. */
export function createWindRenderer({
  viewer,
  getHost,
  onStatusChange,
  createGpuRendering = createWindStreamlines,
}: WindRendererOptions) {
  const { scene, camera } = viewer;
  const lifetime = new Lifetime();
  const motion = reducedMotionQuery();
  const streamlines = createGpuRendering(viewer);
  const relief = createWindReliefShading(viewer);
  let forecast: { snapshot: WindSnapshot; field: WindField } | null = null;
  /** Only while the streamlines can't be built. */
  let particles: WindParticles | null = null;
  let image: WindFieldImage | null = null;
  let imageHost: ImageryHost | null = null;
  let overlay: WindOverlay = 'none';
  let paused = false;
  let builtCount = 0;
  let wasReady = false;
  let isTooLow = false;
  let isFlowInView = false;
  let isFramePending = false;
  let lastFrameMs: number | null = null;
  let seconds = 0;
  let hasWarned = false;

  const isStill = () => paused || Boolean(motion?.matches);
  const isMoving = () => forecast !== null && isFlowInView && !isStill() && !document.hidden;
  const wantedCount = () =>
    (scene.canvas.clientWidth || NARROW_PX) < NARROW_PX ? STREAMLINE_COUNT_NARROW : STREAMLINE_COUNT;

  function buildFlow(field: WindField): void {
    particles?.destroy();
    [builtCount, seconds, wasReady] = [wantedCount(), 0, false];
    particles = streamlines.setField(field, builtCount) ? null : new WindParticles(viewer);
  }

  function buildImage(): void {
    image?.destroy();
    imageHost = getHost();
    image = forecast && overlay !== 'none' ? createWindFieldImage(viewer, imageHost, forecast.snapshot, overlay) : null;
    fadeImage(true);
  }

  function fadeImage(isAtRest: boolean): void {
    image?.setFade(particles ? 1 : fieldFade(camera.positionCartographic.height), isAtRest);
  }

  function drawParticles(step: number): void {
    if (forecast)
      particles?.draw({ field: forecast.field, seconds: step, isStill: isStill(), colorsBySpeed: overlay === 'none' });
  }

  function beforeRender(): void {
    if (!forecast) return;
    if (builtCount !== wantedCount()) buildFlow(forecast.field);
    fadeImage(false);
    isFlowInView = particles !== null || streamlines.updateVisibility(camera);
    if (isStill() && particles?.isOutdated) drawParticles(0);
    scheduleFrame();
    const isLow = !particles && streamlineFade(camera.positionCartographic.height) < 0.5;
    if (wasReady !== streamlines.isReady() || isTooLow !== isLow) {
      [wasReady, isTooLow] = [streamlines.isReady(), isLow];
      onStatusChange();
    }
    // The engine takes in finished lines only while it draws.
    if (!wasReady) governorRequestRender('wind: preparing');
  }

  function scheduleFrame(): void {
    if (!isMoving()) lastFrameMs = null;
    else if (!isFramePending) isFramePending = lifetime.frame(animate) !== null;
  }

  function animate(nowMs: number): void {
    isFramePending = false;
    const step = lastFrameMs === null ? 1 / 60 : (nowMs - lastFrameMs) / 1000;
    try {
      if (isMoving() && (lastFrameMs === null || step >= MIN_FRAME_S)) advance(nowMs, step);
    } catch (error) {
      if (!hasWarned) console.warn('[Data:Wind] frame failed:', messageOf(error));
      hasWarned = true;
    }
    scheduleFrame();
  }

  function advance(nowMs: number, step: number): void {
    lastFrameMs = nowMs;
    drawParticles(step);
    if (particles) return;
    seconds += step;
    streamlines.tick(seconds);
    governorRequestRender('wind');
  }

  /** The next render starts or ends the animation. */
  function redraw(): void {
    lastFrameMs = null;
    streamlines.setOptions({ paused: isStill() });
    if (isStill()) drawParticles(0);
    governorRequestRender('wind: changed');
  }

  function rehome(): void {
    if (!forecast) return;
    relief.attach();
    if (getHost().collection === imageHost?.collection) return;
    buildImage();
    redraw();
    onStatusChange();
  }

  function clear(): void {
    streamlines.clear();
    relief.clear();
    particles?.destroy();
    image?.destroy();
    [forecast, particles, image] = [null, null, null];
    redraw();
  }

  lifetime.add(clear);
  lifetime.add(listenToScene(scene.preRender, 'wind', beforeRender));
  lifetime.add(listenToScene(camera.moveEnd, 'wind', () => fadeImage(true)));
  lifetime.listen(window, 'zlm:map-stack-changed', rehome);
  lifetime.listen(document, 'visibilitychange', redraw);
  lifetime.listen(motion, 'change', redraw);
  lifetime.listen(motion, 'change', onStatusChange);

  return {
    setField(snapshot: WindSnapshot): void {
      const isSame = !particles && isSameWindField(forecast?.snapshot ?? null, snapshot);
      const hasSameImage = isSame && image?.host && forecast?.snapshot.scalar?.kind === snapshot.scalar?.kind;
      forecast = { snapshot, field: toWindField(snapshot) };
      if (!isSame) buildFlow(forecast.field);
      if (!hasSameImage) buildImage();
      relief.attach();
      redraw();
    },
    setOptions(options: { overlay: WindOverlay; paused: boolean }): void {
      const isNewOverlay = options.overlay !== overlay;
      ({ overlay, paused } = options);
      if (isNewOverlay) buildImage();
      redraw();
    },
    rehome,
    clear,
    destroy: () => lifetime.destroy(),
    getDiagnostics() {
      const gpu = streamlines.getDiagnostics();
      return {
        overlay,
        paused,
        reducedMotion: motion?.matches ?? false,
        hidden: document.hidden,
        isTooLow,
        renderMode: particles ? ('canvas-fallback' as const) : ('gpu-streamlines' as const),
        particleCount: particles?.count ?? gpu.pathCount,
        painted: particles?.painted ?? 0,
        framePending: isFramePending,
        gpu,
        relief: relief.getDiagnostics(),
        imageryActive: Boolean(image?.host),
        host: image?.host ?? null,
        imageryError: image?.error ?? null,
      };
    },
  };
}
