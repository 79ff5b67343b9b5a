import { clamp } from '../../lib/clamp.ts';
import { grown, LabelGrid, type LabelRect } from './labelGrid.ts';
import {
  byId,
  demandEntries,
  type LabelDemand,
  type LabelShare,
  type LabelStrategy,
  normalizeLabelStrategy,
  shareCapacity,
  wholeCount,
} from './labelQuotas.ts';

export type { LabelRect } from './labelGrid.ts';

export const LABEL_ARBITER_TIMING = Object.freeze({
  fadeInMs: 150,
  fadeOutMs: 300,
  /** Labels younger than this are kept before all others of their layer. */
  minimumLifetimeMs: 2500,
  /** Added to the fade-out: for so long a dropped label stays away, so that it doesn't flicker. */
  cooldownMs: 1200,
});

/** From the drop to the return, at the earliest. */
const BLOCKED_MS = LABEL_ARBITER_TIMING.fadeOutMs + LABEL_ARBITER_TIMING.cooldownMs;
/** The sides looked at are kept as bits of one number. */
const MOST_PLACEMENTS = 31;
/** Room a new label needs on every side. */
const NEW_LABEL_GAP_PX = 4;
/** With so little room a steady solve takes a label off. */
export const KEPT_LABEL_GAP_PX = 4;
/** A new label needs more, lest rounding to whole pixels takes it off again; and much more in a moving picture. */
const STEADY_LABEL_GAP_PX = 6;
const MOVING_LABEL_GAP_PX = 14;

/** One place that a label may take. */
export interface LabelPlacement {
  /** Names the side; a label keeps to the side it was shown on. */
  corner: string;
  rect: LabelRect;
  leadFromX?: number;
  leadFromY?: number;
}

export interface LabelCandidate {
  /** Identity from solve to solve. */
  readonly key: string;
  /** The competitor whose quota the label counts for. */
  readonly layerId: string;
  /** The thing's own id within its layer. */
  readonly sourceId: unknown;
  readonly priority?: number;
  /** How much of it shows at its place in the keyhole; at 0 it doesn't take part. */
  readonly keyholeAlpha: number;
  readonly centerDistance?: number;
  /** In order of preference. */
  readonly placements: readonly LabelPlacement[];
  /** The anchor. */
  readonly screenX?: number;
  readonly screenY?: number;
  /** Without fades, cooldown and remembered side. */
  readonly stateless?: boolean;
}

/** What the arbiter remembers of a label that is or was on show. Times in milliseconds. */
export interface LabelState<Candidate extends LabelCandidate = LabelCandidate> {
  readonly key: string;
  selected: boolean;
  selectedAt: number;
  enterStartedAt: number;
  exitStartedAt: number | null;
  cooldownUntil: number;
  corner: string | null;
  stateless: boolean;
  lastCandidate: Candidate;
  lastPlacement: LabelPlacement;
  /** The solve that accepted it last. */
  acceptedIn: number;
}

export interface LabelSolveOptions {
  now?: number;
  /** Labels to show in total. */
  capacity?: number;
  /** How many labels each layer would like to show; those not named ask for all their candidates. */
  demandByLayer?: LabelDemand;
  limitsByLayer?: ReadonlyMap<string, number>;
  strategy?: unknown;
  layerWeights?: Readonly<Record<string, number>>;
  /** Offer labels that are on show their place first. */
  preserveIncumbents?: boolean;
  collectDiagnostics?: boolean;
  /** Places that are not to be had. */
  taken?: readonly LabelRect[];
  /**
   * For a crowd that must neither jump nor overlap, and that looks the same after solving again. A label on show keeps
   * its side or goes. Small layers choose before large ones; while the picture is still, a more important newcomer
   * may take the place of a label on show.
   */
  steady?: 'still' | 'moving' | false;
}

export interface LabelDiagnostics {
  strategy: LabelStrategy;
  capacity: number;
  selectedCount: number;
  quotas: Record<string, number>;
  demand: Record<string, number>;
  labelsByLayer: Record<string, number>;
  solveRevision: number;
  spatialQueueBuildCount: number;
  spatialQueueNextCount: number;
  eligibleIncumbents: number;
  retainedIncumbents: number;
}

