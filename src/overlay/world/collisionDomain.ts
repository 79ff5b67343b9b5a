import { BoundedCandidateHeap } from '../labels/candidateHeap.ts';
import { LabelArbiter } from '../labels/labelArbiter.ts';
import type { LabelState } from '../labels/labelState.ts';
import type { OverlayLabel } from './overlayLabel.ts';
import { MAX_COHORT_LIMIT, type OverlaySource } from './overlaySource.ts';

/** Most labels that all sources together may show in the group of cards. */
const AMBIENT_CARD_COLLISION_CAPACITY = 1150;
const CARD_GROUP = 'ambient-card';

/** Labels of one collision group, from all sources: they compete with each other for a capacity of their own. */
export class CollisionDomain {
  readonly arbiter = new LabelArbiter<OverlayLabel>();
  readonly demandBySource = new Map<string, number>();
  readonly limitsBySource = new Map<string, number>();
  demand = 0;
  capacity = 0;
  /** Anchors that move by themselves get new places as often as this. */
  solveIntervalMs = Number.POSITIVE_INFINITY;
  lastSolveAt = Number.NEGATIVE_INFINITY;
  /** What is or lately was on show, the most important first. */
  ranked: LabelState<OverlayLabel>[] = [];
  /** How many of its labels were in sight at the last solve. */
  projectedCount = 0;

  readonly #group: string;
  readonly #labels = new Map<OverlaySource, readonly OverlayLabel[]>();

  constructor(group: string) {
    this.#group = group;
  }

  clear(): void {
    this.#labels.clear();
    this.demandBySource.clear();
    this.limitsBySource.clear();
    this.demand = 0;
    this.capacity = 0;
    this.solveIntervalMs = Number.POSITIVE_INFINITY;
  }

  add(source: OverlaySource, labels: readonly OverlayLabel[]): void {
    const { collisionCapacity, maxVisible, moving, solveIntervalMs } = source.options;
    this.#labels.set(source, labels);
    this.demandBySource.set(source.id, labels.length);
    this.limitsBySource.set(source.id, maxVisible);
    this.demand += labels.length;
    this.capacity =
      this.#group === CARD_GROUP
        ? Math.min(AMBIENT_CARD_COLLISION_CAPACITY, this.capacity + collisionCapacity)
        : Math.max(this.capacity, collisionCapacity);
    if (moving) this.solveIntervalMs = Math.min(this.solveIntervalMs, solveIntervalMs);
  }

  /** Those in sight, as many of each source as it may offer. */
  cohort(isInSight: (label: OverlayLabel) => boolean): OverlayLabel[] {
    const { selectedKeys } = this.arbiter;
    const offered: OverlayLabel[] = [];
    for (const [{ options }, labels] of this.#labels) {
      const cohort = selectBoundedOverlayCohort(labels.filter(isInSight), options.cohortLimit, selectedKeys);
      offered.push(...farApart(cohort, selectedKeys));
    }
    this.projectedCount = offered.length;
    return offered;
  }
}

/**
 * At most `limit` labels: those on show, then the most important. Equals are taken evenly from everywhere, and always
 * the same ones.
 */
function selectBoundedOverlayCohort(
  labels: readonly OverlayLabel[],
  limit: number,
  selectedKeys: ReadonlySet<string>,
): readonly OverlayLabel[] {
  if (labels.length <= limit) return labels;
  const heap = new BoundedCandidateHeap<OverlayLabel>(limit, MAX_COHORT_LIMIT);
  for (const label of labels) heap.consider(label, selectedKeys.has(label.key));
  return heap.values();
}

/** Leaves out labels whose anchor is too close to another's of the same source; those on show stay. */
function farApart(labels: readonly OverlayLabel[], selectedKeys: ReadonlySet<string>): readonly OverlayLabel[] {
  if (!labels.some(({ entry }) => entry.minAnchorSeparationPx > 0)) return labels;
  const shownFirst = labels.toSorted((a, b) => Number(selectedKeys.has(b.key)) - Number(selectedKeys.has(a.key)));
  const kept: OverlayLabel[] = [];
  for (const label of shownFirst) {
    const separation = label.entry.minAnchorSeparationPx * label.scale;
    const isFree = kept.every(
      (other) =>
        Math.hypot(other.screenX - label.screenX, other.screenY - label.screenY) >=
        Math.max(separation, other.entry.minAnchorSeparationPx * other.scale),
    );
    if (isFree) kept.push(label);
  }
  return kept;
}
