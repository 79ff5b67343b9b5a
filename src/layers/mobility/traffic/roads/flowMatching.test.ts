import { expect, test } from 'vitest';
import type { LonLat } from '../../../../../contract/geo.ts';
import { FlowIndex } from './flowIndex.ts';
import { matchRoadToFlow, uncoveredStretches } from './flowMatching.ts';
import type { FlowSegment } from './flowTiles.ts';

/** On the equator, in metres: so far east, and from south to north. */
const line = (eastM: number, fromM: number, toM: number): LonLat[] =>
  [fromM, toM].map((northM) => [eastM / 111_320, northM / 111_320]);
const flow = (coords: LonLat[], level: number, roadType = 'Major road'): FlowSegment => ({
  coords,
  level,
  roadType,
  closure: false,
  roadCategory: null,
});
const ROAD = line(0, 0, 700);

test.each([
  ['within reach', [flow(line(34.9, 0, 700), 0.4)], 0.4],
  ['out of reach', [flow(line(35.1, 0, 700), 0.4)], undefined],
  ["the other carriageway's jam", [flow(line(2, 700, 0), 0.1, 'Motorway'), flow(line(20, 0, 700), 1, 'Motorway')], 1],
  ['two lines as near that disagree', [flow(line(10, 0, 700), 0.3), flow(line(-10, 0, 700), 0.9)], undefined],
  ['three of seven samples', [flow(line(0, 0, 300), 0.4)], undefined],
  ['the median of four', [0.2, 0.4, 0.6, 0.9].map((level, i) => flow(line(0, 100 * i, 100 * i + 100), level)), 0.5],
])('matches flow: %s', (_, segments, level) => {
  expect(matchRoadToFlow(new FlowIndex(segments), ROAD, 1)?.level).toBe(level);
});

test('a hybrid view keeps the stretches and directions that no flow covers', () => {
  const road = { coordinates: ROAD, type: 'primary', oneway: 0 } as const;
  const stretches = (...segments: FlowSegment[]) =>
    uncoveredStretches(new FlowIndex(segments), road).map(({ oneway, coordinates }) => [
      oneway,
      ...coordinates.map(([, lat]) => Math.round((lat * 111_320) / 50) * 50),
    ]);
  expect(stretches(flow(ROAD, 1))).toEqual([[-1, 0, 700]]);
  expect(stretches(flow(line(0, 0, 365), 1), flow(line(0, 700, 0), 1))).toEqual([[1, 400, 700]]);
  // A gap of less than 40 m is no road.
  expect(stretches(flow(line(0, 0, 300), 1), flow(line(0, 395, 700), 1), flow(line(0, 700, 0), 1))).toEqual([]);
  expect(stretches(flow(line(20, 0, 700), 1, 'Motorway'))).toEqual([[0, 0, 700]]);
});
