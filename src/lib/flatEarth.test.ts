import { expect, test } from 'vitest';
import { flatDistanceM } from './flatEarth.ts';

test('distances go the shorter way round the Earth', () => {
  expect(flatDistanceM(0, 179.99, 0, -179.99)).toBeCloseTo(0.02 * 111_320, 3);
  expect(flatDistanceM(60, -0.01, 60, 0.01)).toBeCloseTo(0.01 * 111_320, 3);
});
