/*
 * Supplies two grids over the whole Earth in equal steps of latitude and longitude: the colours of
 * a picture and the share of land. The first is stitched from image tiles on disk; the second is
 * drawn in web-mercator tiles and then resampled row by row. Both run from the north-west corner,
 * so they match pixel for pixel when given the same size.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { decode } from 'jpeg-js';
import { Coverage } from './coverage.ts';
import { yOfLatitude } from './mercator.ts';
import { landIn } from './water.ts';

export interface Picture {
  readonly width: number;
  readonly height: number;
  /** Red, green and blue from 0 to 255 for each pixel, from 180° W and 90° N. */
  readonly colours: Float32Array;
}

/** The globe engine's own picture of the Earth, put together from its finest tiles. */
export function readNaturalEarth(): Picture {
  const folder = createRequire(import.meta.url)
    .resolve('@cesium/engine/package.json')
    .replace('package.json', 'Source/Assets/Textures/NaturalEarthII/2');
  const [columns, rows, size] = [8, 4, 256];
  const width = columns * size;
  const colours = new Float32Array(width * rows * size * 3);
  for (let column = 0; column < columns; column++) {
    for (let row = 0; row < rows; row++) {
      // The files number their rows from the south, while the picture starts in the north, so row
      // 0 reads file 3.
      const { data } = decode(readFileSync(`${folder}/${column}/${rows - 1 - row}.jpg`), { useTArray: true });
      for (let y = 0; y < size; y++) {
        for (let x = 0; x < size; x++) {
          // Decoded pixels have four bytes, the picture three numbers; the fourth byte is left
          // out.
          const from = (y * size + x) * 4;
          const to = ((row * size + y) * width + column * size + x) * 3;
          for (let channel = 0; channel < 3; channel++) colours[to + channel] = data[from + channel]!;
        }
      }
    }
  }
  return { width, height: rows * size, colours };
}

/** How much of each pixel of such a picture is land, lakes included; less along a shore than within. */
export function inlandShares(width: number, height: number): Float32Array {
  // The width must be 256 times a power of two, or the level would not be whole: 2048 gives level
  // 3 and 8 tiles each way.
  const level = Math.log2(width / 256);
  const tiles = 2 ** level;
  const mercator = new Float32Array(width * width);
  const coverage = new Coverage(256);
  for (let x = 0; x < tiles; x++) {
    for (let y = 0; y < tiles; y++) {
      // One Coverage serves all tiles, so it is emptied before each, and resolved after the last
      // path and before the copy.
      coverage.shares.fill(0);
      for (const path of landIn({ z: level, x, y })) coverage.polygon(path.map((value) => value * 256));
      coverage.resolve();
      for (let row = 0; row < 256; row++) {
        mercator.set(coverage.shares.subarray(row * 256, row * 256 + 256), (y * 256 + row) * width + x * 256);
      }
    }
  }
  const shares = new Float32Array(width * height);
  for (let row = 0; row < height; row++) {
    const y = Math.floor(yOfLatitude(90 - ((row + 0.5) * 180) / height) * width);
    for (let column = 0; column < width; column++) {
      let sum = 0;
      for (let i = -1; i <= 1; i++) {
        for (let j = -1; j <= 1; j++) {
          const at = y + j;
          // Averages nine pixels to soften the shores. Columns wrap round at 180° W; rows beyond
          // the mercator square count as sea in the north and as land in the south.
          sum += at < 0 ? 0 : at >= width ? 1 : mercator[at * width + ((column + i + width) % width)]!;
        }
      }
      shares[row * width + column] = sum / 9;
    }
  }
  return shares;
}