export interface LabelRenderEntry<Candidate extends LabelCandidate = LabelCandidate> {
  candidate: Candidate;
  placement: LabelPlacement;
  temporalAlpha: number;
  selected: boolean;
}

/** A candidate while a solve looks at it. */
interface Entrant<Candidate extends LabelCandidate> {
  candidate: Candidate;
  state: LabelState<Candidate> | undefined;
  layer: Competitor;
  /** Was on show before this solve, and has a history to keep. */
  shown: boolean;
  tried: boolean;
  priority: number;
  band: number;
}

interface Competitor extends LabelShare {
  candidates: number;
  limit: number;
  accepted: number;
  /** The solve that it takes part in. */
  solve: number;
}

/**
 * Decides which of many labels are shown, and where, so that none touch. It works on rectangles alone and knows nothing
 * of the globe. Layers share the capacity by quota; labels on show are kept where that is possible; the others follow by
 * importance, and among equals so that they spread over the screen.
 */
export class LabelArbiter<Candidate extends LabelCandidate = LabelCandidate> {
  /** In order of creation. */
  readonly states = new Map<string, LabelState<Candidate>>();
  readonly selectedKeys = new Set<string>();
  solveRevision = 0;
  /** When the next of the labels that had to go may come back; infinite when there is none. */
  nextReturnAt = Number.POSITIVE_INFINITY;

  #stateList: LabelState<Candidate>[] = [];
  #diagnostics: LabelDiagnostics | null = null;
  #activeIds: string[] = [];

  // Scratch of one solve, kept to be filled again.
  readonly #grid = new LabelGrid();
  readonly #layers = new Map<string, Competitor>();
  readonly #pool: Entrant<Candidate>[] = [];
  readonly #seen = new Map<string, number>();
  #entrants: Entrant<Candidate>[] = [];
  #waiting: Entrant<Candidate>[] = [];
  readonly #crowd = new Crowd();
  #anchors = new Float64Array(512);
  #accepted = 0;
  #capacity = 0;
  #now = 0;
  #gapPx = NEW_LABEL_GAP_PX;
  #steady = false;
  #queues = 0;
  #picks = 0;

  solve(
    candidates: readonly (Candidate | null | undefined)[] | null | undefined,
    options: LabelSolveOptions = {},
  ): LabelDiagnostics | null {
    const { now = Date.now(), preserveIncumbents = true, collectDiagnostics = true, taken = [], steady } = options;
    this.solveRevision += 1;
    this.#now = now;
    this.#accepted = 0;
    this.#steady = Boolean(steady);
    this.#gapPx = steady === 'moving' ? MOVING_LABEL_GAP_PX : steady ? STEADY_LABEL_GAP_PX : NEW_LABEL_GAP_PX;
    this.#queues = 0;
    this.#picks = 0;
    this.#grid.clear();
    for (const rect of taken) this.#grid.add(rect);

    this.#takeIn(candidates ?? []);
    const layers = this.#shareOut(options);
    const ids = layers.map(({ id }) => id);
    const keepIncumbents =
      preserveIncumbents && ids.length === this.#activeIds.length && ids.every((id, at) => id === this.#activeIds[at]);
    this.#activeIds = ids;

    if (steady) layers.sort((a, b) => a.demand - b.demand || byId(a, b));
    if (steady === 'moving') for (const layer of layers) this.#keepShown(layer);
    for (const layer of layers) {
      if (!steady && keepIncumbents) this.#keepIncumbents(layer);
      this.#fill(layer, layer.quota);
    }
    this.#fill(null, this.#capacity);

    this.#diagnostics = collectDiagnostics ? this.#describe(layers, normalizeLabelStrategy(options.strategy)) : null;
    this.#settle();
    return this.#diagnostics;
  }

