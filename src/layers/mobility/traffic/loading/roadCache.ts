import type { DotRoad } from '../dots/dotRoads.ts';

const TRAFFIC_ROAD_CACHE_MAX_ENTRIES = 64;
const MAX_BYTES = 24 * 1024 * 1024;

export interface CachedRoads {
  readonly roads: readonly DotRoad[];
  readonly detailLimited: boolean;
}

/** The road sets of recent views, when they are whole and OpenStreetMap's alone: flow grows old, roads don't. */
export class RoadCache {
  readonly #entries = new Map<string, CachedRoads & { bytes: number }>();

  get(key: string): CachedRoads | undefined {
    const entry = this.#entries.get(key);
    if (entry && this.#entries.delete(key)) this.#entries.set(key, entry);
    return entry;
  }

  set(key: string, entry: CachedRoads): void {
    const bytes = entry.roads.reduce((sum, { coords }) => sum + 192 + 96 * coords.length, 0);
    this.#entries.delete(key);
    if (bytes > MAX_BYTES) return;
    this.#entries.set(key, { ...entry, bytes });
    let total = [...this.#entries.values()].reduce((sum, kept) => sum + kept.bytes, 0);
    for (const [oldest, kept] of this.#entries) {
      if (this.#entries.size <= TRAFFIC_ROAD_CACHE_MAX_ENTRIES && total <= MAX_BYTES) return;
      this.#entries.delete(oldest);
      total -= kept.bytes;
    }
  }

  clear(): void {
    this.#entries.clear();
  }
}
