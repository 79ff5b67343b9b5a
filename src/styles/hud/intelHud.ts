import { degrees } from '../../../contract/geo.ts';
import { geoid } from '../../app/ground/geoid.ts';
import { feedStateSnapshots, summarizeFeedStates } from '../../data/feedProvenance.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { showText } from '../controls/widgets.ts';
import { styleLabel } from '../stylePresets.ts';
import { estimateSunElevationDeg, formatTimestamp, type HudMetrics, hudReadouts } from './hudReadouts.ts';
import { HudSummary, type HudSummaryOptions } from './hudSummary.ts';
import { applyHudTheme, DEFAULT_HUD_VARIANT, type HudVariant, normalizeHudVariant } from './hudVariants.ts';
import { composeLocalSummary, type KnownPoint } from './localSummary.ts';

const HUD_SUMMARY_INTERVAL_MS = 15_000;
const CAMERA_INTERVAL_MS = 250;
const BLINK_INTERVAL_MS = 800;
const HUD_GEOID_CELL_DEG = 0.01;
/** In its auto mode the HUD shows with these styles only. */
const HUD_AUTO_STYLES = ['retro', 'surveillance', 'thermal'];
const LAYER_EVENTS = ['visibility', 'refresh-transition', 'refresh-cancelled'];

export interface IntelHudOptions
  extends Pick<HudSummaryOptions, 'summaryService' | 'summaryPolicy' | 'readViewLabels'> {
  /** Landmarks that the summary may name. */
  knownPoints: readonly KnownPoint[];
}

/** The readouts of a make-believe reconnaissance satellite around the globe. It runs on timers and asks for no frame. */
export class IntelHUD {
  visible = false;

  readonly #viewer: Pick<GlobeViewer, 'camera'>;
  readonly #root = document.getElementById('intel-hud');
  readonly #lifetime = new Lifetime();
  readonly #summary: HudSummary;
  #isAuto = true;
  #style = 'normal';
  #variant = DEFAULT_HUD_VARIANT;
  #metrics: HudMetrics | null = null;
  #hasAskedAfterMove = false;
  /** The geoid is large and the server's summary needs a depth pick, so both wait for `start`. */
  #phase: 'waiting' | 'starting' | 'running' = 'waiting';
  #geoidLoading: Promise<void> | null = null;
  #hasGeoid = false;
  #undulation = { cell: '', heightM: Number.NaN };
  #dataManager: Pick<DataManager, 'getAll' | 'subscribe'> | null = null;
  #unsubscribe: (() => void) | undefined;

