import { parentPort } from 'node:worker_threads';
import { encode } from 'jpeg-js';
import { PNG } from 'pngjs';
import { findByName, placesAround, townAt } from '../earth/gazetteer.ts';
import { citiesAt, mapElementsIn } from '../earth/mapElements.ts';
import type { TileId } from '../earth/mercator.ts';
import { elevationM, geoidM } from '../earth/terrain.ts';
import { isLand } from '../earth/water.ts';
import { forecastMap, observedMap } from '../earth/weatherMaps.ts';
import { drawAerial } from './aerial.ts';
import { Canvas } from './canvas.ts';
import { photorealTile } from './photorealTile.ts';
import { drawStreetMap } from './streetMap.ts';
import { terrainMesh } from './terrainMesh.ts';
import { vectorTile } from './vectorTile.ts';

const jpeg = ({ pixels, size }: Canvas) =>
  new Uint8Array(encode({ data: Buffer.from(pixels.buffer), width: size, height: size }, 82).data);

function png({ pixels, size }: Canvas): Uint8Array<ArrayBuffer> {
  const picture = new PNG({ width: size, height: size });
  picture.data = Buffer.from(pixels.buffer);
  return new Uint8Array(PNG.sync.write(picture, { colorType: 2, filterType: 0, deflateLevel: 4 }));
}

function missing(): Canvas {
  const canvas = new Canvas(256);
  canvas.polygon([0, 0, 1, 0, 1, 1, 0, 1]).fill([204, 204, 204]);
  return canvas;
}

/** What can be asked of the simulated Earth, each by one argument. */
const TASKS = {
  /** A JPEG of the Earth from above. */
  aerial: (tile: TileId) => jpeg(drawAerial(tile)),
  /** A PNG of the street map. */
  streetMap: (tile: TileId) => png(drawStreetMap(tile)),
  vector: vectorTile,
  /** A binary glTF of the ground and what stands on it. */
  photoreal: (tile: TileId) => photorealTile(tile, jpeg(drawAerial(tile))),
  /** Its tiles are counted in degrees, from the south pole. */
  terrain: ({ z, x, y }: TileId) => terrainMesh(z, x, y),
  /** What stands in for tiles that don't exist. */
  missing: () => jpeg(missing()),
  heights,
  /** What a map holds, and which cities lie round a spot. */
  mapElementsIn,
  citiesAt,
  /** What geocoders know. */
  findByName,
  placesAround,
  townAt,
  observedMap,
  forecastMap,
};

export type Tasks = typeof TASKS;
export type TaskName = keyof Tasks;

export interface Question {
  readonly id: number;
  readonly task: TaskName;
  readonly argument: unknown;
}
export type Answer = { readonly id: number; readonly value: unknown } | { readonly id: number; readonly error: string };

parentPort?.on('message', ({ id, task, argument }: Question) => {
  let answer: Answer;
  try {
    answer = { id, value: (TASKS[task] as (argument: unknown) => unknown)(argument) };
  } catch (error) {
    answer = { id, error: error instanceof Error ? (error.stack ?? error.message) : String(error) };
  }
  parentPort!.postMessage(answer);
});

interface GroundHeight {
  /** `null` at sea. */
  readonly elevationM: number | null;
  readonly geoidM: number;
}

function heights(places: readonly { lat: number; lon: number }[]): GroundHeight[] {
  return places.map(({ lat, lon }) => ({
    elevationM: isLand(lat, lon) ? elevationM(lat, lon) : null,
    geoidM: geoidM(lat, lon),
  }));
}
