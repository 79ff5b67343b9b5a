import { Cartesian3 } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { createTestContext } from './testing/testContext.ts';

const fleet = (size: number) =>
  Object.fromEntries(Array.from({ length: size }, (_, index) => [`c${index}`, index * 2]));
const { context, layers, stats, enable } = createTestContext({
  flights: fleet(10_000),
  'ais-live-vessels': fleet(12_000),
});
void enable();
layers.flights!.trackById!('c500');
const from = Cartesian3.fromDegrees(9, 0);

describe('the context of 10,000 aircraft and 12,000 ships', () => {
  bench('floor: the layers find what is near', () => {
    for (const layer of Object.values(layers)) layer.getNearby!(from, 250_000, 20_000);
  });
  bench('a refresh, and the snapshot for the panel', () => {
    stats.flights = { lastUpdate: performance.now() };
    context.update();
    context.getContextSnapshot();
  });
});
