/*
 * Estimates how much land is farmed from nearby population, noise and rough ground. The places are
 * counted once into a grid of 1024 by 1024 cells, blurred and squeezed into 0 to 1; later calls
 * only read between its cells.
 */
import { latitudeOfY, longitudeOfX } from './mercator.ts';
import { noiseAt } from './noise.ts';
import { allPlaces } from './places.ts';
import { massif } from './terrain.ts';

const SIZE = 1024;

/** The share of land under the plough, 0 to 1: where people live and hills are low. */
export function farmingAt(x: number, y: number): number {
  // Almost empty country returns before the terrain is looked up.
  const people = peopleAt(x, y);
  if (people < 0.02) return 0;
  const { roughnessM } = massif(latitudeOfY(y), longitudeOfX(x));
  const patches = 0.5 + 0.6 * noiseAt(x, y, { salt: 71, first: 10, last: 14, gain: 0.6 });
  return Math.max(0, Math.min(0.95, people * 1.3 * patches - roughnessM / 600 + people * 0.2));
}

/** How thickly settled the country is within some fifty kilometres, 0 to 1. */
function peopleAt(x: number, y: number): number {
  people ??= countPeople();
  // The half cell shifts to cell middles. Rows are clamped so that `row + 1` exists; columns wrap
  // round the globe instead.
  const [u, v] = [x * SIZE - 0.5, Math.max(0, Math.min(SIZE - 2, y * SIZE - 0.5))];
  const [column, row] = [Math.floor(u), Math.floor(v)];
  const [s, t] = [u - column, v - row];
  const at = (i: number, j: number) => people![(row + j) * SIZE + ((column + i) & (SIZE - 1))]!;
  return (at(0, 0) * (1 - s) + at(1, 0) * s) * (1 - t) + (at(0, 1) * (1 - s) + at(1, 1) * s) * t;
}

let people: Float32Array | undefined;

function countPeople(): Float32Array {
  let counts: Float32Array = new Float32Array(SIZE * SIZE);
  for (const { x, y, population } of allPlaces()) {
    const [column, row] = [Math.floor(x * SIZE), Math.floor(y * SIZE)];
    // The cap of 60 is reached at 3.6 million people.
    counts[row * SIZE + (column & (SIZE - 1))]! += Math.min(60, Math.sqrt(population / 1000));
  }
  for (let pass = 0; pass < 3; pass++) counts = blurred(counts);
  // A lone place at the cap keeps 49/729 of its 60 after three blurs, about 4, which gives 0.97.
  return counts.map((count) => 1 - Math.exp(-count / 1.2));
}

function blurred(counts: Float32Array): Float32Array {
  const result = new Float32Array(SIZE * SIZE);
  // The first and last rows stay zero, since they lack a neighbour on one side.
  for (let row = 1; row < SIZE - 1; row++) {
    for (let column = 0; column < SIZE; column++) {
      let sum = 0;
      for (let j = -1; j <= 1; j++) {
        for (let i = -1; i <= 1; i++) sum += counts[(row + j) * SIZE + ((column + i) & (SIZE - 1))]!;
      }
      result[row * SIZE + column] = sum / 9;
    }
  }
  return result;
}