  /** What to paint now; may be called every frame, also between solves. Records in `out` are used again. */
  renderEntries(
    candidates: ReadonlyMap<string, Candidate> | readonly Candidate[],
    now = Date.now(),
    out: LabelRenderEntry<Candidate>[] = [],
    limitsByLayer: ReadonlyMap<string, number> | null = null,
  ): LabelRenderEntry<Candidate>[] {
    const byKey = Array.isArray(candidates)
      ? new Map((candidates as readonly Candidate[]).map((candidate) => [candidate.key, candidate]))
      : (candidates as ReadonlyMap<string, Candidate>);
    const painted = new Map<string, number>();
    if (limitsByLayer) {
      for (const state of this.#stateList) {
        const { layerId } = byKey.get(state.key) ?? state.lastCandidate;
        if (state.selected) painted.set(layerId, (painted.get(layerId) ?? 0) + 1);
      }
    }
    let count = 0;
    for (const state of this.#stateList) {
      const temporalAlpha = labelTemporalAlpha(state, now);
      if (temporalAlpha <= 0) continue;
      const candidate = byKey.get(state.key) ?? state.lastCandidate;
      if (limitsByLayer && !state.selected) {
        const others = painted.get(candidate.layerId) ?? 0;
        if (others >= (limitsByLayer.get(candidate.layerId) ?? Number.POSITIVE_INFINITY)) continue;
        painted.set(candidate.layerId, others + 1);
      }
      const placement =
        placementOn(candidate, state.corner) ??
        candidate.placements.find(({ rect }) => isValid(rect)) ??
        state.lastPlacement;
      const entry = out[count];
      if (entry) Object.assign(entry, { candidate, placement, temporalAlpha, selected: state.selected });
      else out.push({ candidate, placement, temporalAlpha, selected: state.selected });
      count += 1;
    }
    out.length = count;
    return out;
  }

  /** Per layer the ids of the things whose labels are on show. */
  liveIdentities({ includeFading = true, now = Date.now() } = {}): Map<string, Set<unknown>> {
    const identities = new Map<string, Set<unknown>>();
    for (const { selected, exitStartedAt, lastCandidate } of this.#stateList) {
      const fading = exitStartedAt !== null && now - exitStartedAt < LABEL_ARBITER_TIMING.fadeOutMs;
      if (!selected && !(includeFading && fading)) continue;
      const { layerId, sourceId } = lastCandidate;
      if (!layerId || sourceId === null || sourceId === undefined) continue;
      const ids = identities.get(layerId);
      if (ids) ids.add(sourceId);
      else identities.set(layerId, new Set([sourceId]));
    }
    return identities;
  }

  /** Takes a label off between solves. It fades out, unless it is out of sight already. */
  dismiss(key: string, now = Date.now(), { fade = true } = {}): void {
    const state = this.states.get(key);
    if (!state?.selected) return;
    leave(state, now);
    if (!fade) state.exitStartedAt = now - LABEL_ARBITER_TIMING.fadeOutMs;
    this.nextReturnAt = Math.min(this.nextReturnAt, state.cooldownUntil);
    this.selectedKeys.delete(key);
  }

  /** Forgets a label at once. */
  remove(key: string): void {
    const state = this.states.get(key);
    if (!state) return;
    this.states.delete(key);
    this.selectedKeys.delete(key);
    this.#stateList.splice(this.#stateList.indexOf(state), 1);
  }

  clear(): void {
    this.states.clear();
    this.selectedKeys.clear();
    this.#stateList = [];
    this.#activeIds = [];
    this.#entrants = [];
    this.#pool.length = 0;
    this.#layers.clear();
    this.#seen.clear();
    this.#diagnostics = null;
    this.solveRevision = 0;
    this.nextReturnAt = Number.POSITIVE_INFINITY;
  }

  activeStateCount(): number {
    return this.#stateList.length;
  }

  activeStateAt(index: number): LabelState<Candidate> | undefined {
    return this.#stateList[index];
  }

  diagnostics(): LabelDiagnostics | null {
    return this.#diagnostics && { ...this.#diagnostics };
  }

