import { expect, test } from 'vitest';
import type { LonLat } from '../../../../../contract/geo.ts';
import { allocateRoadDotBudgets, splitRoadIntoRuns } from './dotRoads.ts';

const north = (metres: number): LonLat => [0, metres / 111_320];

test('cuts roads into runs of at most 600 m and 80 points, each beginning where the last ended', () => {
  const ends = (runs: LonLat[][]) =>
    runs.map((run) => [run[0]!, run.at(-1)!].map(([, lat]) => Math.round(lat * 111_320)));
  expect(ends(splitRoadIntoRuns([north(0), north(1000)]))).toEqual([
    [0, 571],
    [571, 1000],
  ]);
  expect(ends(splitRoadIntoRuns(Array.from({ length: 200 }, (_, i) => north(i))))).toEqual([
    [0, 79],
    [79, 158],
    [158, 199],
  ]);
});

test.each([
  [3, [1, 1, 1, 0, 0]],
  [15, [5, 5, 4, 1, 0]],
  [100, [10, 8, 8, 1, 0]],
])('shares %i dots', (budget, shares) => {
  expect(allocateRoadDotBudgets([10, 8, 8, 1, 0], budget)).toEqual(shares);
});
