import { Matrix4 } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { getKeyholeGeometry } from '../keyhole.ts';
import { OVERLAY_CARD_STYLE as STYLE } from '../labels/cardStyles.ts';
import { SONAR_REPAINT_INTERVAL_MS } from '../sonar/sonarActivity.ts';
import { StyleLens } from '../styleLens.ts';
import { WORLD_OVERLAY_PAINT_LANES } from '../worldOverlayEntry.ts';
import { ActionList } from './actionList.ts';
import type { Arrangement } from './arrangement.ts';
import { TextWidths } from './cardLayout.ts';
import { leaderAnimation, paintCard } from './cardPainter.ts';
import { Horizon } from './horizon.ts';
import { Occluders } from './occluders.ts';
import { keyholeAlphaAt, type OverlayLabel, type OverlayView } from './overlayLabel.ts';
import type { OverlaySource } from './overlaySource.ts';
import { mountOverlayElements, removeOverlayElements } from './pageElements.ts';
import { type CustomLane, LanePainters, type OverlayFrameContext, wipe } from './paintLanes.ts';

/** The sonar sweep that brightens and dims what lies on the globe. */
export interface ContactSonar {
  isContactSonarActive(): boolean;
  createSonarSweepField(width: number, height: number, timeMs: number): SonarField;
}

export interface SonarField {
  /** Brightness of a point on the screen. */
  at(x: number, y: number): number;
  /** Opacity of a label with that brightness. */
  label(factor: number): number;
}

/** How often the list of buttons follows a turning globe. */
const ACTIONS_INTERVAL_MS = 250;
const INVISIBLE = 0.001;

export interface OverlayStageOptions {
  viewer: GlobeViewer;
  sources: ReadonlyMap<string, OverlaySource>;
  lanes: ReadonlyMap<string, CustomLane>;
  arrangement: Arrangement;
  sonar: ContactSonar | null;
}

/** The overlay while it lies over a globe: two canvases, and a frame after each frame of the globe. */
export class OverlayStage {
  readonly viewer: GlobeViewer;
  readonly occluders: Occluders;
  paintedCount = 0;
  projectionMs = 0;
  paintMs = 0;
  /** The page was touched last by a finger, not by a pointer. */
  usesFingers = false;

  readonly #sources: ReadonlyMap<string, OverlaySource>;
  readonly #arrangement: Arrangement;
  readonly #sonar: ContactSonar | null;
  readonly #lifetime = new Lifetime();
  readonly #elements;
  readonly #ctx: CanvasRenderingContext2D;
  readonly #painters: LanePainters;
  readonly #actions: ActionList;
  readonly #view: OverlayView;
  readonly #frame: OverlayFrameContext;
  readonly #viewProjection = new Matrix4();
  readonly #lastViewProjection = new Matrix4();
  readonly #stopDrawing: () => void;
  #sizes: ResizeObserver | null = null;

  #solvePending = true;
  #sizePending = true;
  #cameraMoving = false;
  /** Without a frame before this one, nothing tells that the camera moves. */
  #hasLastView = false;
  #cockpit = document.body.classList.contains('cockpit-mode');
  #sharedDirty = false;
  #layoutRevision = 0;
  #actionsAt = Number.NEGATIVE_INFINITY;
  #returnTimer: number | null = null;
  #sonarTimer: number | null = null;

  constructor({ viewer, sources, lanes, arrangement, sonar }: OverlayStageOptions) {
    this.viewer = viewer;
    this.#sources = sources;
    this.#arrangement = arrangement;
    this.#sonar = sonar;
    this.#elements = mountOverlayElements(viewer.container);
    const { canvas, detectionSurface, actionList, status } = this.#elements;
    this.#ctx = canvas.getContext('2d')!;
    this.occluders = new Occluders({ canvas, onChange: () => this.requestFrame() });
    this.#actions = new ActionList({ list: actionList, status, onFocus: () => this.requestFrame({ solve: false }) });

    const horizon = new Horizon();
    const lens = new StyleLens();
    const keyhole = getKeyholeGeometry(0, 0);
    this.#view = {
      width: 0,
      height: 0,
      matrix: this.#viewProjection as unknown as ArrayLike<number>,
      lens,
      camera: viewer.camera.positionWC,
      cameraHeightM: Number.NaN,
      horizon,
      keyhole,
      widths: new TextWidths(this.#ctx),
      fontRevision: 0,
    };
    this.#frame = {
      canvas,
      surface: canvas,
      ctx: this.#ctx,
      width: 0,
      height: 0,
      dpr: 1,
      timestamp: 0,
      viewProjectionMatrix: this.#viewProjection,
      lens,
      cameraPosition: viewer.camera.positionWC,
      occluder: horizon,
      keyhole,
      uiRects: [],
      uiRectCount: 0,
      cards: arrangement.shown,
      cardCount: 0,
      layoutRevision: 0,
    };

