import { arbiterHeapCapacity, BoundedCandidateHeap, overlayCohortHash } from '../labels/candidateHeap.ts';
import { LabelArbiter, type LabelRenderEntry } from '../labels/labelArbiter.ts';
import type { LabelRect } from '../labels/labelGrid.ts';
import { allocateLabelQuotas, type LabelStrategy } from '../labels/labelQuotas.ts';
import { labelTemporalAlpha } from '../labels/labelState.ts';
import type { OverlayFrameContext } from '../world/paintLanes.ts';
import { Callout, labelCandidateKey, type Sighting } from './callouts.ts';

/** How the WEIGHTED strategy favours the layers. One that isn't named weighs 1. */
const DETECTION_LAYER_WEIGHTS: Readonly<Record<string, number>> = Object.freeze({
  military: 1.4,
  traffic: 1.15,
  cctv: 1.1,
  flights: 1,
  satellites: 1,
  bikeshare: 0.9,
  'ais-live-vessels': 1,
});

export interface CohortSummary {
  /** Objects inside the keyhole that could have a callout. */
  demandByLayer: Record<string, number>;
  /** Those of them that the arbiter was shown. */
  cohortByLayer: Record<string, number>;
  cohortCount: number;
}

/** Decides which objects get a callout: the best of each layer go to the arbiter, which places and fades them. */
export class CalloutChoice {
  readonly arbiter = new LabelArbiter<Callout>();
  summary: CohortSummary = { demandByLayer: {}, cohortByLayer: {}, cohortCount: 0 };
  /** Callouts that were moved to their object in this frame. */
  placementBuildCount = 0;
  digitWidthPx = 0;

  #callouts = new Map<string, Callout>();
  /** Of this frame, with a place to stand. */
  readonly #current = new Map<string, Callout>();
  readonly #layers = new Map<string, { heap: BoundedCandidateHeap<Sighting>; demand: number }>();
  readonly #entries: LabelRenderEntry<Callout>[] = [];
  #frame!: OverlayFrameContext;
  #live = new Map<string, Set<unknown>>();
  #incumbents = new Map<string, Set<unknown>>();
  /** Per layer the ids of the things that show a card. */
  readonly #carded = new Map<string, Set<unknown>>();
  /** By the cards, and by what the user chose. */
  readonly #taken: LabelRect[] = [];

  startFrame(frame: OverlayFrameContext, willSolve: boolean): void {
    const now = frame.timestamp;
    this.#frame = frame;
    this.#live = this.arbiter.liveIdentities({ now });
    if (willSolve) {
      this.#incumbents = this.arbiter.liveIdentities({ includeFading: false, now });
      this.#noteCards(frame);
    }
    this.#current.clear();
    this.#layers.clear();
    this.placementBuildCount = 0;
  }

  /** The ids of a layer's objects whose callout shows or fades out. */
  liveIn(layerId: string): ReadonlySet<unknown> | undefined {
    return this.#live.get(layerId);
  }

  /**
   * Enters an object for the choice of this frame, unless a card names it already. The record must stay as it is until
   * `solve`.
   */
  enter(sighting: Sighting): void {
    const { layerId, sourceId } = sighting;
    if (this.#carded.get(layerId)?.has(sourceId)) return;
    let layer = this.#layers.get(layerId);
    if (!layer) {
      layer = { heap: new BoundedCandidateHeap(), demand: 0 };
      this.#layers.set(layerId, layer);
    }
    sighting.cohortSourceId = String(sourceId);
    sighting.cohortHash = overlayCohortHash(layerId, sighting.cohortSourceId);
    layer.demand += 1;
    layer.heap.consider(sighting, this.#incumbents.get(layerId)?.has(sourceId));
  }

  /** No callout may cover this place after the next solve. */
  keepClear(x: number, y: number, w: number, h: number): void {
    this.#taken.push({ x, y, w, h });
  }

  /** Moves an object's callout to it, once a frame. Null when the card fits nowhere. */
  follow(sighting: Sighting): Callout | null {
    const key = labelCandidateKey(sighting.layerId, sighting.sourceId);
    const moved = this.#current.get(key);
    if (moved) return moved;
    const callout = this.#callouts.get(key) ?? new Callout(sighting.layerId, sighting.sourceId);
    this.placementBuildCount += 1;
    if (!callout.follow(sighting, this.#frame, this.digitWidthPx)) return null;
    this.#current.set(key, callout);
    return callout;
  }

  solve(capacity: number, strategy: LabelStrategy): void {
    const layerWeights = DETECTION_LAYER_WEIGHTS;
    const demandByLayer = Object.fromEntries([...this.#layers].map(([id, { demand }]) => [id, demand]));
    const quotas = allocateLabelQuotas(demandByLayer, capacity, strategy, layerWeights);
    const cohortByLayer: Record<string, number> = {};
    const cohort: Callout[] = [];
    for (const [id, { heap }] of this.#layers) {
      const best = heap.values(arbiterHeapCapacity(quotas.get(id) ?? 0));
      const callouts = best.flatMap((sighting) => this.follow(sighting) ?? []);
      cohortByLayer[id] = callouts.length;
      cohort.push(...callouts);
    }
    const { timestamp: now } = this.#frame;
    this.arbiter.solve(cohort, { capacity, strategy, layerWeights, demandByLayer, now, taken: this.#taken });
    this.summary = { demandByLayer, cohortByLayer, cohortCount: cohort.length };
    this.#callouts = new Map(this.#current);
    for (const { key, lastCandidate } of this.arbiter.states.values()) this.#callouts.set(key, lastCandidate);
  }

  /** What to paint in this frame, callouts that fade out included. */
  renderEntries(): readonly LabelRenderEntry<Callout>[] {
    return this.arbiter.renderEntries(this.#current, this.#frame.timestamp, this.#entries);
  }

  /** Whether a callout is fading in or out. */
  isAnimating(now: number): boolean {
    for (const state of this.arbiter.states.values()) {
      if (labelTemporalAlpha(state, now) !== (state.selected ? 1 : 0)) return true;
    }
    return false;
  }

  #noteCards({ cards, cardCount }: OverlayFrameContext): void {
    this.#carded.clear();
    this.#taken.length = 0;
    for (let index = 0; index < cardCount; index += 1) {
      const { layerId, sourceId, placement } = cards[index]!;
      const ids = this.#carded.get(layerId);
      if (ids) ids.add(sourceId);
      else this.#carded.set(layerId, new Set([sourceId]));
      if (placement) this.#taken.push(placement.rect);
    }
  }

  /** Every callout goes at once, without a fade. */
  clear(): void {
    this.arbiter.clear();
    this.#callouts.clear();
    this.#current.clear();
    this.#layers.clear();
    this.summary = { demandByLayer: {}, cohortByLayer: {}, cohortCount: 0 };
  }
}
