import { type CompetitionRules, type Competitor, LabelCompetition } from './labelCompetition.ts';
import { LabelCrowd } from './labelCrowd.ts';
import type { LabelRect } from './labelGrid.ts';
import { byId, type LabelStrategy, normalizeLabelStrategy } from './labelQuotas.ts';
import {
  BLOCKED_MS,
  isValid,
  LABEL_ARBITER_TIMING,
  type LabelCandidate,
  type LabelPlacement,
  type LabelState,
  labelTemporalAlpha,
  leave,
  placementOn,
} from './labelState.ts';

export type { LabelCandidate, LabelPlacement, LabelState } from './labelState.ts';

/** Room a new label needs on every side. */
const NEW_LABEL_GAP_PX = 4;
/** One on show needs less to keep its side, lest it goes as soon as a neighbour comes a little closer. */
const SHOWN_LABEL_GAP_PX = 1;
/** With so little room a steady solve takes a label off. */
export const KEPT_LABEL_GAP_PX = 4;
/** A new label needs more, lest rounding to whole pixels takes it off again; and much more in a moving picture. */
const STEADY_LABEL_GAP_PX = 6;
const MOVING_LABEL_GAP_PX = 14;

export interface LabelSolveOptions extends CompetitionRules {
  now?: number;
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
  readonly #crowd = new LabelCrowd();
  readonly #competition = new LabelCompetition();
  readonly #pool: Entrant<Candidate>[] = [];
  readonly #seen = new Map<string, number>();
  #entrants: Entrant<Candidate>[] = [];
  readonly #waiting: Entrant<Candidate>[] = [];
  #now = 0;
  #steady = false;
  #queues = 0;
  #picks = 0;

  solve(
    candidates: readonly (Candidate | null | undefined)[] | null | undefined,
    options: LabelSolveOptions = {},
  ): LabelDiagnostics | null {
    const { now = Date.now(), collectDiagnostics = true, taken = [], steady } = options;
    this.solveRevision += 1;
    this.#now = now;
    this.#steady = Boolean(steady);
    this.#queues = 0;
    this.#picks = 0;
    this.#competition.start();
    this.#crowd.clear(
      taken,
      steady === 'moving' ? MOVING_LABEL_GAP_PX : steady ? STEADY_LABEL_GAP_PX : NEW_LABEL_GAP_PX,
    );

    this.#takeIn(candidates ?? []);
    const layers = this.#competition.shareOut(options);
    const ids = layers.map(({ id }) => id);
    const keepIncumbents = ids.length === this.#activeIds.length && ids.every((id, at) => id === this.#activeIds[at]);
    this.#activeIds = ids;

    if (steady) layers.sort((a, b) => a.demand - b.demand || byId(a, b));
    if (steady === 'moving') for (const layer of layers) this.#keepShown(layer);
    // Those of every layer first, or one layer's newcomer could cover a label of the next.
    if (!steady && keepIncumbents) for (const layer of layers) this.#keepIncumbents(layer);
    for (const layer of layers) this.#fill(layer, layer.quota);
    this.#fill(null, this.#competition.capacity);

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
    this.#competition.clear();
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
      const layer = this.#competition.competitor(candidate.layerId);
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

  /** Labels on show come first, up to their layer's quota. One without a free place goes. */
  #keepIncumbents(layer: Competitor): void {
    const incumbents = this.#entrants
      .filter((entrant) => entrant.shown && entrant.layer === layer)
      .sort((a, b) => Number(this.#isYoung(b)) - Number(this.#isYoung(a)) || compareIncumbents(a, b));
    for (const entrant of incumbents) {
      if (layer.accepted >= layer.quota || !this.#mayTry(entrant)) continue;
      const placement = this.#freePlacement(entrant);
      if (placement) this.#accept(entrant, placement);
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
    if (placement && this.#crowd.hasRoom(placement.rect, KEPT_LABEL_GAP_PX)) this.#accept(entrant, placement);
  }

  /** Its own side before all others. */
  #freePlacement({ candidate, state }: Entrant<Candidate>): LabelPlacement | undefined {
    const kept = placementOn(candidate, state!.corner);
    if (kept && this.#crowd.hasRoom(kept.rect, SHOWN_LABEL_GAP_PX)) return kept;
    return candidate.placements.find(({ rect }) => isValid(rect) && this.#crowd.hasRoom(rect, NEW_LABEL_GAP_PX));
  }

  #isFull(): boolean {
    return this.#crowd.placedCount >= this.#competition.capacity;
  }

  /** Marks the candidate as tried; false when its place can't be had whatever lies there. */
  #mayTry(entrant: Entrant<Candidate>): boolean {
    if (entrant.tried || this.#isFull()) return false;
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
    while (start < entrants.length && !this.#isFull()) {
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
      const room = most - (layer ? layer.accepted : this.#crowd.placedCount);
      if (count > 0 && room > 0) this.#spreadOut(count, room);
    }
  }

  /** Places equals, each time the one farthest from all accepted labels, until `room` more are accepted. */
  #spreadOut(count: number, room: number): void {
    this.#queues += 1;
    const crowd = this.#crowd;
    const waiting = this.#waiting;
    crowd.gather(waiting, count);
    for (let toPlace = room; toPlace > 0 && !this.#isFull(); ) {
      const next = crowd.farthest();
      if (next < 0) break;
      this.#picks += 1;
      const entrant = waiting[next]!;
      const placement = this.#mayTry(entrant) ? preferredPlacement(entrant, crowd.free[next]!) : undefined;
      crowd.free[next] = 0;
      if (!placement) continue;
      this.#accept(entrant, placement);
      toPlace -= 1;
    }
    for (let index = 0; index < count; index += 1) if (crowd.free[index] === 0) waiting[index]!.tried = true;
  }

  #accept({ candidate, layer, state: known }: Entrant<Candidate>, placement: LabelPlacement): void {
    this.#crowd.place(candidate, placement.rect);
    layer.accepted += 1;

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
      capacity: this.#competition.capacity,
      selectedCount: this.#crowd.placedCount,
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
