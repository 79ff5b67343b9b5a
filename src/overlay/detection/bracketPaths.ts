import { clamp } from '../../lib/clamp.ts';

const BRACKET_ALPHA_STEPS = 4;

/** The brackets of one frame, gathered into one path for each colour and step of opacity, so that few strokes draw all. */
export class BracketPaths {
  readonly #byColor = new Map<string, (Path2D | undefined)[]>();

  clear(): void {
    this.#byColor.clear();
  }

  pathFor(color: string, opacity: number): Path2D {
    let steps = this.#byColor.get(color);
    if (!steps) {
      steps = Array.from({ length: BRACKET_ALPHA_STEPS });
      this.#byColor.set(color, steps);
    }
    const index = clamp(Math.ceil(opacity * BRACKET_ALPHA_STEPS), 1, BRACKET_ALPHA_STEPS) - 1;
    steps[index] ??= new Path2D();
    return steps[index];
  }

  forEach(stroke: (path: Path2D, color: string, alpha: number) => void): void {
    for (const [color, steps] of this.#byColor) {
      for (const [index, path] of steps.entries()) if (path) stroke(path, color, (index + 1) / BRACKET_ALPHA_STEPS);
    }
  }
}
