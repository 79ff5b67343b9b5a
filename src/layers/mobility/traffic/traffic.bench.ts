import { Cartesian3, PointPrimitiveCollection } from '@cesium/engine';
import { bench, describe } from 'vitest';
import type { LonLat } from '../../../../contract/geo.ts';
import { createTestViewer } from '../testing/testViewer.ts';
import { DotPopulation, type DotSettings } from './dots/dotPopulation.ts';
import { parseRoads } from './dots/dotRoads.ts';
import { FlowIndex } from './roads/flowIndex.ts';
import { matchRoadToFlow } from './roads/flowMatching.ts';

/** The streets of a grid, each about half a kilometre long. */
const streets = (count: number) =>
  Array.from({ length: count }, (_, i) =>
    [0, 1, 2, 3, 4].map(
      (step): LonLat => [-97.8 + (i % 60) * 0.0015, 30.2 + Math.floor(i / 60) * 0.004 + step * 0.001],
    ),
  );
const roadsOf = (count: number) =>
  parseRoads(streets(count).map((coordinates) => ({ coordinates, type: 'primary', oneway: 0 })));

describe('a frame of 6,000 traffic dots', () => {
  const points = new PointPrimitiveCollection();
  const population = new DotPopulation(points, createTestViewer().viewer.scene);
  const settings: DotSettings = {
    heightAboveGroundM: 500,
    densityScale: 1,
    speedScale: 1,
    jamDensityOn: true,
    hidesUncovered: false,
    profile: 'normal',
  };
  const roads = roadsOf(300);
  for (const road of roads) road.waypoints = Cartesian3.fromDegreesArray(road.coords.flat());
  population.reconcile(roads, settings, { replace: true, budget: 6_000, farM: 2_000 });
  let now = 0;
  const frame = () => {
    now += 16;
    population.animate(now, settings);
  };
  while (population.isPopulating) frame();

  bench('driving them', frame);

  const position = new Cartesian3(6e6, 0, 0);
  bench('floor: writing their points', () => {
    for (let i = 0; i < points.length; i++) {
      position.y++;
      points.get(i).position = position;
    }
  });
});

describe("1,200 flow lines and a city's 6,000 roads", () => {
  const segments = streets(1_200).map((coords) => ({
    coords,
    level: 0.5,
    closure: false,
    roadType: 'Major road',
    roadCategory: null,
  }));
  const roads = roadsOf(3_000);
  bench('matching them', () => {
    const index = new FlowIndex(segments);
    for (const { coords, direction } of roads) matchRoadToFlow(index, coords, direction);
  });
});
