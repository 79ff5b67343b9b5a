import { Cartesian3, Cartographic } from '@cesium/engine';
import { expect, test } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import { createTestFleet } from '../testing/testFleet.ts';
import { createFleetModels, type FleetModelsOptions } from './fleetModels.ts';

test('a landing model comes down on its wheels where the ground is drawn, and never hops', () => {
  const { state } = createTestFleet({ now: () => 0 });
  let drawnGroundM: number | undefined = 105;
  const primitives = { length: 0, add: (collection: object) => collection };
  const globe = { show: true, getHeight: () => drawnGroundM };
  state.viewer = { scene: { primitives, globe } } as unknown as GlobeViewer;
  const models = createFleetModels({ state, notGround: () => [] } as unknown as FleetModelsOptions);
  models.attach(state.viewer);

  const heightAt = (aboveRunwayM: number, id = 'landing') => {
    const track = { aboveRunwayM, isOnGround: aboveRunwayM === 0 };
    const aircraft = { id, track, model: { bellyM: 7 } } as Aircraft;
    const place = models.standingPlace(aircraft, Cartesian3.fromDegrees(16, 48, 100 + aboveRunwayM));
    return place && Cartographic.fromCartesian(place).height;
  };
  const heights = Array.from({ length: 101 }, (_, index) => heightAt(100 - index)!);
  expect(heights[0]).toBeCloseTo(200);
  expect(heights.at(-1)).toBeCloseTo(112);
  expect(Math.min(...heights)).toBeGreaterThan(111.9);
  expect(Math.max(...heights.slice(1).map((height, index) => Math.abs(height - heights[index]!)))).toBeLessThan(1.2);

  drawnGroundM = 60; // for a few frames, while finer ground loads
  expect(heightAt(0)).toBeCloseTo(112);
  drawnGroundM = undefined;
  expect([heightAt(0, 'new'), heightAt(0)]).toEqual([null, expect.closeTo(112)]);
});
