import { Coverage } from '../earth/coverage.ts';
import type { Path } from '../earth/water.ts';

export type Colour = readonly [red: number, green: number, blue: number];

/** A square picture on which shapes are collected first and painted together. */
export class Canvas {
  readonly size: number;
  /** Red, green, blue and 255 for each pixel. */
  readonly pixels: Uint8ClampedArray;
  readonly #coverage: Coverage;

  constructor(size: number) {
    this.size = size;
    this.pixels = new Uint8ClampedArray(size * size * 4).fill(255);
    this.#coverage = new Coverage(size);
  }

  /** Lengths are in widths of the picture; those of lines, circles and shifts in pixels. */
  polygon(path: Path, shiftX = 0, shiftY = 0): this {
    const { size } = this;
    this.#coverage.polygon(path.map((value, i) => value * size + (i % 2 ? shiftY : shiftX)));
    return this;
  }

  line(path: Path, width: number): this {
    this.#coverage.line(
      path.map((value) => value * this.size),
      width,
    );
    return this;
  }

  disc(x: number, y: number, radius: number): this {
    this.#coverage.disc(x * this.size, y * this.size, radius);
    return this;
  }

  fill([red, green, blue]: Colour, opacity = 1): void {
    this.paint((pixels, at, share) => {
      const amount = share * opacity;
      pixels[at] = pixels[at]! + (red - pixels[at]!) * amount;
      pixels[at + 1] = pixels[at + 1]! + (green - pixels[at + 1]!) * amount;
      pixels[at + 2] = pixels[at + 2]! + (blue - pixels[at + 2]!) * amount;
    });
  }

  /** Like coloured glass over what is there. */
  tint([red, green, blue]: Colour, opacity = 1): void {
    this.paint((pixels, at, share) => {
      const amount = share * opacity;
      pixels[at] = pixels[at]! * (1 + (red - 1) * amount);
      pixels[at + 1] = pixels[at + 1]! * (1 + (green - 1) * amount);
      pixels[at + 2] = pixels[at + 2]! * (1 + (blue - 1) * amount);
    });
  }

  /** Calls back for each pixel that the collected shapes touch, with the share that they cover. */
  paint(use: (pixels: Uint8ClampedArray, at: number, share: number) => void): void {
    const { firstRow, lastRow } = this.#coverage.resolve();
    const { shares } = this.#coverage;
    for (let i = firstRow * this.size; i < (lastRow + 1) * this.size; i++) {
      const share = shares[i]!;
      if (share > 0.002) use(this.pixels, i * 4, share);
    }
  }
}
