import { Cartesian3 } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { Horizon } from '../../overlay/world/horizon.ts';
import { selectPublishedStems, stemsOf, sweepStems } from './cables/cableStems.ts';

const features = Array.from({ length: 10_000 }, (_, index) => ({
  properties: { name: `Landing ${index}` },
  geometry: {
    type: 'Point' as const,
    coordinates: [((index * 137.5) % 360) - 180, ((index * 7.3) % 140) - 70] as [number, number],
  },
}));
const stems = stemsOf({ label: '', cables: { features: [] }, landingPoints: { features } } as never);
const eye = Cartesian3.fromDegrees(0, 20, 6_000_000);
const horizon = new Horizon();
horizon.setCamera(eye);

describe('a sweep of 10,000 stems', () => {
  bench('floor: the horizon test and the distance of each', () => {
    for (const stem of stems)
      if (horizon.isPointVisible(stem.base)) stem.distanceM = Cartesian3.distance(eye, stem.base);
  });
  bench(
    'heights and the choice of labels',
    () => void selectPublishedStems(sweepStems(stems, eye, horizon, 0.001), 160),
  );
});