  /** Ranks the candidates that can be shown, each key once. */
  #takeIn(candidates: readonly (Candidate | null | undefined)[]): void {
    const solve = this.solveRevision;
    let count = 0;
    for (const candidate of candidates) {
      if (!candidate?.key || !candidate.layerId || !(candidate.keyholeAlpha > 0)) continue;
      if (this.#seen.get(candidate.key) === solve) continue;
      this.#seen.set(candidate.key, solve);
      const layer = this.#competitor(candidate.layerId);
      layer.candidates += 1;
      const state = this.states.get(candidate.key);
      const entrant = this.#pool[count] ?? ({} as Entrant<Candidate>);
      this.#pool[count] = entrant;
      this.#entrants[count] = entrant;
      count += 1;
      entrant.candidate = candidate;
      entrant.state = state;
      entrant.layer = layer;
      entrant.shown = Boolean(state?.selected) && !candidate.stateless;
      entrant.tried = false;
      entrant.priority = candidate.priority || 0;
      entrant.band = candidate.keyholeAlpha >= 0.999 ? 8 : Math.floor(8 * candidate.keyholeAlpha);
    }
    this.#entrants.length = count;
    this.#entrants.sort(this.#steady ? compareShownFirst : compareEntrants);
    if (this.#seen.size > 4 * count + 64) this.#seen.clear();
  }

  #competitor(id: string): Competitor {
    let layer = this.#layers.get(id);
    if (!layer) {
      layer = { id, demand: 0, weight: 1, quota: 0, candidates: 0, limit: 0, accepted: 0, solve: 0 };
      this.#layers.set(id, layer);
    }
    if (layer.solve !== this.solveRevision) {
      layer.solve = this.solveRevision;
      layer.demand = 0;
      layer.candidates = 0;
      layer.accepted = 0;
    }
    return layer;
  }

