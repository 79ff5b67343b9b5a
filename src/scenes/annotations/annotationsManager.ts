import { navigation } from '../../app/navigation.ts';
import { holdContinuousRender, releaseContinuousRender } from '../../app/renderGovernor.ts';
import { isFeatureSourceUnavailable } from '../../app/serverClient/featureOutcome.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { Listeners } from '../../lib/listeners.ts';
import type { OutlineOutcome } from '../../places/resolver/outlineStep.ts';
import {
  ANNOTATION_LIMIT,
  type AnnotateOptions,
  type AnnotateResult,
  type AnnotationItemResult,
  type AnnotationRecord,
  type AnnotationRenderer,
  type AnnotationSpec,
  type AnnotationSuccess,
  OUTLINE_UNAVAILABLE,
  type OutlineEvent,
} from './annotation.ts';
import {
  ANNOTATION_FADE_OUT_MS,
  buildRecord,
  fadeOutStart,
  failureOf,
  hasSameLabel,
  hasSameOutline,
  isDuplicate,
  opacityAt,
  outlineOf,
  successOf,
} from './annotationRecord.ts';
import { DEMO_SPECS, playTour } from './demonstrations.ts';
import { flyToMark, frameOffScreenMarks } from './markFraming.ts';
import { pointOf } from './markGeometry.ts';
import { createOutlineQueue } from './outlineQueue.ts';
import { type Resolution, type ResolveContext, resolveSpec } from './resolveSpec.ts';

const RENDER_HOLD = 'annotations';
const BOARD_FULL = 'annotation limit reached';
const AUTO_FRAMING_COOLDOWN_MS = 2_600;

export interface AnnotationsManagerOptions extends Pick<ResolveContext, 'viewer' | 'placeSearch' | 'resolveTarget'> {
  renderer: AnnotationRenderer;
}

/** The board of marks that the agent, links and the draw tool share. */
export class AnnotationsManager {
  readonly #options: AnnotationsManagerOptions;
  readonly #lifetime = new Lifetime();
  readonly #board = new Map<string, AnnotationRecord>();
  readonly #outlineListeners = new Listeners<OutlineEvent>('[Annotations] outline listener');
  readonly #queueOutline: ReturnType<typeof createOutlineQueue>;
  readonly #lookingUp = new WeakSet<AnnotationRecord>();
  /** `clear` aborts it, and with it every call and lookup that is under way. */
  #generation = new AbortController();
  #lastId = 0;
  #isFading = false;
  #mayFrameAt = 0;

  constructor(options: AnnotationsManagerOptions) {
    this.#options = options;
    this.#queueOutline = createOutlineQueue();
  }

