import { clamp } from '../../lib/clamp.ts';
import { appendCornerBracket, appendTransitBracket } from '../labels/labelKit.ts';

/** So fine that in the scope's shade the faint brackets keep their strength, or go where they would hardly show. */
const ALPHA_STEPS = 20;
/** More brackets are a crowd: seen from space, they would cover the globe like a carpet. */
const MAX_WITHOUT_CROWD = 1000;
/** So many fewer end it, so that brackets don't flicker at the limit. */
const CROWD_END_MARGIN = 100;
/** With less room between them, two brackets read as one scribble. */
const GAP_PX = 2;
const CELL_PX = 32;

/** Around one object on the screen. Filled anew in every frame. */
export interface Bracket {
  x: number;
  y: number;
  halfWidth: number;
  halfHeight: number;
  color: string;
  opacity: number;
  /** Its object is chosen or has a callout, so it is drawn in a crowd too. */
  isNamed: boolean;
  /** Its object lies in the dark around the scope. */
  isShaded: boolean;
  /** Has a dark rim, so that it reads on any ground. */
  isRimmed: boolean;
  isAircraft: boolean;
  /** Known to run into another. */
  isCrowded: boolean;
  nextInCell: Bracket | null;
  nextInGroup: Bracket | null;
}

/** By colour, and there by step of opacity, the first of a chain. */
type Groups = Map<string, (Bracket | null)[]>;

/**
 * The brackets of one frame. In a crowd and in the scope's shade, only named ones are drawn where they would run into
 * each other: the objects' own marks say enough. Few strokes draw all brackets of a colour, and the context's own path
 * takes them much faster than a `Path2D` or copies of a picture would.
 */
export class Brackets {
  readonly #all: Bracket[] = [];
  #count = 0;
  #isCrowd = false;
  #widest = 0;
  #highest = 0;
  readonly #cells: (Bracket | null)[] = [];
  #columns = 0;
  #rows = 0;
  readonly #plain: Groups = new Map();
  readonly #rimmed: Groups = new Map();

  clear(): void {
    this.#count = this.#widest = this.#highest = 0;
    for (const groups of [this.#plain, this.#rimmed]) for (const steps of groups.values()) steps.fill(null);
  }

  /** A record for the caller to fill. */
  next(): Bracket {
    this.#all[this.#count] ??= {} as Bracket;
    this.#count += 1;
    return this.#all[this.#count - 1]!;
  }

  /** Decides which are drawn, and shows them to the caller. */
  choose(width: number, height: number, onDrawn: (bracket: Bracket) => void): void {
    this.#sortIntoCells(width, height);
    this.#isCrowd = this.#count > MAX_WITHOUT_CROWD - (this.#isCrowd ? CROWD_END_MARGIN : 0);
    for (let index = 0; index < this.#count; index += 1) {
      const bracket = this.#all[index]!;
      const { opacity, isShaded } = bracket;
      const step = Math.round(clamp(opacity, 0, 1) * ALPHA_STEPS) - 1;
      const needsRoom = !bracket.isNamed && (isShaded || this.#isCrowd);
      if (step < 0 || (needsRoom && (bracket.isCrowded || this.#meetsAnother(bracket)))) continue;
      const groups = bracket.isRimmed ? this.#rimmed : this.#plain;
      let steps = groups.get(bracket.color);
      if (!steps) {
        steps = new Array<Bracket | null>(ALPHA_STEPS).fill(null);
        groups.set(bracket.color, steps);
      }
      bracket.nextInGroup = steps[step]!;
      steps[step] = bracket;
      onDrawn(bracket);
    }
  }

  /** Has each group stroked, whose brackets are then the context's current path. */
  trace(ctx: CanvasRenderingContext2D, kind: 'plain' | 'rimmed', stroke: (color: string, alpha: number) => void): void {
    const [groups, append] =
      kind === 'rimmed' ? [this.#rimmed, appendTransitBracket] : [this.#plain, appendCornerBracket];
    for (const [color, steps] of groups) {
      for (let step = 0; step < ALPHA_STEPS; step += 1) {
        const first = steps[step]!;
        if (!first) continue;
        ctx.beginPath();
        for (let at: Bracket | null = first; at; at = at.nextInGroup) {
          append(ctx, at.x, at.y, at.halfWidth, at.halfHeight);
        }
        stroke(color, (step + 1) / ALPHA_STEPS);
      }
    }
  }

  #sortIntoCells(width: number, height: number): void {
    this.#columns = Math.ceil(width / CELL_PX);
    this.#rows = Math.ceil(height / CELL_PX);
    const cells = this.#cells;
    for (let cell = this.#columns * this.#rows - 1; cell >= 0; cell -= 1) cells[cell] = null;
    for (let index = 0; index < this.#count; index += 1) {
      const bracket = this.#all[index]!;
      const cell = this.#row(bracket.y) * this.#columns + this.#column(bracket.x);
      bracket.isCrowded = false;
      bracket.nextInCell = cells[cell]!;
      cells[cell] = bracket;
      this.#widest = Math.max(this.#widest, bracket.halfWidth);
      this.#highest = Math.max(this.#highest, bracket.halfHeight);
    }
  }

  /** Those a little outside the canvas count as at its edge. */
  #column(x: number): number {
    return clamp(Math.floor(x / CELL_PX), 0, this.#columns - 1);
  }

  #row(y: number): number {
    return clamp(Math.floor(y / CELL_PX), 0, this.#rows - 1);
  }

  #meetsAnother(bracket: Bracket): boolean {
    const { x, y, halfWidth, halfHeight } = bracket;
    // In a crowd its own cell nearly always holds the answer.
    const own = this.#row(y) * this.#columns + this.#column(x);
    if (this.#meetsIn(own, bracket)) return true;
    const reachX = halfWidth + this.#widest + GAP_PX;
    const reachY = halfHeight + this.#highest + GAP_PX;
    const firstColumn = this.#column(x - reachX);
    const lastColumn = this.#column(x + reachX);
    const lastRow = this.#row(y + reachY);
    for (let row = this.#row(y - reachY); row <= lastRow; row += 1) {
      for (let column = firstColumn; column <= lastColumn; column += 1) {
        const cell = row * this.#columns + column;
        if (cell !== own && this.#meetsIn(cell, bracket)) return true;
      }
    }
    return false;
  }

  #meetsIn(cell: number, bracket: Bracket): boolean {
    const { x, y, halfWidth, halfHeight } = bracket;
    for (let other = this.#cells[cell]!; other; other = other.nextInCell!) {
      if (other === bracket || Math.abs(other.x - x) >= halfWidth + other.halfWidth + GAP_PX) continue;
      if (Math.abs(other.y - y) >= halfHeight + other.halfHeight + GAP_PX) continue;
      other.isCrowded = true;
      return true;
    }
    return false;
  }
}
