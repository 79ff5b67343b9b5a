import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import type { TileId } from '../earth/mercator.ts';
import type { Picture, Result } from './earthWorker.ts';

/** Pictures are drawn beside the main thread, since a view needs some hundred at once. */
const WORKERS = Math.min(4, Math.max(1, availableParallelism() - 2));
const MOST_BYTES = 64 * 2 ** 20;

const cache = new Map<string, Promise<Uint8Array<ArrayBuffer>>>();
let cachedBytes = 0;

/** The tile in the format that its picture has; kept until newer ones need the room. */
export function pictureOfEarth(picture: Picture, tile: TileId): Promise<Uint8Array<ArrayBuffer>> {
  const key = `${picture}/${tile.z}/${tile.x}/${tile.y}`;
  let bytes = cache.get(key);
  if (!bytes) {
    bytes = draw(picture, tile);
    bytes.then(
      ({ length }) => {
        cachedBytes += length;
        dropOldest();
      },
      () => cache.delete(key),
    );
  }
  // The newest stand last.
  cache.delete(key);
  cache.set(key, bytes);
  return bytes;
}

async function dropOldest(): Promise<void> {
  for (const [key, bytes] of cache) {
    if (cachedBytes <= MOST_BYTES) return;
    cache.delete(key);
    cachedBytes -= (await bytes).length;
  }
}

interface Painter {
  readonly worker: Worker;
  readonly waiting: Map<number, { resolve(bytes: Uint8Array<ArrayBuffer>): void; reject(error: Error): void }>;
}

/** Node runs no TypeScript in a worker unless told to, not even when the program itself was started with a loader. */
const START = `import(${JSON.stringify(import.meta.resolve('tsx/esm/api'))}).then(({ tsImport }) =>
  tsImport('./earthWorker.ts', ${JSON.stringify(import.meta.url)}))`;

const painters: Painter[] = [];
let lastId = 0;

function draw(picture: Picture, tile: TileId): Promise<Uint8Array<ArrayBuffer>> {
  let painter = painters.find(({ waiting }) => !waiting.size);
  if (!painter && painters.length < WORKERS) painter = openPainter();
  painter ??= painters.reduce((a, b) => (b.waiting.size < a.waiting.size ? b : a));
  const id = ++lastId;
  painter.worker.postMessage({ id, picture, tile });
  return new Promise((resolve, reject) => painter.waiting.set(id, { resolve, reject }));
}

function openPainter(): Painter {
  const worker = new Worker(START, { eval: true, execArgv: [] });
  const painter: Painter = { worker, waiting: new Map() };
  const fail = (error: Error) => {
    painters.splice(painters.indexOf(painter), 1);
    for (const { reject } of painter.waiting.values()) reject(error);
  };
  worker.on('message', (result: Result) => {
    const caller = painter.waiting.get(result.id);
    painter.waiting.delete(result.id);
    if ('error' in result) caller?.reject(new Error(result.error));
    else caller?.resolve(result.bytes);
  });
  worker.on('error', fail);
  // Nobody has to close the world before the program can end.
  worker.unref();
  painters.push(painter);
  return painter;
}
