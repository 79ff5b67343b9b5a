import { latitudeOfY, longitudeOfX } from './mercator.ts';
import { inlandShares, readNaturalEarth } from './naturalEarth.ts';

/**
 * What the ground looks like from afar, at the corners of `cells`² equal parts of a square of the world: red, green and
 * blue of the land as if there were no sea, then of the sea as if there were no land.
 */
export function groundColours(left: number, top: number, width: number, cells: number): Float32Array {
  layers ??= separate();
  const { width: columns, height: rows, colours } = layers;
  const corners = cells + 1;
  const result = new Float32Array(corners * corners * 6);
  for (let j = 0; j < corners; j++) {
    const v = (0.5 - latitudeOfY(top + (j * width) / cells) / 180) * rows - 0.5;
    const row = Math.max(1, Math.min(rows - 3, Math.floor(v)));
    const down = weights(Math.max(0, Math.min(1, v - row)));
    for (let i = 0; i < corners; i++) {
      const u = (longitudeOfX(left + (i * width) / cells) / 360 + 0.5) * columns - 0.5;
      const column = Math.floor(u);
      const across = weights(u - column);
      const to = (j * corners + i) * 6;
      for (let k = 0; k < 4; k++) {
        for (let l = 0; l < 4; l++) {
          const weight = down[k]! * across[l]!;
          const from = ((row - 1 + k) * columns + ((column - 1 + l + columns) % columns)) * 6;
          for (let channel = 0; channel < 6; channel++) result[to + channel]! += weight * colours[from + channel]!;
        }
      }
    }
  }
  return result;
}

/** Catmull and Rom's: smooth, and through the given points. */
function weights(t: number): [number, number, number, number] {
  const [t2, t3] = [t * t, t * t * t];
  return [-0.5 * t + t2 - 0.5 * t3, 1 - 2.5 * t2 + 1.5 * t3, 0.5 * t + 2 * t2 - 1.5 * t3, 0.5 * (t3 - t2)];
}

let layers: { width: number; height: number; colours: Float32Array } | undefined;

function separate() {
  const { width, height, colours } = readNaturalEarth();
  const inland = inlandShares(width, height);
  const count = width * height;
  const layer = (isKnown: (i: number) => boolean) => {
    const known = new Float32Array(count * 4);
    for (let i = 0; i < count; i++) {
      if (!isKnown(i)) continue;
      for (let channel = 0; channel < 3; channel++) known[4 * i + channel] = colours[3 * i + channel]!;
      known[4 * i + 3] = 1;
    }
    return withCalmHues(spread(known, width, height), width, height);
  };
  const isBlue = (i: number) => colours[3 * i + 2]! > colours[3 * i + 1]! + 2 && colours[3 * i]! < 160;
  const land = layer((i) => inland[i]! > 0.99 && !isBlue(i));
  const sea = layer((i) => inland[i]! < 0.01);
  const both = new Float32Array(count * 6);
  for (let i = 0; i < count; i++) {
    for (let channel = 0; channel < 3; channel++) {
      both[6 * i + channel] = land[4 * i + channel]!;
      both[6 * i + 3 + channel] = sea[4 * i + channel]!;
    }
  }
  return { width, height, colours: both };
}

/**
 * The stored picture is a JPEG whose hues jump from block to block. Brightness keeps the detail, hues are evened out.
 * Plain loops along the rows: every painter does this for millions of pixels before its first picture.
 */
function withCalmHues(pixels: Float32Array, width: number, height: number): Float32Array {
  const count = width * height;
  const brightness = new Float32Array(count);
  for (let i = 0; i < count; i++) {
    brightness[i] = 0.3 * pixels[4 * i]! + 0.59 * pixels[4 * i + 1]! + 0.11 * pixels[4 * i + 2]!;
  }
  const reach = 4;
  const window = 2 * reach + 1;
  const hue = new Float32Array(count);
  const across = new Float32Array(count);
  const sums = new Float64Array(width);
  const rowAt = (y: number) => Math.max(0, Math.min(height - 1, y)) * width;
  for (const channel of [0, 1, 2]) {
    for (let i = 0; i < count; i++) hue[i] = pixels[4 * i + channel]! - brightness[i]!;
    for (let row = 0; row < count; row += width) {
      let sum = 0;
      for (let x = -reach; x < reach; x++) sum += hue[row + ((x + width) % width)]!;
      for (let x = 0; x < width; x++) {
        sum += hue[row + ((x + reach) % width)]!;
        across[row + x] = sum / window;
        sum -= hue[row + ((x - reach + width) % width)]!;
      }
    }
    sums.fill(0);
    for (let y = -reach; y < reach; y++) {
      const row = rowAt(y);
      for (let x = 0; x < width; x++) sums[x]! += across[row + x]!;
    }
    for (let y = 0; y < height; y++) {
      const [row, first, last] = [y * width, rowAt(y - reach), rowAt(y + reach)];
      for (let x = 0; x < width; x++) {
        const sum = sums[x]! + across[last + x]!;
        pixels[4 * (row + x) + channel] = brightness[row + x]! + sum / window;
        sums[x] = sum - across[first + x]!;
      }
    }
  }
  return pixels;
}

/** Fills the unknown pixels, whose fourth value is 0, from the known ones around: by halving the picture until all is known. */
function spread(pixels: Float32Array, width: number, height: number): Float32Array {
  if (width < 2 || height < 2) return pixels;
  const [halfWidth, halfHeight] = [width >> 1, height >> 1];
  const half = new Float32Array(halfWidth * halfHeight * 4);
  for (let y = 0; y < halfHeight; y++) {
    for (let x = 0; x < halfWidth; x++) {
      const to = (y * halfWidth + x) * 4;
      let known = 0;
      for (const from of [(2 * y * width + 2 * x) * 4, ((2 * y + 1) * width + 2 * x) * 4]) {
        for (const at of [from, from + 4]) {
          known += pixels[at + 3]!;
          for (let channel = 0; channel < 3; channel++) half[to + channel]! += pixels[at + channel]! * pixels[at + 3]!;
        }
      }
      if (known) for (let channel = 0; channel < 3; channel++) half[to + channel]! /= known;
      half[to + 3] = known ? 1 : 0;
    }
  }
  spread(half, halfWidth, halfHeight);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4;
      if (pixels[at + 3]) continue;
      const from = (Math.min(halfHeight - 1, y >> 1) * halfWidth + Math.min(halfWidth - 1, x >> 1)) * 4;
      for (let value = 0; value < 4; value++) pixels[at + value] = half[from + value]!;
    }
  }
  return pixels;
}