    this.#painters = new LanePainters({ lanes, frame: this.#frame, ctx: this.#ctx, detectionSurface });

    this.#watchPage();
    this.#stopDrawing = listenToScene(viewer.scene.postRender, 'World overlay', () => this.#draw());
    this.requestFrame();
  }

  /** Has the overlay painted again; `solve` gives out all places anew. */
  requestFrame({ solve = true } = {}): void {
    if (solve) this.#solvePending = true;
    this.viewer.scene.requestRender();
  }

  surfaceOf(lane: CustomLane): HTMLCanvasElement {
    return this.#painters.surfaceOf(lane);
  }

  destroy(): void {
    this.#stopDrawing();
    this.#sizes?.disconnect();
    this.#lifetime.destroy();
    this.occluders.destroy();
    removeOverlayElements(this.#elements);
  }

  #watchPage(): void {
    const resized = () => {
      this.#sizePending = true;
      this.occluders.expire();
      this.requestFrame();
    };
    this.#sizes = new ResizeObserver(resized);
    this.#sizes.observe(this.viewer.canvas);
    this.#lifetime.listen(window, 'resize', resized);
    this.#lifetime.listen(window, 'zlm:cockpit-mode-changed', (event: Event) => {
      this.#cockpit = (event as CustomEvent<{ active?: boolean } | null>).detail?.active === true;
      this.requestFrame();
    });
    const noteFinger = ({ pointerType }: PointerEvent) => {
      this.usesFingers = pointerType === 'touch';
    };
    this.#lifetime.listen(window, 'pointerdown', noteFinger, { capture: true, passive: true });
    const fontsChanged = () => {
      this.#view.widths.clear();
      this.#view.fontRevision += 1;
      this.requestFrame();
    };
    this.#lifetime.listen(document.fonts, 'loadingdone', fontsChanged);
    // A canvas doesn't wait for its fonts, so they are asked for before the first label needs them.
    for (const font of [STYLE.fontLabel, STYLE.fontTitle]) document.fonts.load(font).catch(() => {});
  }

  #draw(): void {
    const now = performance.now();
    const arrangement = this.#arrangement;
    if (this.#solvePending) this.#showOrHideSources();
    if (!this.#hasWork()) {
      this.#clear();
      return;
    }
    if (this.#sizePending) this.#resize();
    if (this.#view.width === 0 || this.#view.height === 0) return;
    const wasMoving = this.#cameraMoving;
    this.#readCamera(now);

    arrangement.arrange({
      sources: this.#sources,
      view: this.#view,
      occluders: this.occluders.rects,
      now,
      solve: this.#solvePending || (wasMoving && !this.#cameraMoving),
      cameraMoving: this.#cameraMoving,
    });
    this.#solvePending = false;
    this.#frame.cardCount = arrangement.count;
    const arrangedAt = performance.now();
    this.projectionMs = arrangedAt - now;
    const animating = this.#paint(now);
    this.paintMs = performance.now() - arrangedAt;

    if (this.#cameraMoving || arrangement.changing || animating) this.viewer.scene.requestRender();
    this.#planReturn(now);
    this.#planSonar();
  }

  #hasWork(): boolean {
    if (this.#arrangement.count > 0 || this.#arrangement.changing) return true;
    if (this.#painters.areActive) return true;
    for (const source of this.#sources.values()) if (source.isShown && source.labels.size > 0) return true;
    return false;
  }

  #showOrHideSources(): void {
    for (const source of this.#sources.values()) {
      const { visible, hideInCockpit } = source.options;
      const isShown = visible && !(this.#cockpit && hideInCockpit);
      // What was hidden comes back at once, not after the time that labels wait who had to give way.
      if (source.isShown && !isShown) for (const { entry } of source.labels.values()) this.#arrangement.forget(entry);
      source.isShown = isShown;
    }
  }

  #resize(): void {
    this.#sizePending = false;
    const { canvas, detectionSurface } = this.#elements;
    const width = this.viewer.canvas.clientWidth;
    const height = this.viewer.canvas.clientHeight;
    const dpr = Math.max(1, window.devicePixelRatio || 1);
    const frame = this.#frame;
    if (width === frame.width && height === frame.height && dpr === frame.dpr) return;
    frame.width = this.#view.width = width;
    frame.height = this.#view.height = height;
    frame.dpr = dpr;
    this.#layoutRevision += 1;
    this.#solvePending = true;
    for (const surface of [canvas, detectionSurface]) {
      surface.width = Math.round(width * dpr);
      surface.height = Math.round(height * dpr);
    }
    this.#sharedDirty = true;
  }

  #readCamera(now: number): void {
    const { camera } = this.viewer;
    const view = this.#view;
    const frame = this.#frame;
    Matrix4.multiply(camera.frustum.projectionMatrix, camera.viewMatrix, this.#viewProjection);
    this.#cameraMoving = this.#hasLastView && !isSameView(this.#viewProjection, this.#lastViewProjection);
    Matrix4.clone(this.#viewProjection, this.#lastViewProjection);
    this.#hasLastView = true;
    frame.cameraPosition = camera.positionWC;
    view.camera = camera.positionWC;
    view.cameraHeightM = camera.positionCartographic.height;
    view.lens.read(this.viewer.scene);
    view.horizon.setCamera(view.camera);
    getKeyholeGeometry(view.width, view.height, view.keyhole);
    frame.timestamp = now;
    frame.uiRects = this.occluders.rects;
    frame.uiRectCount = frame.uiRects.length;
    frame.layoutRevision = this.#layoutRevision + this.occluders.revision;
  }

  /** Paints lane by lane; true while a leader is being drawn in. */
  #paint(now: number): boolean {
    const { width, height, dpr } = this.#frame;
    const { shown, count } = this.#arrangement;
    const sonar = this.#sonar?.isContactSonarActive() ? this.#sonar.createSonarSweepField(width, height, now) : null;
    const options = { now, dpr, focusedKey: this.#actions.focusedKey };
    wipe(this.#ctx, dpr);
    this.#painters.dropUnused();

    let animating = false;
    let next = 0;
    this.paintedCount = 0;
    for (let lane = 0; lane < WORLD_OVERLAY_PAINT_LANES.length; lane += 1) {
      this.#painters.run(lane);
      for (; next < count && shown[next]!.entry.lane <= lane; next += 1) {
        const label = shown[next]!;
        const alpha = this.#alphaOf(label, sonar);
        label.paintedAlpha = alpha;
        if (alpha <= INVISIBLE) continue;
        paintCard(this.#ctx, label, alpha, options);
        this.paintedCount += 1;
        if (leaderAnimation(label.entry, now).content < 1) animating = true;
      }
    }
    this.#sharedDirty = true;
    this.#offerActions(now);
    return animating;
  }

  #alphaOf({ entry, paintAlpha, placement, screenX, screenY }: OverlayLabel, sonar: SonarField | null): number {
    const { x, y, w, h } = placement!.box;
    const swept = sonar ? sonar.label(sonar.at(screenX, screenY)) : 1;
    return paintAlpha * swept * keyholeAlphaAt(entry, x + w / 2, y + h / 2, this.#view.keyhole);
  }

  /** For when nothing is left to paint. */
  #clear(): void {
    this.#solvePending = false;
    this.#hasLastView = false;
    this.paintedCount = 0;
    if (this.#sharedDirty) wipe(this.#ctx, this.#frame.dpr);
    this.#sharedDirty = false;
    this.#painters.dropUnused();
    this.#actions.update([], 0);
  }

  /** The buttons needn't follow every frame of a turning globe; the frame in which it rests brings them up to date. */
  #offerActions(now: number): void {
    if (this.#cameraMoving && now - this.#actionsAt < ACTIONS_INTERVAL_MS) return;
    this.#actionsAt = now;
    this.#actions.update(this.#arrangement.shown, this.#arrangement.count);
  }

  /** Labels that had to give way return by themselves once there is room. */
  #planReturn(now: number): void {
    const { nextReturnAt } = this.#arrangement;
    if (this.#returnTimer !== null || nextReturnAt === Number.POSITIVE_INFINITY) return;
    this.#returnTimer = this.#lifetime.timeout(
      () => {
        this.#returnTimer = null;
        this.requestFrame();
      },
      Math.max(0, nextReturnAt - now),
    );
  }

  #planSonar(): void {
    if (this.#sonarTimer !== null || this.paintedCount === 0 || !this.#sonar?.isContactSonarActive()) return;
    this.#sonarTimer = this.#lifetime.timeout(() => {
      this.#sonarTimer = null;
      if (this.#sonar?.isContactSonarActive()) this.requestFrame({ solve: false });
    }, SONAR_REPAINT_INTERVAL_MS);
  }
}

/** A camera at rest still trembles in the last bits of its matrix, which would ask for frames without end. */
function isSameView(a: Matrix4, b: Matrix4): boolean {
  for (let index = 0; index < 16; index += 1) {
    // The last column is in metres, the others are directions.
    if (!(Math.abs(a[index]! - b[index]!) <= (index < 12 ? 1e-12 : 1e-5))) return false;
  }
  return true;
}
