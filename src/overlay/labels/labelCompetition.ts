import {
  byId,
  demandEntries,
  type LabelDemand,
  type LabelShare,
  normalizeLabelStrategy,
  shareCapacity,
  wholeCount,
} from './labelQuotas.ts';

/** A layer that wants labels in the present solve. */
export interface Competitor extends LabelShare {
  candidates: number;
  limit: number;
  accepted: number;
  /** The solve that it takes part in. */
  round: number;
}

export interface CompetitionRules {
  /** Labels to show in total. */
  capacity?: number;
  /** How many labels each layer would like to show; those not named ask for all their candidates. */
  demandByLayer?: LabelDemand;
  limitsByLayer?: ReadonlyMap<string, number>;
  strategy?: unknown;
  layerWeights?: Readonly<Record<string, number>>;
}

/** Divides the capacity of a solve among its layers. */
export class LabelCompetition {
  /** No more than the layers ask for together. */
  capacity = 0;
  readonly #layers = new Map<string, Competitor>();
  #round = 0;

  start(): void {
    this.#round += 1;
  }

  competitor(id: string): Competitor {
    let layer = this.#layers.get(id);
    if (!layer) {
      layer = { id, demand: 0, weight: 1, quota: 0, candidates: 0, limit: 0, accepted: 0, round: 0 };
      this.#layers.set(id, layer);
    }
    if (layer.round !== this.#round) {
      layer.round = this.#round;
      layer.demand = 0;
      layer.candidates = 0;
      layer.accepted = 0;
    }
    return layer;
  }

  /** The competing layers, sorted by id, each with its quota. */
  shareOut({ capacity, demandByLayer = {}, limitsByLayer, strategy, layerWeights = {} }: CompetitionRules) {
    for (const [id, demand] of demandEntries(demandByLayer)) {
      if (wholeCount(demand) > 0) this.competitor(String(id)).demand = wholeCount(demand);
    }
    const layers: Competitor[] = [];
    let total = 0;
    for (const layer of this.#layers.values()) {
      if (layer.round !== this.#round) continue;
      layer.limit = limitsByLayer?.get(layer.id) ?? Number.POSITIVE_INFINITY;
      layer.demand = Math.min(layer.demand || layer.candidates, wholeCount(layer.limit));
      layer.weight = layerWeights[layer.id] ?? 1;
      total += layer.demand;
      layers.push(layer);
    }
    layers.sort(byId);
    this.capacity = Math.min(total, wholeCount(capacity));
    shareCapacity(layers, this.capacity, normalizeLabelStrategy(strategy));
    return layers;
  }

  clear(): void {
    this.#layers.clear();
  }
}
