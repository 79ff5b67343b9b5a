import type { Cesium3DTileset } from '@cesium/engine';
import { type ImageryComparisonHold, imageryComparisonEnd } from '../../../app/mapStacks/imageryComparison.ts';
import { type ImageryHost, imageryHostError, resolveImageryHost } from '../../../app/mapStacks/imageryHost.ts';
import type { MapStackController } from '../../../app/mapStacks/mapStackController.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import {
  DEFAULT_SPLIT,
  type ImageryOutlets,
  RECENT_IMAGERY_NAME,
  type RecentImageryState,
  type ShownDays,
  SLOTS,
} from './recentImageryState.ts';
import type { RecentImageryRenderer } from './renderer.ts';

const SPLIT_PUBLISH_DELAY_MS = 400;
const NO_ESRI_TEXT = 'Esri map unavailable · no swipe';
const KEPT_ON_ESRI_TEXT = 'Imagery stays on Esri · CLEAR to use Google 3D';
const NO_HOST: ImageryHost = { kind: 'none', collection: null };

/** The map that the comparison has borrowed, or tries to. While there is one, no other is tried. */
interface BorrowedMap {
  hold?: ImageryComparisonHold;
  ready?: boolean;
  error?: string;
  /** The stack that stands in for the 3D tiles. */
  borrowedId?: string | null;
  /** The last switch of the map that needs no reaction; missing when the map is not watched. */
  generation?: number;
}

/**
 * Puts the chosen days on the map. Imagery on 3D tiles can't be split, so while any is shown the flat Esri map is
 * borrowed in their place.
 */
export class ImageryPlacement {
  viewer: GlobeViewer | null = null;
  #tileset: Cesium3DTileset | null = null;
  #controller: MapStackController | null = null;
  #unsubscribe: (() => void) | undefined;
  #host = NO_HOST;
  #comparison: BorrowedMap | null = null;
  #releasing = false;
  #lastSwipe: ShownDays['swipe'] = 'none';
  #splitTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #state: RecentImageryState;
  readonly #renderer: RecentImageryRenderer;
  readonly #outlets: ImageryOutlets;

  constructor(state: RecentImageryState, renderer: RecentImageryRenderer, outlets: ImageryOutlets) {
    this.#state = state;
    this.#renderer = renderer;
    this.#outlets = outlets;
  }

  attachMapStackController(controller: MapStackController | null): void {
    this.#unsubscribe?.();
    this.#controller = controller;
    this.#unsubscribe = controller?.subscribe(() => this.#onMapChange());
  }

  attachTileset(tileset: Cesium3DTileset | null): void {
    this.#tileset = tileset;
    this.#onMapChange();
  }

