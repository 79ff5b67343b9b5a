import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import type { TileId } from '../earth/mercator.ts';
import type { Answer, Question, TaskName, Tasks } from './earthWorker.ts';
import { fromShelf } from './pictureShelf.ts';

/** The pictures that can be had of a tile. */
export type Picture = Exclude<
  TaskName,
  'heights' | 'mapElementsIn' | 'citiesAt' | 'findByName' | 'placesAround' | 'townAt' | 'observedMap' | 'forecastMap'
>;

const MAX_BYTES = 64 * 2 ** 20;
const cache = new Map<string, Promise<Uint8Array<ArrayBuffer>>>();
let cachedBytes = 0;

/** The tile in the format that its picture has; kept until newer ones need the room. */
export function pictureOfEarth(picture: Picture, tile: TileId): Promise<Uint8Array<ArrayBuffer>> {
  const key = `${picture}/${tile.z}/${tile.x}/${tile.y}`;
  let bytes = cache.get(key);
  if (!bytes) {
    bytes = fromShelf(key, () => askEarth(picture, tile));
    bytes.then(
      ({ length }) => {
        cachedBytes += length;
        return dropOldest();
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
    if (cachedBytes <= MAX_BYTES) return;
    cache.delete(key);
    cachedBytes -= (await bytes).length;
  }
}

/** Whoever knows the Earth works beside the main thread, since a view needs some hundred pictures at once. */
const MAX_WORKERS = Math.min(4, Math.max(1, availableParallelism() - 2));

/** Node runs no TypeScript in a worker unless told to, not even when the program itself was started with a loader. */
const START = `import(${JSON.stringify(import.meta.resolve('tsx/esm/api'))}).then(({ tsImport }) =>
  tsImport('./earthWorker.ts', ${JSON.stringify(import.meta.url)}))`;

/** Each holds a quarter of a gigabyte, and more with every place that it has drawn. */
const IDLE_MS = 60_000;
/** Without limits, each piles up as much garbage again before it clears it away. */
const LIMITS = { maxOldGenerationSizeMb: 512, maxYoungGenerationSizeMb: 16 };

interface Helper {
  readonly worker: Worker;
  idleTimer?: NodeJS.Timeout;
  readonly waiting: Map<number, { resolve(value: unknown): void; reject(error: Error): void }>;
}

const helpers: Helper[] = [];
let lastId = 0;

/** Asks the simulated Earth something that takes a while to find out. */
export function askEarth<Name extends TaskName>(
  task: Name,
  argument: Parameters<Tasks[Name]>[0],
): Promise<ReturnType<Tasks[Name]>> {
  const least = helpers.reduce<Helper | undefined>(
    (a, b) => (a && a.waiting.size <= b.waiting.size ? a : b),
    undefined,
  );
  // A new helper takes seconds to learn the Earth; it pays only for a crowd.
  const helper = !least || (least.waiting.size > 3 && helpers.length < MAX_WORKERS) ? startHelper() : least;
  const question: Question = { id: ++lastId, task, argument };
  return new Promise((resolve, reject) => {
    helper.waiting.set(question.id, { resolve: resolve as (value: unknown) => void, reject });
    helper.worker.postMessage(question);
  });
}

function startHelper(): Helper {
  const worker = new Worker(START, { eval: true, execArgv: [], resourceLimits: LIMITS });
  const helper: Helper = { worker, waiting: new Map() };
  worker.on('message', (answer: Answer) => {
    const caller = helper.waiting.get(answer.id);
    helper.waiting.delete(answer.id);
    if ('error' in answer) caller?.reject(new Error(answer.error));
    else caller?.resolve(answer.value);
    clearTimeout(helper.idleTimer);
    helper.idleTimer = setTimeout(() => endIdle(helper), IDLE_MS).unref();
  });
  worker.on('error', (error) => {
    clearTimeout(helper.idleTimer);
    helpers.splice(helpers.indexOf(helper), 1);
    for (const { reject } of helper.waiting.values()) reject(error as Error);
  });
  // The program may end without telling the helpers.
  worker.unref();
  helpers.push(helper);
  return helper;
}

/** The last one stays: whoever asks after a pause would wait for seconds. */
function endIdle(helper: Helper): void {
  if (helper.waiting.size > 0 || helpers.length === 1) return;
  helpers.splice(helpers.indexOf(helper), 1);
  void helper.worker.terminate();
}
