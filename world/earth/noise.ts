import { enlarged } from './enlarged.ts';

/** A repeatable number from 0 up to 1 for each pair of whole numbers. */
export function chance(x: number, y: number, salt: number): number {
  let h = Math.imul(x, 0x27d4eb2d) ^ Math.imul(y, 0x165667b1) ^ Math.imul(salt, 0x9e3779b1);
  h = Math.imul(h ^ (h >>> 15), 0x85ebca6b);
  h = Math.imul(h ^ (h >>> 13), 0xc2b2ae35);
  return ((h ^ (h >>> 16)) >>> 0) / 0x1_0000_0000;
}

/** How an octave's value, from 0 to 1, enters the sum. */
type Shape = 'smooth' | 'ridged';

export interface Octaves {
  readonly salt: number;
  /** The first wave is 2^-first of the world wide; each next one half as wide. */
  readonly first: number;
  readonly last: number;
  /** Strength of each octave against the one before. */
  readonly gain: number;
  readonly shape?: Shape;
}

/** Smooth random waves, about -1 to 1, the same whichever way they are asked; they close round the globe. */
export function noiseAt(x: number, y: number, { salt, first, last, gain, shape }: Octaves): number {
  let sum = 0;
  let strength = 1;
  for (let k = first; k <= last; k++) {
    const cells = 2 ** k;
    const u = x * cells;
    const v = y * cells;
    const column = Math.floor(u);
    const row = Math.floor(v);
    const s = ease(u - column);
    const top = mix(corner(column, row, k, salt), corner(column + 1, row, k, salt), s);
    const bottom = mix(corner(column, row + 1, k, salt), corner(column + 1, row + 1, k, salt), s);
    const value = 2 * mix(top, bottom, ease(v - row)) - 1;
    sum += strength * (shape === 'ridged' ? 1 - 2 * Math.abs(value) : value);
    strength *= gain;
  }
  return sum;
}

/**
 * The same waves for all `size`² pixels of a square of the world, which is far quicker. Waves under two pixels are
 * left out. `sum` takes the result; what it held is overwritten.
 */
export function noiseSquare(
  left: number,
  top: number,
  width: number,
  size: number,
  octaves: Octaves,
  sum: Float32Array = new Float32Array(size * size),
): Float32Array {
  const { salt, first, last, gain, shape } = octaves;
  // Waves much wider than a pixel are enlarged from a coarse net.
  const wide = Math.min(last, Math.floor(Math.log2(size / width)) - 7);
  const corners = new Float32Array((NET + 1) ** 2);
  for (let i = 0; i < corners.length && wide >= first; i++) {
    const x = left + ((i % (NET + 1)) / NET) * width;
    const y = top + (Math.floor(i / (NET + 1)) / NET) * width;
    corners[i] = noiseAt(x, y, { ...octaves, last: wide });
  }
  enlarged(corners, NET, size, sum);
  const finest = Math.min(last, Math.floor(Math.log2(size / width)) - 1);
  const ridged = shape === 'ridged';
  const columns = new Int32Array(size);
  const eased = new Float32Array(size);
  const start = Math.max(first, wide + 1);
  let strength = gain ** (start - first);
  for (let k = start; k <= finest; k++, strength *= gain) {
    const cells = 2 ** k;
    const step = (width * cells) / size;
    const firstColumn = Math.floor(left * cells + step / 2);
    for (let i = 0; i < size; i++) {
      const u = left * cells + (i + 0.5) * step;
      columns[i] = Math.floor(u) - firstColumn;
      eased[i] = ease(u - Math.floor(u));
    }
    const count = columns[size - 1]! + 2;
    let upper = new Float32Array(count);
    let lower = new Float32Array(count);
    const between = new Float32Array(count);
    let lastRow = Number.NaN;
    for (let j = 0, at = 0; j < size; j++) {
      const v = top * cells + (j + 0.5) * step;
      const row = Math.floor(v);
      if (row !== lastRow) {
        const swapped = upper;
        upper = lower;
        lower = swapped;
        if (row !== lastRow + 1) for (let i = 0; i < count; i++) upper[i] = corner(firstColumn + i, row, k, salt);
        for (let i = 0; i < count; i++) lower[i] = corner(firstColumn + i, row + 1, k, salt);
        lastRow = row;
      }
      const t = ease(v - row);
      for (let i = 0; i < count; i++) between[i] = 2 * (upper[i]! + (lower[i]! - upper[i]!) * t) - 1;
      if (ridged) {
        for (let i = 0; i < size; i++, at++) {
          const column = columns[i]!;
          const value = between[column]! + (between[column + 1]! - between[column]!) * eased[i]!;
          sum[at] = sum[at]! + strength * (1 - 2 * Math.abs(value));
        }
      } else {
        for (let i = 0; i < size; i++, at++) {
          const column = columns[i]!;
          const value = between[column]! + (between[column + 1]! - between[column]!) * eased[i]!;
          sum[at] = sum[at]! + strength * value;
        }
      }
    }
  }
  return sum;
}

const NET = 16;

const corner = (column: number, row: number, k: number, salt: number) =>
  chance(k < 31 ? column & (2 ** k - 1) : column, row, salt + k);
const ease = (t: number) => t * t * (3 - 2 * t);
const mix = (a: number, b: number, t: number) => a + (b - a) * t;