  /** Brings the map in line with the state. With nothing to show, also while the layer is off, it lets go of all. */
  apply(): void {
    const state = this.#state;
    this.#checkHost();
    const shown = state.shown();
    if (shown.swipe !== 'none' && shown.swipe !== this.#lastSwipe) this.#startSwipe();
    this.#lastSwipe = shown.swipe;
    const { active } = this.comparison();
    for (const slot of SLOTS) {
      const candidate = state.candidate(shown[slot]);
      const splitDirection = !active ? 'none' : (slot === 'a') !== state.swapped ? 'left' : 'right';
      if (candidate) this.#renderer.showSlot(slot, candidate, state.box!, { alpha: state.alpha, splitDirection });
      else this.#renderer.hideSlot(slot);
    }
    if (shown.a || shown.b) this.#takeHold();
    else this.#giveHoldBack();
  }

  isUpToDate(): boolean {
    const shown = this.#state.shown();
    return SLOTS.every((slot) => this.#renderer.ownedKey(slot) === shown[slot]);
  }

  comparison(): { active: boolean; suspended: boolean } {
    const isWanted = this.#state.shown().swipe !== 'none' && this.#comparison?.ready === true;
    return { active: isWanted && this.#host.kind === 'globe', suspended: isWanted && this.#host.kind === 'tileset' };
  }

  borrowedEsri(): boolean {
    const borrowedId = this.#comparison?.borrowedId;
    return Boolean(borrowedId) && borrowedId === this.#controller?.getActiveId();
  }

  error(): string | null {
    return (
      (this.#state.enabled ? imageryHostError(this.#host) : null) ??
      this.#comparison?.error ??
      (this.comparison().suspended ? 'Swipe needs a globe map' : this.#state.failure())
    );
  }

  setSplit(value: number): void {
    const split = clamp(value, 0, 1);
    if (Number.isNaN(split) || split === this.#state.split) return;
    this.#state.split = split;
    clearTimeout(this.#splitTimer);
    this.#splitTimer = setTimeout(() => this.#outlets.publish('split'), SPLIT_PUBLISH_DELAY_MS);
    this.#outlets.notify('split');
  }

  swapSides(): boolean {
    if (!this.comparison().active) return false;
    this.#state.swapped = !this.#state.swapped;
    this.#refresh();
    return true;
  }

  setAlpha(value: number): void {
    const alpha = clamp(value, 0, 1);
    if (Number.isNaN(alpha) || alpha === this.#state.alpha) return;
    this.#state.alpha = alpha;
    this.#renderer.setAlpha(alpha);
    this.#outlets.notify('alpha');
  }

  diagnostics() {
    return {
      host: this.#host.kind,
      ownedCount: this.#renderer.ownedCount(),
      lease: this.#comparison?.hold !== undefined,
      releasing: this.#releasing,
    };
  }

  destroy(): void {
    clearTimeout(this.#splitTimer);
    this.attachMapStackController(null);
    this.#renderer.destroy();
    this.viewer = null;
  }

  #refresh(): void {
    if (this.#state.enabled) this.apply();
    this.#outlets.notify();
  }

  /** True when imagery now belongs elsewhere. */
  #checkHost(): boolean {
    const { collection } = this.#host;
    const tileset = this.#controller?.getImageryHostTileset() ?? this.#tileset;
    this.#host = this.viewer ? resolveImageryHost({ viewer: this.viewer, tileset }) : NO_HOST;
    this.#renderer.rebind(this.#host.collection);
    return collection !== this.#host.collection;
  }

  #startSwipe(): void {
    const state = this.#state;
    state.swapped = false;
    if (state.splitFromLink) {
      state.splitFromLink = false;
    } else if (state.split !== DEFAULT_SPLIT) {
      state.split = DEFAULT_SPLIT;
      this.#outlets.publish('split');
    }
  }

  #takeHold(): void {
    if (this.#comparison || this.#releasing) return;
    const controller = this.#controller;
    // The map that the user has just chosen is the one to borrow from, and to give back. Its arrival asks again.
    if (controller?.getState().status === 'switching') return;
    const comparison: BorrowedMap = { ready: !controller };
    this.#comparison = comparison;
    if (!controller) {
      this.apply();
      return;
    }
    const wasPhotoreal = controller.getActiveId() === 'photoreal';
    try {
      comparison.hold = controller.acquireImageryComparison({
        owner: RECENT_IMAGERY_NAME,
        switchPolicy: 'esri-if-photoreal',
      });
    } catch {
      comparison.error = 'Comparison in use by another scene';
      void imageryComparisonEnd(controller).then(() => {
        if (this.#comparison !== comparison) return;
        this.#comparison = null;
        this.#refresh();
      });
      return;
    }
    comparison.generation = controller.getSwitchGeneration();
    void comparison.hold.ready
      .catch(() => null)
      .then((start) => {
        if (this.#comparison !== comparison) return;
        // A map that the user chose meanwhile will do as well.
        if (!start || start.status === 'failed') comparison.error = NO_ESRI_TEXT;
        else comparison.ready = true;
        if (start?.status === 'ready' && wasPhotoreal) comparison.borrowedId = start.activeId;
        this.#refresh();
      });
  }

  #giveHoldBack(): void {
    const hold = this.#forgetComparison();
    if (!hold) return;
    this.#releasing = true;
    // Not at once: the switch of the map would call back into the step that is running.
    void Promise.resolve()
      .then(() => hold.release())
      .catch(logReleaseFailure)
      .then(() => {
        this.#releasing = false;
        this.#refresh();
      });
  }

  #forgetComparison(): ImageryComparisonHold | undefined {
    const hold = this.#comparison?.hold;
    this.#comparison = null;
    if (this.#state.notice === KEPT_ON_ESRI_TEXT) this.#state.notice = null;
    return hold;
  }

  #onMapChange(): void {
    if (!this.#state.enabled) return;
    const hasMoved = this.#checkHost();
    if (this.#answerPhotorealReturn() || hasMoved || !this.#comparison) this.#refresh();
  }

  /** The 3D tiles came back under the imagery: by the user's choice, or because the flat map failed. */
  #answerPhotorealReturn(): boolean {
    const controller = this.#controller;
    const seen = this.#comparison?.generation;
    if (!controller || seen === undefined || controller.getActiveId() !== 'photoreal') return false;
    const generation = controller.getSwitchGeneration();
    if (generation === seen) return false;
    // The map was switched meanwhile, so this release leaves it alone.
    this.#forgetComparison()?.release().catch(logReleaseFailure);
    if (controller.getSwitchOrigin() === 'automatic') {
      this.#comparison = { error: NO_ESRI_TEXT, generation };
    } else {
      this.#takeHold();
      if (this.#comparison?.hold) this.#state.notice = KEPT_ON_ESRI_TEXT;
    }
    return true;
  }
}

function logReleaseFailure(error: unknown): void {
  console.warn('[Data:RecentImagery] comparison release failed:', error);
}
