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
      if (isKnown(i)) known.set([colours[3 * i]!, colours[3 * i + 1]!, colours[3 * i + 2]!, 1], 4 * i);
    }
    return withCalmHues(spread(known, width, height), width, height);
  };
  const isBlue = (i: number) => colours[3 * i + 2]! > colours[3 * i + 1]! + 2 && colours[3 * i]! < 160;
  const land = layer((i) => inland[i]! > 0.99 && !isBlue(i));
  const sea = layer((i) => inland[i]! < 0.01);
  const both = new Float32Array(count * 6);
  for (let i = 0; i < count; i++) {
    both.set(land.subarray(4 * i, 4 * i + 3), 6 * i);
    both.set(sea.subarray(4 * i, 4 * i + 3), 6 * i + 3);
  }
  return { width, height, colours: both };
}

/** The stored picture is a JPEG whose hues jump from block to block. Brightness keeps the detail, hues are evened out. */
function withCalmHues(pixels: Float32Array, width: number, height: number): Float32Array {
  const brightness = Float32Array.from(
    { length: width * height },
    (_, i) => 0.3 * pixels[4 * i]! + 0.59 * pixels[4 * i + 1]! + 0.11 * pixels[4 * i + 2]!,
  );
  const reach = 4;
  const window = 2 * reach + 1;
  for (const channel of [0, 1, 2]) {
    const hue = Float32Array.from(brightness, (grey, i) => pixels[4 * i + channel]! - grey);
    const across = new Float32Array(hue.length);
    for (let y = 0; y < height; y++) {
      const row = y * width;
      let sum = 0;
      for (let x = -reach; x < reach; x++) sum += hue[row + ((x + width) % width)]!;
      for (let x = 0; x < width; x++) {
        sum += hue[row + ((x + reach) % width)]!;
        across[row + x] = sum / window;
        sum -= hue[row + ((x - reach + width) % width)]!;
      }
    }
    const rowAt = (y: number) => Math.max(0, Math.min(height - 1, y)) * width;
    for (let x = 0; x < width; x++) {
      let sum = 0;
      for (let y = -reach; y < reach; y++) sum += across[rowAt(y) + x]!;
      for (let y = 0; y < height; y++) {
        sum += across[rowAt(y + reach) + x]!;
        pixels[4 * (y * width + x) + channel] = brightness[y * width + x]! + sum / window;
        sum -= across[rowAt(y - reach) + x]!;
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
      pixels.set(half.subarray(from, from + 4), at);
    }
  }
  return pixels;
}