  /** The competing layers, sorted by id, each with its quota. */
  #shareOut({
    capacity = 0,
    demandByLayer = {},
    limitsByLayer,
    strategy,
    layerWeights = {},
  }: LabelSolveOptions): Competitor[] {
    for (const [id, demand] of demandEntries(demandByLayer)) {
      if (wholeCount(demand) > 0) this.#competitor(String(id)).demand = wholeCount(demand);
    }
    const layers: Competitor[] = [];
    let total = 0;
    for (const layer of this.#layers.values()) {
      if (layer.solve !== this.solveRevision) continue;
      layer.limit = limitsByLayer?.get(layer.id) ?? Number.POSITIVE_INFINITY;
      layer.demand = Math.min(layer.demand || layer.candidates, wholeCount(layer.limit));
      layer.weight = layerWeights[layer.id] ?? 1;
      total += layer.demand;
      layers.push(layer);
    }
    layers.sort(byId);
    this.#capacity = Math.min(total, wholeCount(capacity));
    shareCapacity(layers, this.#capacity, normalizeLabelStrategy(strategy));
    return layers;
  }

  /** Labels on show come first, up to their layer's quota, and keep a place even if it touches another layer's. */
  #keepIncumbents(layer: Competitor): void {
    const incumbents = this.#entrants
      .filter((entrant) => entrant.shown && entrant.layer === layer)
      .sort((a, b) => Number(this.#isYoung(b)) - Number(this.#isYoung(a)) || compareIncumbents(a, b));
    for (const entrant of incumbents) {
      if (layer.accepted >= layer.quota || !this.#mayTry(entrant)) continue;
      this.#crowd.reserve(1);
      this.#findFreePlacements(entrant, 0);
      const placement =
        preferredPlacement(entrant, this.#crowd.free[0]!) ?? placementOn(entrant.candidate, entrant.state!.corner);
      const anyPlacement = placement ?? entrant.candidate.placements.find(({ rect }) => isValid(rect));
      if (anyPlacement) this.#accept(entrant, anyPlacement);
    }
  }

  #isYoung({ state }: Entrant<Candidate>): boolean {
    return this.#now - state!.selectedAt < LABEL_ARBITER_TIMING.minimumLifetimeMs;
  }

  #keepShown(layer: Competitor): void {
    for (const entrant of this.#entrants) if (entrant.shown && entrant.layer === layer) this.#keepInPlace(entrant);
  }

  #keepInPlace(entrant: Entrant<Candidate>): void {
    if (!this.#mayTry(entrant)) return;
    const placement = placementOn(entrant.candidate, entrant.state!.corner);
    if (placement && this.#grid.gap(placement.rect, KEPT_LABEL_GAP_PX) >= KEPT_LABEL_GAP_PX) {
      this.#accept(entrant, placement);
    }
  }

  /** Marks the candidate as tried; false when its place can't be had whatever lies there. */
  #mayTry(entrant: Entrant<Candidate>): boolean {
    if (entrant.tried || this.#accepted >= this.#capacity) return false;
    entrant.tried = true;
    const { layer, state, candidate } = entrant;
    if (layer.accepted >= layer.limit) return false;
    return !state || state.selected || Boolean(candidate.stateless) || state.cooldownUntil <= this.#now;
  }

  /**
   * Places new labels of one layer, or of all, until so many are accepted. The list is sorted, so equals stand together.
   * A steady solve meets labels on show before their equals, and keeps them whatever the quota says.
   */
  #fill(layer: Competitor | null, most: number): void {
    const entrants = this.#entrants;
    let start = 0;
    while (start < entrants.length && this.#accepted < this.#capacity) {
      const first = entrants[start]!;
      if (this.#steady && first.shown) {
        if (!layer || first.layer === layer) this.#keepInPlace(first);
        start += 1;
        continue;
      }
      let count = 0;
      for (; start < entrants.length; start += 1) {
        const entrant = entrants[start]!;
        if (entrant.priority !== first.priority || entrant.band !== first.band) break;
        if (entrant.tried || (layer && entrant.layer !== layer)) continue;
        this.#waiting[count] = entrant;
        count += 1;
      }
      const room = most - (layer ? layer.accepted : this.#accepted);
      if (count > 0 && room > 0) this.#spreadOut(count, room);
    }
  }

  /** Places equals, each time the one farthest from all accepted labels, until `room` more are accepted. */
  #spreadOut(count: number, room: number): void {
    this.#queues += 1;
    const crowd = this.#crowd;
    crowd.reserve(count);
    let left = 0;
    for (let index = 0; index < count; index += 1) {
      const entrant = this.#waiting[index]!;
      if (this.#findFreePlacements(entrant, index)) {
        crowd.order[left] = index;
        left += 1;
      } else entrant.tried = true;
    }
    let toPlace = room;
    while (left > 0 && toPlace > 0 && this.#accepted < this.#capacity) {
      const next = crowd.farthest(left);
      const entrant = this.#waiting[next]!;
      this.#picks += 1;
      const placement = this.#mayTry(entrant) ? preferredPlacement(entrant, crowd.free[next]!) : undefined;
      crowd.free[next] = 0;
      if (placement) {
        this.#accept(entrant, placement);
        toPlace -= 1;
      }
      left = this.#thinOut(left, placement?.rect);
    }
  }

  /** Removes from the crowd whoever has no free place beside the latest label, and measures the others' distance to it. */
  #thinOut(count: number, latest: LabelRect | undefined): number {
    const { order, free, boxes, anchors, spread } = this.#crowd;
    const gap = this.#gapPx;
    const leftEdge = latest ? latest.x - gap : Number.POSITIVE_INFINITY;
    const topEdge = latest ? latest.y - gap : 0;
    const rightEdge = latest ? latest.x + latest.w + gap : 0;
    const bottomEdge = latest ? latest.y + latest.h + gap : 0;
    const x = this.#anchors[2 * this.#accepted - 2]!;
    const y = this.#anchors[2 * this.#accepted - 1]!;
    let kept = 0;
    for (let at = 0; at < count; at += 1) {
      const index = order[at]!;
      if (
        boxes[4 * index]! < rightEdge &&
        boxes[4 * index + 2]! > leftEdge &&
        boxes[4 * index + 1]! < bottomEdge &&
        boxes[4 * index + 3]! > topEdge
      ) {
        const { placements } = this.#waiting[index]!.candidate;
        for (let side = 0; side < placements.length && side < MOST_PLACEMENTS; side += 1) {
          const rect = placements[side]!.rect;
          if (rect.x < rightEdge && rect.x + rect.w > leftEdge && rect.y < bottomEdge && rect.y + rect.h > topEdge) {
            free[index]! &= ~(1 << side);
          }
        }
      }
      if (free[index] === 0) {
        this.#waiting[index]!.tried = true;
        continue;
      }
      if (latest) {
        const dx = anchors[2 * index]! - x;
        const dy = anchors[2 * index + 1]! - y;
        const distance = dx * dx + dy * dy;
        if (distance < spread[index]!) spread[index] = distance;
      }
      order[kept] = index;
      kept += 1;
    }
    return kept;
  }

  /** Notes the free places of a candidate, the box around them and its distance to the accepted labels. */
  #findFreePlacements({ candidate }: Entrant<Candidate>, index: number): boolean {
    const { free, boxes, anchors, spread } = this.#crowd;
    const { placements } = candidate;
    let sides = 0;
    let left = Number.POSITIVE_INFINITY;
    let top = Number.POSITIVE_INFINITY;
    let right = Number.NEGATIVE_INFINITY;
    let bottom = Number.NEGATIVE_INFINITY;
    for (let side = 0; side < placements.length && side < MOST_PLACEMENTS; side += 1) {
      const { rect } = placements[side]!;
      if (!isValid(rect) || this.#grid.gap(rect, this.#gapPx) < this.#gapPx) continue;
      sides |= 1 << side;
      left = Math.min(left, rect.x);
      top = Math.min(top, rect.y);
      right = Math.max(right, rect.x + rect.w);
      bottom = Math.max(bottom, rect.y + rect.h);
    }
    free[index] = sides;
    if (sides === 0) return false;
    boxes[4 * index] = left;
    boxes[4 * index + 1] = top;
    boxes[4 * index + 2] = right;
    boxes[4 * index + 3] = bottom;
    const x = anchorX(candidate);
    const y = anchorY(candidate);
    anchors[2 * index] = x;
    anchors[2 * index + 1] = y;
    let nearest = Number.POSITIVE_INFINITY;
    for (let at = 0; at < 2 * this.#accepted; at += 2) {
      const dx = x - this.#anchors[at]!;
      const dy = y - this.#anchors[at + 1]!;
      const distance = dx * dx + dy * dy;
      if (distance < nearest) nearest = distance;
    }
    spread[index] = nearest;
    return true;
  }

  #accept({ candidate, layer, state: known }: Entrant<Candidate>, placement: LabelPlacement): void {
    if (2 * this.#accepted === this.#anchors.length) this.#anchors = grown(this.#anchors);
    this.#anchors[2 * this.#accepted] = anchorX(candidate);
    this.#anchors[2 * this.#accepted + 1] = anchorY(candidate);
    this.#accepted += 1;
    layer.accepted += 1;
    this.#grid.add(placement.rect);

    const state = known ?? this.#remember(candidate, placement);
    if (!state.selected) state.selectedAt = state.enterStartedAt = this.#now;
    state.selected = true;
    state.exitStartedAt = null;
    state.cooldownUntil = 0;
    state.corner = placement.corner;
    state.stateless = Boolean(candidate.stateless);
    state.lastPlacement = placement;
    state.acceptedIn = this.solveRevision;
  }

  #remember(candidate: Candidate, placement: LabelPlacement): LabelState<Candidate> {
    const state: LabelState<Candidate> = {
      key: candidate.key,
      selected: false,
      selectedAt: 0,
      enterStartedAt: 0,
      exitStartedAt: null,
      cooldownUntil: 0,
      corner: null,
      stateless: false,
      lastCandidate: candidate,
      lastPlacement: placement,
      acceptedIn: 0,
    };
    this.states.set(state.key, state);
    this.#stateList.push(state);
    return state;
  }

  /** Lets go what was not accepted, and forgets what has been gone for long enough. */
  #settle(): void {
    this.nextReturnAt = Number.POSITIVE_INFINITY;
    for (const { state, candidate } of this.#entrants) if (state) state.lastCandidate = candidate;
    this.selectedKeys.clear();
    let kept = 0;
    for (const state of this.#stateList) {
      if (state.selected && state.acceptedIn !== this.solveRevision) leave(state, this.#now);
      if (state.selected) this.selectedKeys.add(state.key);
      else if (state.cooldownUntil > this.#now) this.nextReturnAt = Math.min(this.nextReturnAt, state.cooldownUntil);
      else if (this.#now - (state.exitStartedAt ?? 0) > BLOCKED_MS) {
        this.states.delete(state.key);
        continue;
      }
      this.#stateList[kept] = state;
      kept += 1;
    }
    this.#stateList.length = kept;
  }

  #describe(layers: Competitor[], strategy: LabelStrategy): LabelDiagnostics {
    const byLayer = (read: (layer: Competitor) => number) =>
      Object.fromEntries(layers.map((layer) => [layer.id, read(layer)]));
    const eligible = this.#entrants.filter(({ shown }) => shown);
    return {
      strategy,
      capacity: this.#capacity,
      selectedCount: this.#accepted,
      quotas: byLayer(({ quota }) => quota),
      demand: byLayer(({ demand }) => demand),
      labelsByLayer: byLayer(({ accepted }) => accepted),
      solveRevision: this.solveRevision,
      spatialQueueBuildCount: this.#queues,
      spatialQueueNextCount: this.#picks,
      eligibleIncumbents: eligible.length,
      retainedIncumbents: eligible.filter(({ state }) => state!.acceptedIn === this.solveRevision).length,
    };
  }
}