  /** Never rejects: a spec that fails is an item of the result. */
  async annotate(
    given: AnnotationSpec | readonly AnnotationSpec[],
    { clearPrevious = false, persist = true, flyTo = false, keepCamera = false }: AnnotateOptions = {},
  ): Promise<AnnotateResult> {
    const nothing = { ok: false, drawn: 0, failed: 0, ids: [], results: [] };
    if (this.#lifetime.destroyed) return { ...nothing, error: 'destroyed' };
    if (clearPrevious) this.clear();
    const { viewer, placeSearch, resolveTarget, renderer } = this.#options;
    const { signal } = this.#generation;
    const specs = [given].flat().map((spec): AnnotationSpec => Object(spec));
    const context = { viewer, placeSearch, resolveTarget, allowDistant: flyTo, signal };
    const outcomes = await Promise.allSettled(specs.map((spec) => resolveSpec(spec, context)));
    if (signal.aborted) return { ...nothing, aborted: true };

    const results = outcomes.map((outcome, index): AnnotationItemResult => {
      const spec = specs[index]!;
      try {
        return outcome.status === 'fulfilled'
          ? this.#place(spec, outcome.value, persist)
          : failureOf(spec, outcome.reason);
      } catch (error) {
        return failureOf(spec, error);
      }
    });
    const ids = results.flatMap((item) => (item.ok ? item.id : []));
    if (ids.length > 0) {
      renderer.sync();
      this.#startFading();
      if (!keepCamera) this.#frame(ids, flyTo);
    }
    const capped = results.some((item) => !item.ok && item.error === BOARD_FULL);
    return { ok: ids.length > 0, drawn: ids.length, failed: results.length - ids.length, ids, results, capped };
  }

  clear(): void {
    this.#generation.abort();
    this.#generation = new AbortController();
    for (const record of this.list()) this.#remove(record);
  }

  fadeOutAll(): void {
    const fadeStart = performance.now();
    for (const record of this.#board.values()) Object.assign(record, { expiring: true, ttlMs: 0, fadeStart });
    this.#startFading();
  }

  count(): number {
    return this.#board.size;
  }

  /** The oldest first. */
  list(): AnnotationRecord[] {
    return [...this.#board.values()];
  }

  onOutlineEvent(listener: (event: OutlineEvent) => void): () => void {
    return this.#outlineListeners.add(listener);
  }

  demo(): Promise<AnnotateResult> {
    return this.annotate(DEMO_SPECS, { flyTo: true, clearPrevious: true });
  }

  tour(): ReturnType<typeof playTour> {
    this.clear();
    return playTour(this.#options.viewer, (spec) => this.annotate(spec), this.#lifetime.signal);
  }

  destroy(): void {
    if (this.#lifetime.destroyed) return;
    this.#lifetime.destroy();
    this.clear();
    this.#outlineListeners.clear();
    this.#options.renderer.destroy();
  }

  /** Adds a mark, or restyles or refreshes the one that stands for the same thing. */
  #place(spec: AnnotationSpec, found: Resolution, persist: boolean): AnnotationSuccess {
    const record = buildRecord(spec, found, { id: `anno-${++this.#lastId}`, now: performance.now(), persist });
    const isByHand = found.source === 'manual';
    const held = this.list().find((other) => isDuplicate(other, record, { isByHand }));
    if (held && held.color === record.color && hasSameLabel(held, record)) {
      Object.assign(held, { createdAt: record.createdAt, ttlMs: record.ttlMs, expiring: false, fadeStart: null });
      if (!held.ring) this.#startOutline(held, found);
      return { ...successOf(held, found), duplicate: true };
    }
    if (!held && this.#board.size >= ANNOTATION_LIMIT) throw new Error(BOARD_FULL);
    if (held?.ring && record.pendingOutline && !record.ring)
      Object.assign(record, outlineOf(held), { anchor: held.anchor });
    // The old mark goes only once the new one is drawn.
    this.#add(record);
    if (held) this.#remove(held);
    this.#startOutline(record, found);
    return { ...successOf(record, found), ...(held && { duplicate: true }) };
  }

  #add(record: AnnotationRecord): void {
    this.#board.set(record.id, record);
    holdContinuousRender(RENDER_HOLD);
    try {
      this.#options.renderer.add(record);
    } catch (error) {
      this.#remove(record);
      throw error;
    }
  }

  #remove(record: AnnotationRecord): void {
    this.#board.delete(record.id);
    if (this.#board.size === 0) releaseContinuousRender(RENDER_HOLD);
    try {
      this.#options.renderer.remove(record);
    } catch (error) {
      console.warn('[Annotations] A mark could not be removed:', error);
    }
  }

  #startOutline(record: AnnotationRecord, { resolveOutline }: Resolution): void {
    if (!resolveOutline || this.#lookingUp.has(record)) return;
    this.#lookingUp.add(record);
    record.pendingOutline = true;
    this.#queueOutline({
      lookUp: resolveOutline,
      signal: this.#generation.signal,
      isStale: () => !this.#board.has(record.id),
      complete: (outcome) => this.#completeOutline(record, outcome),
    });
  }

  #completeOutline(record: AnnotationRecord, outcome: OutlineOutcome): void {
    const { renderer } = this.#options;
    const outline = outcome && 'ring' in outcome ? outcome : null;
    this.#lookingUp.delete(record);
    record.pendingOutline = false;
    record.outlineUnavailable = isFeatureSourceUnavailable(outcome);
    if (outline) Object.assign(record, outlineOf(outline), { anchor: pointOf(outline) });
    if (outline || record.outlineUnavailable) renderer.update(record);
    for (const other of outline && record.type === 'area' ? this.list() : []) {
      if (other !== record && other.type === 'area' && !other.pendingOutline && hasSameOutline(other, record))
        this.#remove(other);
    }
    renderer.sync();
    this.#outlineListeners.publish({
      id: record.id,
      label: record.label,
      target: record.targetKey,
      status: outline ? 'resolved' : record.outlineUnavailable ? 'unavailable' : 'failed',
      ...(record.outlineUnavailable && { message: OUTLINE_UNAVAILABLE }),
      ...(outline?.synthesized && { approximate: true }),
    });
  }

  #startFading(): void {
    if (this.#isFading) return;
    this.#isFading = true;
    this.#lifetime.frame(() => this.#fade());
  }

  /** The renderer reads the opacities when it draws the next frame. */
  #fade(): void {
    const now = performance.now();
    this.#isFading = false;
    for (const record of this.#board.values()) {
      record.alpha = opacityAt(record, now);
      if (now >= fadeOutStart(record) + ANNOTATION_FADE_OUT_MS) this.#remove(record);
      else if (record.alpha < 1 || record.ttlMs !== null) this.#startFading();
    }
  }

  #frame(ids: readonly string[], flyTo: boolean): void {
    const { viewer } = this.#options;
    const records = [...new Set(ids)].flatMap((id) => this.#board.get(id) ?? []);
    const now = performance.now();
    try {
      if (flyTo) navigation.order('location', () => flyToMark(viewer, records[0]!));
      else if (now >= this.#mayFrameAt && frameOffScreenMarks(viewer, records))
        this.#mayFrameAt = now + AUTO_FRAMING_COOLDOWN_MS;
    } catch (error) {
      console.warn('[Annotations] The marks could not be framed:', error);
    }
  }
}
