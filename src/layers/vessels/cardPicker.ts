import { AMBIENT_CARD_CELL_PX } from '../../overlay/world/vesselCards.ts';

export interface ScreenPoint {
  readonly x: number;
  readonly y: number;
}

const MIN_CARD_DISTANCE_PX = 150;

/** Chooses the few things that get a card: the best of each screen cell, and none close to another. */
export class CardPicker<Item> {
  readonly #cells = new Map<number, ScreenPoint & { item: Item; priority: number }>();
  readonly #width: number;
  readonly #height: number;

  constructor(width: number, height: number) {
    this.#width = width;
    this.#height = height;
  }

  offer(item: Item, priority: number, { x, y }: ScreenPoint): void {
    if (x < 0 || y < 0 || x > this.#width || y > this.#height) return;
    const cell = Math.floor(x / AMBIENT_CARD_CELL_PX) * 1024 + Math.floor(y / AMBIENT_CARD_CELL_PX);
    const best = this.#cells.get(cell);
    if (!best || priority > best.priority) this.#cells.set(cell, { item, priority, x, y });
  }

  /** `taken` is where a card stands already. */
  pick(limit: number, taken?: ScreenPoint | null): Item[] {
    const occupied = taken ? [taken] : [];
    const picked: Item[] = [];
    for (const candidate of [...this.#cells.values()].sort((a, b) => b.priority - a.priority)) {
      if (picked.length >= limit) break;
      if (!cardScreenSeparated(occupied, candidate, MIN_CARD_DISTANCE_PX)) continue;
      occupied.push(candidate);
      picked.push(candidate.item);
    }
    return picked;
  }
}

function cardScreenSeparated(points: readonly ScreenPoint[], candidate: ScreenPoint, minDistancePx: number): boolean {
  return points.every(({ x, y }) => (x - candidate.x) ** 2 + (y - candidate.y) ** 2 >= minDistancePx ** 2);
}
