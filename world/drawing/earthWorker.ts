import { parentPort } from 'node:worker_threads';
import { encode } from 'jpeg-js';
import type { TileId } from '../earth/mercator.ts';
import { drawAerial } from './aerial.ts';
import { Canvas } from './canvas.ts';

const jpeg = ({ pixels, size }: Canvas) =>
  encode({ data: Buffer.from(pixels.buffer), width: size, height: size }, 82).data;

function missing(): Canvas {
  const canvas = new Canvas(256);
  canvas.polygon([0, 0, 1, 0, 1, 1, 0, 1]).fill([204, 204, 204]);
  return canvas;
}

const TASKS = {
  /** A JPEG of the Earth from above. */
  aerial: (tile: TileId) => jpeg(drawAerial(tile)),
  /** What stands in for tiles that don't exist. */
  missing: () => jpeg(missing()),
};

export type Picture = keyof typeof TASKS;

export interface Task {
  readonly id: number;
  readonly picture: Picture;
  readonly tile: TileId;
}
export type Result =
  { readonly id: number; readonly bytes: Uint8Array<ArrayBuffer> } | { readonly id: number; readonly error: string };

parentPort?.on('message', ({ id, picture, tile }: Task) => {
  let result: Result;
  try {
    result = { id, bytes: new Uint8Array(TASKS[picture](tile)) };
  } catch (error) {
    result = { id, error: error instanceof Error ? (error.stack ?? error.message) : String(error) };
  }
  parentPort!.postMessage(result);
});