/** How strongly a label shows in the course of its fades. */
export function labelTemporalAlpha(
  { stateless, selected, enterStartedAt, exitStartedAt }: LabelState<LabelCandidate>,
  now: number,
): number {
  if (stateless) return selected ? 1 : 0;
  return selected
    ? clamp((now - enterStartedAt) / LABEL_ARBITER_TIMING.fadeInMs, 0, 1)
    : clamp(1 - (now - exitStartedAt!) / LABEL_ARBITER_TIMING.fadeOutMs, 0, 1);
}

export function placementOn<Placement extends LabelPlacement>(
  { placements }: { readonly placements: readonly Placement[] },
  corner: string | null,
): Placement | undefined {
  for (const placement of placements) {
    if (placement.corner === corner && isValid(placement.rect)) return placement;
  }
  return undefined;
}

function leave(state: LabelState<LabelCandidate>, now: number): void {
  state.selected = false;
  state.exitStartedAt = now;
  state.cooldownUntil = state.stateless ? 0 : now + BLOCKED_MS;
}

function isValid({ x, y, w, h }: LabelRect): boolean {
  return w > 0 && h > 0 && Number.isFinite(x + y + w + h);
}

/** The remembered side when it is among the free ones, else the first of those. */
function preferredPlacement(
  { candidate: { placements, stateless }, state }: Entrant<LabelCandidate>,
  free: number,
): LabelPlacement | undefined {
  let first: LabelPlacement | undefined;
  for (let side = 0; side < placements.length; side += 1) {
    if ((free & (1 << side)) === 0) continue;
    first ??= placements[side];
    if (state && !stateless && placements[side]!.corner === state.corner) return placements[side];
  }
  return first;
}

