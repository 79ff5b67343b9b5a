import { expect, test } from 'vitest';
import { heightAboveGround } from './heightAboveGround.ts';

const over = (ellipsoid: number | null, heightM: number) =>
  heightAboveGround(
    { resolveEllipsoidalGround: async () => [{ ellipsoid, source: 'reearth' }] },
    { lat: -16.5, lon: -68.15, heightM },
  );

test.each([
  ['stays over the ground', 4000, 4300, 4300],
  ['stays where only the maps disagree', 4000, 3970, 3970],
  ['counts from the ground instead of ending in a mountain', 4000, 800, 4800],
  ['rises out of the sea', 20, -300, 120],
  ['stays where the ground is unknown', null, 800, 800],
])('the camera %s', async (_, groundM, heightM, expected) => {
  expect(await over(groundM, heightM)).toBe(expected);
});

test('a ground that cannot be had holds nobody up', async () => {
  const resolveEllipsoidalGround = () => Promise.reject(new Error('no answer'));
  expect(await heightAboveGround({ resolveEllipsoidalGround }, { lat: 1, lon: 2, heightM: 800 })).toBe(800);
});
