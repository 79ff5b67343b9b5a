import type { DataChangeEvent, LayerRow } from '../../data/manager/managerEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import {
  composeStatusLine,
  describeLayerLoad,
  IDLE_BATCH,
  isNoticeOver,
  loadingStatusView,
  makeStatusNotice,
  type StatusNotice,
  stepLoadBatch,
} from './loadStatus.ts';
import { HIDDEN_ROAD_SYNC_CHIP, stepRoadSyncChip } from './roadSyncChip.ts';
import { cancelSplitFlap, setSplitFlapText } from './splitFlap.ts';

const TOAST_MS = 2000;
/** While a line may appear, change or end. */
const BUSY_TICK_MS = 60;
/** Layers may begin to load without an event. */
const IDLE_TICK_MS = 500;

export interface LoadingFeedbackOptions {
  /** The layers as the data manager sees them now; none while there is no data manager. */
  readLayers: () => readonly LayerRow[];
}

/** The status line tells what the feeds do, the road chip how far the roads are, a toast answers the user. */
export class LoadingFeedback {
  /** The newest event of the data manager; the next update takes it into account. */
  loadingFeedbackEvent: DataChangeEvent | null = null;
  /** What another part of the page has to say on the status line. Whoever sent it may take it back with null. */
  globalStatusNotice: StatusNotice | null = null;

  readonly #readLayers: LoadingFeedbackOptions['readLayers'];
  readonly #lifetime = new Lifetime();
  readonly #loadingScreen = document.getElementById('loading-screen');
  readonly #line = document.getElementById('global-loading-status');
  readonly #lineLabel = document.getElementById('global-loading-label');
  readonly #lineDetail = document.getElementById('global-loading-detail');
  readonly #chip = document.getElementById('traffic-sync-chip');
  readonly #chipLabel = document.getElementById('traffic-sync-label');
  readonly #chipProgress = document.getElementById('traffic-sync-progress');
  readonly #toast = document.getElementById('toast');
  #batch = IDLE_BATCH;
  #roadSync = HIDDEN_ROAD_SYNC_CHIP;
  #tick: number | null = null;
  #toastTimer: number | null = null;

  constructor({ readLayers }: LoadingFeedbackOptions) {
    this.#readLayers = readLayers;
    this.#lifetime.listen(document, 'visibilitychange', () => this.updateGlobalLoadingFeedback());
    this.#scheduleTick();
  }

  updateGlobalLoadingFeedback(now = performance.now()): void {
    if (this.#lifetime.destroyed) return;
    const layers = this.#readLayers().map(describeLayerLoad);
    this.#batch = stepLoadBatch(this.#batch, layers, now, this.loadingFeedbackEvent);
    this.loadingFeedbackEvent = null;
    const view = composeStatusLine(this.globalStatusNotice, loadingStatusView(this.#batch, layers, now), now);
    // Nobody can read it behind the loading screen.
    if (this.globalStatusNotice && this.#loadingScreen?.matches(':not(.hidden)')) this.globalStatusNotice.hideAt = null;
    if (this.globalStatusNotice && isNoticeOver(this.globalStatusNotice, now)) this.globalStatusNotice = null;
    this.#scheduleTick();

    if (!this.#line) return;
    this.#line.hidden = !view;
    if (!view) return void delete this.#line.dataset.state;
    this.#line.dataset.state = view.state;
    // Feeds are refreshed all the time, which nobody wants read aloud.
    const isRoutine = this.#batch.phase !== 'idle' && this.#batch.operation === 'refresh';
    this.#line.ariaLive = isRoutine && ['refresh', 'complete'].includes(view.state) ? 'off' : 'polite';
    setSplitFlapText(this.#lineLabel, view.label);
    if (this.#lineDetail && this.#lineDetail.textContent !== view.detail) this.#lineDetail.textContent = view.detail;
  }

  /** `forceShow` shows the roads' state for a moment even when nobody saw them load. */
  updateTrafficSyncChip(forceShow = false, now = performance.now()): void {
    if (this.#lifetime.destroyed || !this.#chip || !this.#chipProgress) return;
    const traffic = this.#readLayers().find(({ id }) => id === 'traffic');
    this.#roadSync = stepRoadSyncChip(this.#roadSync, traffic, now, forceShow);
    const { isBusy, isVisible, label } = this.#roadSync;
    // A hidden chip keeps its last words while it fades.
    if (label) setSplitFlapText(this.#chipLabel, label, { immediate: !isBusy });
    this.#chipProgress.textContent = isBusy ? '...' : '';
    this.#chip.classList.toggle('visible', isVisible);
  }

  showGlobalStatusNotice(text: string, options?: Parameters<typeof makeStatusNotice>[1]): void {
    this.globalStatusNotice = makeStatusNotice(text, options);
    this.updateGlobalLoadingFeedback();
  }

  showToast(text: string, durationMs = TOAST_MS): void {
    if (this.#lifetime.destroyed || !this.#toast) return;
    this.#toast.textContent = text;
    this.#toast.classList.add('visible');
    this.#lifetime.cancelTimeout(this.#toastTimer);
    this.#toastTimer = this.#lifetime.timeout(() => this.#toast?.classList.remove('visible'), durationMs);
  }

  destroy(): void {
    this.#lifetime.destroy();
    cancelSplitFlap(this.#lineLabel);
    cancelSplitFlap(this.#chipLabel);
    this.#toast?.classList.remove('visible');
    if (this.#line) this.#line.hidden = true;
  }

  #scheduleTick(): void {
    this.#lifetime.cancelTimeout(this.#tick);
    this.#tick = null;
    if (document.hidden) return;
    const isBusy = this.#batch.phase !== 'idle' || this.globalStatusNotice?.hideAt != null;
    this.#tick = this.#lifetime.timeout(
      () => {
        this.updateTrafficSyncChip();
        this.updateGlobalLoadingFeedback();
      },
      isBusy ? BUSY_TICK_MS : IDLE_TICK_MS,
    );
  }
}