function anchorX({ screenX, placements }: LabelCandidate): number {
  return screenX ?? placements[0]?.leadFromX ?? Number.NaN;
}

function anchorY({ screenY, placements }: LabelCandidate): number {
  return screenY ?? placements[0]?.leadFromY ?? Number.NaN;
}

/** The numbers of equals that wait for a place, side by side, since every new label has to look through them. */
class Crowd {
  /** Who still waits. */
  order = new Uint32Array(0);
  /** One bit per placement that is still free. */
  free = new Int32Array(0);
  /** Left, top, right and bottom around the free placements. */
  boxes = new Float64Array(0);
  anchors = new Float64Array(0);
  /** Squared distance to the nearest accepted anchor. */
  spread = new Float64Array(0);

  reserve(count: number): void {
    if (count <= this.order.length) return;
    const size = Math.max(256, 2 * count);
    this.order = new Uint32Array(size);
    this.free = new Int32Array(size);
    this.boxes = new Float64Array(4 * size);
    this.anchors = new Float64Array(2 * size);
    this.spread = new Float64Array(size);
  }

  farthest(count: number): number {
    let best = this.order[0]!;
    for (let at = 1; at < count; at += 1) {
      const index = this.order[at]!;
      if (this.spread[index]! > this.spread[best]!) best = index;
    }
    return best;
  }
}

type Ranked = Pick<Entrant<LabelCandidate>, 'priority' | 'shown' | 'band' | 'candidate'>;

function compareEntrants(a: Ranked, b: Ranked): number {
  return b.priority - a.priority || b.band - a.band || compareKeys(a, b);
}

function compareShownFirst(a: Ranked, b: Ranked): number {
  return b.priority - a.priority || Number(b.shown) - Number(a.shown) || b.band - a.band || compareKeys(a, b);
}

function compareIncumbents(a: Ranked, b: Ranked): number {
  return (
    b.priority - a.priority ||
    b.candidate.keyholeAlpha - a.candidate.keyholeAlpha ||
    (a.candidate.centerDistance ?? 0) - (b.candidate.centerDistance ?? 0) ||
    compareKeys(a, b)
  );
}

function compareKeys(a: Ranked, b: Ranked): number {
  return a.candidate.key < b.candidate.key ? -1 : a.candidate.key > b.candidate.key ? 1 : 0;
}
