/** In CSS pixels. */
export interface LabelRect {
  x: number;
  y: number;
  w: number;
  h: number;
}

const CELL_PX = 32;
/** 4096 by 3072 px; what lies outside is kept in the cells along the border. */
const COLUMNS = 128;
const ROWS = 96;

/**
 * Tells how close a rectangle comes to those placed before. The screen is cut into square cells, each with a chain of
 * what lies in it, all in flat arrays: filling and emptying the grid for every frame leaves no garbage.
 */
export class LabelGrid {
  /** Per cell the newest link of its chain, 0 for none. */
  readonly #heads = new Uint32Array(COLUMNS * ROWS);
  #links = new Uint32Array(4096);
  #linkCount = 1;
  /** Left, top, right and bottom of every rectangle. */
  #edges = new Float64Array(1024);
  #edgeCount = 0;

  clear(): void {
    this.#heads.fill(0);
    this.#linkCount = 1;
    this.#edgeCount = 0;
  }

  add({ x, y, w, h }: LabelRect): void {
    if (this.#edgeCount + 4 > this.#edges.length) this.#edges = grown(this.#edges);
    const at = this.#edgeCount;
    this.#edges[at] = x;
    this.#edges[at + 1] = y;
    this.#edges[at + 2] = x + w;
    this.#edges[at + 3] = y + h;
    this.#edgeCount += 4;
    const lastColumn = cell(x + w, COLUMNS);
    const lastRow = cell(y + h, ROWS);
    for (let row = cell(y, ROWS); row <= lastRow; row += 1) {
      for (let column = cell(x, COLUMNS); column <= lastColumn; column += 1) {
        if (this.#linkCount + 2 > this.#links.length) this.#links = grown(this.#links);
        const head = row * COLUMNS + column;
        this.#links[this.#linkCount] = at;
        this.#links[this.#linkCount + 1] = this.#heads[head]!;
        this.#heads[head] = this.#linkCount;
        this.#linkCount += 2;
      }
    }
  }

  /** Whether the rectangle keeps so far away from all others. */
  hasRoom({ x, y, w, h }: LabelRect, gapPx: number): boolean {
    const left = x - gapPx;
    const top = y - gapPx;
    const right = x + w + gapPx;
    const bottom = y + h + gapPx;
    const edges = this.#edges;
    const lastColumn = cell(right, COLUMNS);
    const lastRow = cell(bottom, ROWS);
    for (let row = cell(top, ROWS); row <= lastRow; row += 1) {
      for (let column = cell(left, COLUMNS); column <= lastColumn; column += 1) {
        for (let link = this.#heads[row * COLUMNS + column]!; link !== 0; link = this.#links[link + 1]!) {
          const at = this.#links[link]!;
          if (edges[at]! < right && edges[at + 2]! > left && edges[at + 1]! < bottom && edges[at + 3]! > top) {
            return false;
          }
        }
      }
    }
    return true;
  }

  /** The gap to the nearest rectangle: at most `withinPx`, and 0 for one that is touched or covered. */
  gap({ x, y, w, h }: LabelRect, withinPx: number): number {
    const right = x + w;
    const bottom = y + h;
    const lastColumn = cell(right + withinPx, COLUMNS);
    const lastRow = cell(bottom + withinPx, ROWS);
    let nearest = withinPx;
    for (let row = cell(y - withinPx, ROWS); row <= lastRow; row += 1) {
      for (let column = cell(x - withinPx, COLUMNS); column <= lastColumn; column += 1) {
        for (let link = this.#heads[row * COLUMNS + column]!; link !== 0; link = this.#links[link + 1]!) {
          const at = this.#links[link]!;
          const across = Math.max(this.#edges[at]! - right, x - this.#edges[at + 2]!);
          const down = Math.max(this.#edges[at + 1]! - bottom, y - this.#edges[at + 3]!);
          const gap = Math.max(across, down);
          if (gap >= nearest) continue;
          if (gap <= 0) return 0;
          nearest = gap;
        }
      }
    }
    return nearest;
  }
}

function cell(px: number, count: number): number {
  const index = Math.floor(px / CELL_PX);
  return index < 0 ? 0 : index >= count ? count - 1 : index;
}

/** A copy with room for twice as many numbers. */
export function grown<Values extends Uint32Array | Float64Array>(values: Values): Values {
  const more = new (values.constructor as new (length: number) => Values)(values.length * 2);
  more.set(values);
  return more;
}
