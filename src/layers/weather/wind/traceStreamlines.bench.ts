import { bench, describe } from 'vitest';
import { testWind } from './testing/testWind.ts';
import { STREAMLINE_COUNT, STREAMLINE_STEPS, traceStreamlines } from './traceStreamlines.ts';
import { sampleWindAt, toWindField } from './windField.ts';

describe('7,200 streamlines', () => {
  const field = toWindField(testWind((lon, lat) => [12 * Math.cos(lat / 12), 6 * Math.sin(lon / 9)]));

  // Each step samples the wind twice and yields one point.
  bench('floor: the samples and the points', () => {
    const wind = { u: 0, v: 0 };
    const points: number[][] = [];
    for (let step = 0; step < STREAMLINE_COUNT * 2 * STREAMLINE_STEPS; step++) {
      sampleWindAt(field, step * 0.137, (step % 1700) / 10 - 85, wind);
      sampleWindAt(field, step * 0.137 + 0.1, (step % 1700) / 10 - 85, wind);
      points.push([wind.u, wind.v]);
    }
  });

  bench('traced', () => void traceStreamlines(field));
});
