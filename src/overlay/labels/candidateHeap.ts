import { fnv1a, fnvStep } from '../../lib/fnv1a.ts';

/** What a crowd of label candidates is ranked by before the best are taken. The caller sets it. */
export interface CohortRank {
  /** Higher goes first. */
  cohortPriority: number;
  /** How much of it is inside the keyhole, in eighths. Higher goes first. */
  cohortBand: number;
  /** Breaks ties evenly across the map, and always in the same way. */
  cohortHash: number;
  cohortSourceId: string;
}

const MAX_HEAP = 256;

/** Room for four candidates per label that may be shown, since many find no place. */
export function arbiterHeapCapacity(quota: number): number {
  return Math.min(MAX_HEAP, Math.max(64, 4 * Math.max(0, Math.floor(quota) || 0)));
}

/** FNV-1a of the two ids with a NUL between them. */
export function overlayCohortHash(layerId: string, id: string): number {
  return fnv1a(id, fnvStep(fnv1a(layerId), 0));
}

/** Negative when `a` goes first. */
function compareCohortRank(a: CohortRank, b: CohortRank): number {
  return (
    (b.cohortPriority || 0) - (a.cohortPriority || 0) ||
    (b.cohortBand || 0) - (a.cohortBand || 0) ||
    (a.cohortHash >>> 0) - (b.cohortHash >>> 0) ||
    (a.cohortSourceId < b.cohortSourceId ? -1 : a.cohortSourceId > b.cohortSourceId ? 1 : 0)
  );
}

/** Keeps the best of a crowd, and everything that is on show already. */
export class BoundedCandidateHeap<Candidate extends CohortRank> {
  readonly #size: number;
  readonly #incumbents: Candidate[] = [];
  /** A binary heap with the worst on top. */
  readonly #best: Candidate[] = [];

  constructor(maxSize = MAX_HEAP, ceiling = MAX_HEAP) {
    this.#size = Math.max(1, Math.min(maxSize || MAX_HEAP, ceiling || MAX_HEAP));
  }

  consider(candidate: Candidate | null | undefined, incumbent = false): void {
    if (!candidate) return;
    const heap = this.#best;
    if (incumbent) this.#incumbents.push(candidate);
    else if (heap.length < this.#size) this.#rise(candidate);
    else if (compareCohortRank(candidate, heap[0]!) < 0) this.#sink(candidate);
  }

  /** Best first, the incumbents before all others. */
  values(count = this.#size): Candidate[] {
    const wanted = Math.min(this.#size, Math.max(0, Math.floor(count)));
    const incumbents = this.#incumbents.toSorted(compareCohortRank);
    return [...incumbents, ...this.#best.toSorted(compareCohortRank)].slice(0, wanted);
  }

  #rise(candidate: Candidate): void {
    const heap = this.#best;
    let index = heap.push(candidate) - 1;
    while (index > 0) {
      const parent = (index - 1) >> 1;
      if (compareCohortRank(candidate, heap[parent]!) <= 0) break;
      heap[index] = heap[parent]!;
      index = parent;
    }
    heap[index] = candidate;
  }

  /** Puts the candidate in the place of the worst. */
  #sink(candidate: Candidate): void {
    const heap = this.#best;
    let index = 0;
    for (let child = 1; child < heap.length; child = 2 * index + 1) {
      if (child + 1 < heap.length && compareCohortRank(heap[child + 1]!, heap[child]!) > 0) child += 1;
      if (compareCohortRank(candidate, heap[child]!) >= 0) break;
      heap[index] = heap[child]!;
      index = child;
    }
    heap[index] = candidate;
  }
}
