import { clamp } from '../../lib/clamp.ts';
import { KEPT_LABEL_GAP_PX } from '../labels/labelArbiter.ts';
import { LabelGrid, type LabelRect } from '../labels/labelGrid.ts';
import { LABEL_ARBITER_TIMING, labelTemporalAlpha, placementOn } from '../labels/labelState.ts';
import { CollisionDomain } from './collisionDomain.ts';
import { leastCovering } from './leastCovering.ts';
import type { OccluderRect } from './occluders.ts';
import type { OverlayLabel, OverlayView } from './overlayLabel.ts';
import type { OverlaySource } from './overlaySource.ts';
import type { SettledEntry } from './settledEntry.ts';

/** While the camera moves, places are given out anew as often as this. */
const CAMERA_SOLVE_INTERVAL_MS = 125;
/** Labels that would hardly be seen take no part. Those outside the keyhole are usually fainter. */
const FAINTEST_LABEL = 0.02;

/** Across so many pixels a label vanishes before another one, should its own fade be too slow. */
const TOUCHING_PX = 2;

export interface ArrangeOptions {
  sources: ReadonlyMap<string, OverlaySource>;
  view: OverlayView;
  /** The page's panels, which labels keep clear of. */
  occluders: readonly OccluderRect[];
  /** Monotonic milliseconds. */
  now: number;
  /** Something was published, or the picture came to rest: all places are given out anew. */
  solve: boolean;
  cameraMoving: boolean;
}

/**
 * Decides which labels a frame shows, where and how strongly. What the user chose always shows. All others get their
 * places from one arbiter per collision group, a few times a second. In between they follow their anchors, and whoever
 * comes too close to a more important one fades away before the two touch.
 */
export class Arrangement {
  /** What to paint, from back to front; only the first `count` belong to this frame. */
  readonly shown: OverlayLabel[] = [];
  count = 0;
  /** Something is still fading, so another frame is needed. */
  changing = false;
  selectedCount = 0;
  fadingCount = 0;
  solveMs = 0;

  /** Those with few labels first: they choose before the crowds. */
  #domains: CollisionDomain[] = [];
  readonly #byGroup = new Map<string, CollisionDomain>();
  readonly #chosen: OverlayLabel[] = [];
  readonly #followers: OverlayLabel[] = [];
  #followerCount = 0;
  readonly #placed = new LabelGrid();
  readonly #leaving = new LabelGrid();
  #frame = 0;
  #lastAt = 0;

  arrange(options: ArrangeOptions): void {
    const { view, now } = options;
    this.#frame += 1;
    this.count = 0;
    this.changing = false;
    if (options.solve) this.#regroup(options.sources);
    this.#placeChosen(options);
    this.#solveWhereDue(options);
    this.#gatherFollowers(view, now);
    this.#keepApart(options.occluders, now);
    sortForPainting(this.shown, this.count);
    this.#lastAt = now;
  }

  /** When labels that had to give way may come back. */
  get nextReturnAt(): number {
    let next = Number.POSITIVE_INFINITY;
    for (const { arbiter } of this.#domains) next = Math.min(next, arbiter.nextReturnAt);
    return next;
  }

  get solveRevision(): number {
    return this.#sum(({ arbiter }) => arbiter.solveRevision);
  }

  get candidateCount(): number {
    return this.#sum(({ demand }) => demand);
  }

  get projectedCount(): number {
    return this.#sum(({ projectedCount }) => projectedCount);
  }

  /** Keeps the arbiters' memory of a label in step with what its layer publishes. */
  notePublished(entry: SettledEntry, before: SettledEntry | undefined): void {
    if (before && (before.isProtected !== entry.isProtected || before.collisionGroup !== entry.collisionGroup)) {
      this.forget(before);
    }
    // The cooldown is for labels that had to give way, not for those that come back with their layer.
    const state = this.#byGroup.get(entry.collisionGroup)?.arbiter.states.get(entry.key);
    if (!before && state) state.cooldownUntil = 0;
  }

  /** Lets a label start afresh, as if it had never been on show. */
  forget({ collisionGroup, key }: SettledEntry): void {
    this.#byGroup.get(collisionGroup)?.arbiter.remove(key);
  }

  isShown(label: OverlayLabel): boolean {
    return label.shownIn === this.#frame;
  }

  #regroup(sources: ReadonlyMap<string, OverlaySource>): void {
    for (const domain of this.#domains) domain.clear();
    for (const source of sources.values()) {
      if (!source.isShown) continue;
      for (const [group, labels] of source.groups) this.#domain(group).add(source, labels);
    }
    this.#domains.sort((a, b) => a.demand - b.demand);
  }

  #domain(group: string): CollisionDomain {
    let domain = this.#byGroup.get(group);
    if (!domain) {
      domain = new CollisionDomain(group);
      this.#byGroup.set(group, domain);
      this.#domains.push(domain);
    }
    return domain;
  }

