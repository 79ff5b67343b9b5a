import { haversineKm } from '../../../../../contract/geo.ts';
import { messageOf } from '../../../../../contract/messageOf.ts';
import { nearest } from '../../nearest.ts';
import { ScreenProjector } from '../../screenProjector.ts';
import { type CctvParts, type CctvRecord, isCockpitMode } from '../cctvState.ts';

/**
 * The whole list would take minutes, and most of it is never looked at. So one load holds the nearest cameras in view;
 * the others stand on the terrain's height until they come into view.
 */
const MAX_LOAD = 120;
/** More than any distance on Earth. */
const OUT_OF_VIEW_KM = 100_000;
const PACING = { count: 4, delayMs: 120 };
/** While the user follows a contact, smooth frames matter more. */
const FOLLOWING_PACING = { count: 2, delayMs: 250 };
const PROGRESS_INTERVAL_MS = 300;

/** Samples the ground under a few cameras at a time. */
export class GeometryQueue {
  readonly #parts: CctvParts;
  readonly #projector = new ScreenProjector();
  #queue: CctvRecord[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  #loading = { active: false, loaded: 0, total: 0 };
  #lastProgressAt = 0;
  #awaitsTiles = false;

  constructor(parts: CctvParts) {
    this.#parts = parts;
  }

  get loading(): Readonly<{ active: boolean; loaded: number; total: number }> {
    return { ...this.#loading };
  }

  /** The load whose progress the user sees. */
  start(): void {
    this.stop();
    this.#run(this.#mostUrgent(this.#parts.state.records));
    this.#loading = { active: this.#queue.length > 0, loaded: 0, total: this.#queue.length };
    this.#awaitsTiles = true;
  }

  /** After a move or a change of map: cameras in view whose ground is not settled go first. */
  refineView(): void {
    this.#awaitsTiles = true;
    this.#enqueueUnresolved();
  }

  /** 3D tiles can be measured only once they have arrived. */
  refineWhenTilesAreReady(): void {
    if (!this.#awaitsTiles || !this.#parts.ground.projectionTilesReady) return;
    this.#awaitsTiles = false;
    this.#enqueueUnresolved();
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#queue = [];
    this.#loading = { active: false, loaded: 0, total: 0 };
  }

  #enqueueUnresolved(): void {
    const { state, ground } = this.#parts;
    if (!state.enabled) return;
    const projector = this.#projector.aim(state.viewer!);
    const open = state.records.filter(
      (record) => !ground.isGroundResolved(record) && projector.isInView(record.position),
    );
    this.#run([...new Set([...this.#mostUrgent(open), ...this.#queue])].slice(0, MAX_LOAD));
  }

  #mostUrgent(records: readonly CctvRecord[]): CctvRecord[] {
    const { active, viewer, viewpoint } = this.#parts.state;
    const projector = this.#projector.aim(viewer!);
    return nearest(records, MAX_LOAD, (record) => {
      if (record === active) return -1;
      const km = haversineKm(viewpoint.lat, viewpoint.lon, record.camera.lat, record.camera.lon);
      return projector.isInView(record.position) ? km : km + OUT_OF_VIEW_KM;
    });
  }

  #run(queue: CctvRecord[]): void {
    this.#queue = queue;
    if (queue.length > 0) this.#timer ??= setTimeout(() => this.#processBatch(), 0);
  }

  #processBatch(): void {
    const { state, ground, cards, presenter } = this.#parts;
    const { count, delayMs } = state.viewer!.trackedEntity || isCockpitMode() ? FOLLOWING_PACING : PACING;
    for (const record of this.#queue.splice(0, count)) {
      try {
        if (state.holds(record)) ground.updateRecordGeometry(record);
      } catch (error) {
        console.warn('[Data:CCTV] geometry refresh error:', messageOf(error));
      }
    }
    const loading = this.#loading;
    const isDone = this.#queue.length === 0;
    this.#timer = isDone ? undefined : setTimeout(() => this.#processBatch(), delayMs);
    if (loading.active) {
      loading.loaded = isDone ? loading.total : Math.min(loading.total, loading.loaded + count);
      loading.active = loading.loaded < loading.total;
      if (!loading.active) cards.refreshAmbientCards();
    }
    if (isDone || Date.now() - this.#lastProgressAt >= PROGRESS_INTERVAL_MS) {
      this.#lastProgressAt = Date.now();
      presenter.notifyListeners();
    }
  }
}