  constructor(viewer: Pick<GlobeViewer, 'camera'>, { knownPoints, summaryPolicy, ...summaryOptions }: IntelHudOptions) {
    this.#viewer = viewer;
    const readFeeds = () =>
      summarizeFeedStates(feedStateSnapshots(this.#dataManager?.getAll().filter(({ enabled }) => enabled) ?? []));
    this.#summary = new HudSummary({
      ...summaryOptions,
      summaryPolicy: {
        canRequest: () => this.#phase === 'running' && summaryPolicy?.canRequest?.() !== false,
        onRequest: () => summaryPolicy?.onRequest?.(),
      },
      readFeeds,
      composeLocal: () =>
        this.#metrics &&
        composeLocalSummary({
          mode: styleLabel(this.#style),
          metrics: this.#metrics,
          rectangle: viewer.camera.computeViewRectangle(),
          knownPoints,
          feeds: readFeeds(),
        }),
      write: (text) => showText('hud-summary', text),
    });

    showMission();
    const showTime = () => showText('hud-timestamp', formatTimestamp(new Date()));
    showTime();
    this.#every(1000, showTime);
    this.#every(BLINK_INTERVAL_MS, () => document.getElementById('hud-rec-dot')?.toggleAttribute('data-dark'));
    this.#every(CAMERA_INTERVAL_MS, () => this.visible && this.#updateCamera());
    this.#every(HUD_SUMMARY_INTERVAL_MS, () => this.visible && this.#summary.update({ typed: true }));
    this.#lifetime.add(listenToScene(viewer.camera.moveEnd, 'HUD', () => this.#onMoveEnd()));
  }

  /** Call once the first view stands. Until then the summary is the page's own, and heights are above the ellipsoid. */
  async start(): Promise<void> {
    this.#phase = 'starting';
    // The geoid first: its arrival changes the readouts, and a summary that is on its way would be dropped.
    if (this.visible) await this.#loadGeoid();
    this.#phase = 'running';
    if (!this.visible || this.#lifetime.destroyed) return;
    this.#updateCamera();
    await this.#summary.update({ typed: true, force: true });
  }

  show(): void {
    this.visible = true;
    this.#root?.classList.add('active');
    this.#updateCamera();
    this.#summary.markDirty();
    // Whoever shows it may change the style next, and the summary should be about that.
    queueMicrotask(() => this.#lifetime.destroyed || this.#summary.update({ force: true }));
  }

  hide(): void {
    this.visible = false;
    this.#root?.classList.remove('active');
  }

  toggle(): void {
    this.setMode(this.visible ? 'off' : 'on');
  }

  getMode(): 'auto' | 'on' | 'off' {
    return this.#isAuto ? 'auto' : this.visible ? 'on' : 'off';
  }

  /** Anything but "auto" and "on" hides it. */
  setMode(mode: string): void {
    this.#isAuto = mode === 'auto';
    if (this.#isAuto ? HUD_AUTO_STYLES.includes(this.#style) : mode === 'on') this.show();
    else this.hide();
  }

  getVariant(): HudVariant {
    return this.#variant;
  }

  setVariant(name: string): void {
    this.#variant = normalizeHudVariant(name);
    applyHudTheme(document.documentElement, this.#variant);
    if (!this.#root) return;
    this.#root.dataset.variant = this.#variant;
    // Without a frame of its own, the lower right corner is left to the key chip.
    const corner = this.#variant === 'tactical' ? '.hud-bottom-left' : '.hud-bottom-right';
    this.#root.querySelector(corner)?.append(...this.#root.querySelectorAll('.hud-readings'));
  }

  /** Takes the style that is on the screen. The colours follow it through the style sheet. */
  onStyleChange(style: string): void {
    this.#style = style;
    if (this.#root) this.#root.dataset.style = style;
    showText('hud-mode', styleLabel(style));
    if (this.#isAuto) this.setMode('auto');
    // The page's own line begins with the style's name.
    if (this.visible) this.#summary.showLocal();
  }

  attachDataManager(manager: Pick<DataManager, 'getAll' | 'subscribe'> | null): void {
    this.#unsubscribe?.();
    this.#dataManager = manager;
    this.#unsubscribe = manager?.subscribe(({ type }) => {
      if (LAYER_EVENTS.includes(type)) this.#summary.markDirty();
    });
    this.#summary.markDirty();
  }

  /** The page keeps the last texts. */
  destroy(): void {
    this.#lifetime.destroy();
    this.attachDataManager(null);
    this.#summary.destroy();
  }

  #every(intervalMs: number, tick: () => unknown): void {
    const timer = setInterval(tick, intervalMs);
    this.#lifetime.add(() => clearInterval(timer));
  }

  #onMoveEnd(): void {
    this.#summary.markDirty();
    if (!this.visible) return;
    this.#updateCamera();
    this.#summary.showLocal();
    if (this.#hasAskedAfterMove || this.#phase !== 'running') return;
    this.#hasAskedAfterMove = true;
    void this.#summary.update({ typed: true, force: true });
  }

  #updateCamera(): void {
    const { positionCartographic: position, pitch } = this.#viewer.camera;
    if (!position || !Number.isFinite(position.latitude + position.longitude + position.height)) return;
    const now = new Date();
    const latDeg = degrees(position.latitude);
    const lonDeg = degrees(position.longitude);
    const knewSeaLevel = Number.isFinite(this.#undulation.heightM);
    const undulationM = this.#undulationAt(latDeg, lonDeg);
    const isFirst = this.#metrics === null;
    this.#metrics = {
      latDeg,
      lonDeg,
      altM: position.height,
      altMslM: geoid.ellipsoidalToMslDisplayM(position.height, undulationM),
      sunEl: estimateSunElevationDeg(latDeg, lonDeg, now),
      ona: Math.max(0, 90 + degrees(pitch)),
    };
    for (const [id, text] of Object.entries(hudReadouts(this.#metrics, now))) showText(id, text);
    if (!isFirst && knewSeaLevel === Number.isFinite(undulationM)) return;
    this.#summary.markDirty();
    this.#summary.showLocal();
  }

  #loadGeoid(): Promise<void> {
    this.#geoidLoading ??= geoid.ensureGeoidReady().then(
      () => {
        this.#hasGeoid = true;
      },
      () => {}, // heights stay above the ellipsoid
    );
    return this.#geoidLoading;
  }

  /** Not a number until the geoid has loaded. */
  #undulationAt(lat: number, lon: number): number {
    if (this.#phase !== 'waiting') void this.#loadGeoid();
    if (!this.#hasGeoid) return Number.NaN;
    const cell = `${Math.round(lat / HUD_GEOID_CELL_DEG)}:${Math.round(lon / HUD_GEOID_CELL_DEG)}`;
    if (cell !== this.#undulation.cell) this.#undulation = { cell, heightM: geoid.geoidHeight(lat, lon) };
    return this.#undulation.heightM;
  }
}

/** Made up anew for every visit. */
function showMission(): void {
  const from = (first: number, count: number) => first + Math.floor(Math.random() * count);
  const mission = `KH11-${from(4000, 200)}`;
  showText('hud-mission', mission);
  showText('hud-system', `${mission}  OPS-${from(4100, 100)}`);
  showText('hud-orbit', `ORB: ${from(47_000, 1000)}  PASS: DESC-${from(100, 200)}`);
}