  /** Gives every chosen label the side on which it covers least, the most important first. */
  #placeChosen({ sources, view, occluders }: ArrangeOptions): void {
    const chosen = this.#chosen;
    let count = 0;
    for (const source of sources.values()) {
      if (!source.isShown) continue;
      for (const label of source.protectedLabels) {
        if (!this.#locate(label, view)) continue;
        label.arrange(view);
        chosen[count] = label;
        count += 1;
      }
    }
    chosen.length = count;
    if (count > 1) chosen.sort((a, b) => b.priority - a.priority || compareKeys(a, b));
    for (let index = 0; index < count; index += 1) {
      const label = chosen[index]!;
      label.placement = leastCovering(label, occluders, chosen, index);
      label.side = label.placement.corner;
      label.paintAlpha = label.alpha;
    }
    if (count > 1) chosen.sort(compareKeys);
    for (const label of chosen) this.#show(label);
    this.selectedCount = count;
  }

  #solveWhereDue({ view, occluders, now, solve, cameraMoving }: ArrangeOptions): void {
    const isDue = ({ lastSolveAt, solveIntervalMs }: CollisionDomain) =>
      solve ||
      now - lastSolveAt >= (cameraMoving ? Math.min(CAMERA_SOLVE_INTERVAL_MS, solveIntervalMs) : solveIntervalMs);
    if (!this.#domains.some(isDue)) return;
    const startedAt = performance.now();
    const waiting = new Set(this.#domains.filter(isDue));
    for (const domain of waiting) {
      const taken: LabelRect[] = [...occluders, ...this.#chosen.map(({ placement }) => placement!.rect)];
      for (const other of this.#domains) {
        // While the picture is still, a crowd makes room for a group that chooses before it.
        if (other === domain || (waiting.has(other) && !cameraMoving)) continue;
        for (const { selected, lastPlacement } of other.ranked) if (selected) taken.push(lastPlacement.rect);
      }
      waiting.delete(domain);
      const candidates = this.#candidates(domain, view);
      domain.arbiter.solve(candidates, {
        now,
        capacity: Math.min(domain.capacity, candidates.length),
        demandByLayer: domain.demandBySource,
        limitsByLayer: domain.limitsBySource,
        collectDiagnostics: false,
        taken,
        steady: cameraMoving ? 'moving' : 'still',
      });
      domain.lastSolveAt = now;
      domain.ranked = [...domain.arbiter.states.values()].sort(
        (a, b) => b.lastCandidate.priority - a.lastCandidate.priority,
      );
    }
    this.solveMs = performance.now() - startedAt;
  }

  #candidates(domain: CollisionDomain, view: OverlayView): OverlayLabel[] {
    const offered = domain.cohort((label) => this.#locate(label, view));
    for (const label of offered) label.arrange(view);
    return offered.filter(({ keyholeAlpha, clearance }) => keyholeAlpha > FAINTEST_LABEL && clearance === 1);
  }

  /** Looks where the labels are now that the arbiters put on show, or lately took off. */
  #gatherFollowers(view: OverlayView, now: number): void {
    this.#followerCount = 0;
    this.fadingCount = 0;
    for (const { arbiter, ranked } of this.#domains) {
      for (const state of ranked) {
        const temporalAlpha = labelTemporalAlpha(state, now);
        if (temporalAlpha === 0 && !state.selected) continue;
        const label = state.lastCandidate;
        const isHere = this.#locate(label, view);
        if (isHere) label.arrange(view);
        const placement = isHere ? placementOn(label, state.corner) : undefined;
        if (!placement) {
          arbiter.dismiss(state.key, now, { fade: false });
          continue;
        }
        if (temporalAlpha < 1) this.changing = true;
        state.lastPlacement = placement;
        label.placement = placement;
        label.paintAlpha = label.alpha * temporalAlpha;
        label.phase = !state.selected
          ? 'leaving'
          : temporalAlpha === 0 || label.presence === 0
            ? 'arriving'
            : 'staying';
        label.arbiter = arbiter;
        this.#followers[this.#followerCount] = label;
        this.#followerCount += 1;
        if (state.selected) this.selectedCount += 1;
        else this.fadingCount += 1;
      }
    }
  }

  /** Between two solves labels drift towards each other; the less important one goes before they touch. */
  #keepApart(occluders: readonly OccluderRect[], now: number): void {
    const placed = this.#placed;
    const leaving = this.#leaving;
    placed.clear();
    leaving.clear();
    for (const rect of occluders) placed.add(rect);
    for (const { placement } of this.#chosen) placed.add(placement!.rect);
    const step = clamp((now - this.#lastAt) / LABEL_ARBITER_TIMING.fadeInMs, 0, 1);

    for (let index = 0; index < this.#followerCount; index += 1) {
      const label = this.#followers[index]!;
      if (label.phase !== 'staying') continue;
      const gap = placed.gap(label.placement!.rect, KEPT_LABEL_GAP_PX);
      if (gap < KEPT_LABEL_GAP_PX) label.arbiter!.dismiss(label.key, now, { fade: gap > 0 });
      if (this.#showBeside(label, gap, step)) placed.add(label.placement!.rect);
    }
    for (let index = 0; index < this.#followerCount; index += 1) {
      const label = this.#followers[index]!;
      if (label.phase !== 'leaving') continue;
      const gap = placed.gap(label.placement!.rect, TOUCHING_PX);
      if (this.#showBeside(label, gap, 0)) leaving.add(label.placement!.rect);
    }
    for (let index = 0; index < this.#followerCount; index += 1) {
      const label = this.#followers[index]!;
      if (label.phase !== 'arriving') continue;
      const { rect } = label.placement!;
      const gap = placed.gap(rect, TOUCHING_PX);
      if (gap === 0) label.arbiter!.dismiss(label.key, now, { fade: false });
      // Its predecessor is still fading out there.
      else if (leaving.gap(rect, TOUCHING_PX) === 0) label.presence = 0;
      else if (this.#showBeside(label, gap, step)) placed.add(rect);
    }
  }

  /** Shows the label as strongly as its nearest neighbour allows; false when that leaves nothing. */
  #showBeside(label: OverlayLabel, gapPx: number, step: number): boolean {
    const room = Math.min(1, gapPx / TOUCHING_PX);
    if (label.presence + step < room) this.changing = true;
    label.presence = Math.min(room, label.presence + step);
    if (label.presence === 0) return false;
    label.paintAlpha *= label.presence;
    this.#show(label);
    return true;
  }

  /** Looks at each label once a frame. */
  #locate(label: OverlayLabel, view: OverlayView): boolean {
    if (label.locatedIn !== this.#frame) {
      label.locatedIn = this.#frame;
      try {
        label.isLocated = label.source.isShown && label.locate(view);
      } catch {
        // The publisher's own functions may fail; the label then sits this frame out.
        label.isLocated = false;
      }
    }
    return label.isLocated;
  }

  #sum(read: (domain: CollisionDomain) => number): number {
    return this.#domains.reduce((sum, domain) => sum + read(domain), 0);
  }

  #show(label: OverlayLabel): void {
    this.shown[this.count] = label;
    this.count += 1;
    label.shownIn = this.#frame;
  }
}

/** By lane, then by z-index. Almost sorted already, and stable. */
function sortForPainting(labels: OverlayLabel[], count: number): void {
  for (let index = 1; index < count; index += 1) {
    const label = labels[index]!;
    const { lane, zIndex } = label.entry;
    let at = index;
    for (; at > 0; at -= 1) {
      const before = labels[at - 1]!.entry;
      if (before.lane < lane || (before.lane === lane && before.zIndex <= zIndex)) break;
      labels[at] = labels[at - 1]!;
    }
    labels[at] = label;
  }
}

function compareKeys(a: OverlayLabel, b: OverlayLabel): number {
  return a.key < b.key ? -1 : a.key > b.key ? 1 : 0;
}
