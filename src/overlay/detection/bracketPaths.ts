import { clamp } from '../../lib/clamp.ts';

/** So fine that the faint brackets around the keyhole keep their strength, or go where they would hardly show. */
const BRACKET_ALPHA_STEPS = 20;
/** A path is kept until one of its brackets has moved farther than this, which nobody can see. */
const UNSEEN_MOVE_PX = 1 / 16;

type AppendBracket = (path: Path2D, x: number, y: number, halfWidth: number, halfHeight: number) => void;

/** The brackets of one frame, gathered into one path for each colour and step of opacity, so that few strokes draw all. */
export class BracketPaths {
  readonly #append: AppendBracket;
  readonly #byColor = new Map<string, BracketGroup[]>();

  constructor(append: AppendBracket) {
    this.#append = append;
  }

  clear(): void {
    for (const steps of this.#byColor.values()) for (const group of steps) group.clear();
  }

  add(color: string, opacity: number, x: number, y: number, halfWidth: number, halfHeight: number): void {
    const step = Math.round(clamp(opacity, 0, 1) * BRACKET_ALPHA_STEPS);
    if (step === 0) return;
    let steps = this.#byColor.get(color);
    if (!steps) {
      steps = Array.from({ length: BRACKET_ALPHA_STEPS }, () => new BracketGroup());
      this.#byColor.set(color, steps);
    }
    steps[step - 1]!.add(x, y, halfWidth, halfHeight);
  }

  forEach(stroke: (path: Path2D, color: string, alpha: number) => void): void {
    for (const [color, steps] of this.#byColor) {
      for (const [index, group] of steps.entries()) {
        const path = group.toPath(this.#append);
        if (path) stroke(path, color, (index + 1) / BRACKET_ALPHA_STEPS);
      }
    }
  }
}

/** Building a path is most of what Detection costs, and while the camera rests most frames can use the last one. */
class BracketGroup {
  /** Four numbers for each bracket; those beyond `#length` are left over from earlier frames. */
  readonly #numbers: number[] = [];
  #length = 0;
  readonly #pathNumbers: number[] = [];
  #pathLength = 0;
  #path: Path2D | null = null;

  clear(): void {
    this.#length = 0;
  }

  add(x: number, y: number, halfWidth: number, halfHeight: number): void {
    const numbers = this.#numbers;
    numbers[this.#length++] = x;
    numbers[this.#length++] = y;
    numbers[this.#length++] = halfWidth;
    numbers[this.#length++] = halfHeight;
  }

  /** Null without brackets. */
  toPath(append: AppendBracket): Path2D | null {
    if (this.#isPathCurrent()) return this.#path;
    const numbers = this.#numbers;
    this.#pathLength = this.#length;
    for (let at = 0; at < this.#length; at += 1) this.#pathNumbers[at] = numbers[at]!;
    const path = this.#length > 0 ? new Path2D() : null;
    for (let at = 0; path && at < this.#length; at += 4) {
      append(path, numbers[at]!, numbers[at + 1]!, numbers[at + 2]!, numbers[at + 3]!);
    }
    this.#path = path;
    return path;
  }

  #isPathCurrent(): boolean {
    if (this.#length !== this.#pathLength) return false;
    for (let at = 0; at < this.#length; at += 1) {
      if (!(Math.abs(this.#numbers[at]! - this.#pathNumbers[at]!) <= UNSEEN_MOVE_PX)) return false;
    }
    return true;
  }
}
