import { afterEach, expect, test } from 'vitest';
import {
  celestialScreenAngle,
  earthDiscScreenRadius,
  getKeyholeFadeTuning,
  getKeyholeGeometry,
  isFullGlobeInsideKeyhole,
  keyholeLabelAlpha,
  setKeyholeFadeTuning,
} from './keyhole.ts';

const initial = getKeyholeFadeTuning();
afterEach(() => setKeyholeFadeTuning(initial));

test('labels fade along the edge of the keyhole', () => {
  expect(getKeyholeGeometry(1600, 900)).toEqual({
    centerX: 800,
    centerY: 450,
    radius: 472.5,
    featherPx: expect.closeTo(33.075),
  });
  const alphaAt = (distance: number) => keyholeLabelAlpha(800 + distance, 450, 1600, 900);
  expect([472.5, 489.0375, 506, Number.NaN].map(alphaAt)).toEqual([1, expect.closeTo(0.505), 0.01, 0]);
  expect(keyholeLabelAlpha(0, 0, 0, 900)).toBe(0);

  expect(setKeyholeFadeTuning({ fadeRatio: 0, outsideOpacity: 0.3 })).toEqual({ fadeRatio: 0, outsideOpacity: 0.3 });
  expect([472, 473].map(alphaAt)).toEqual([1, 0.3]);
  expect(setKeyholeFadeTuning({ fadeRatio: 0.5, outsideOpacity: -1 })).toEqual({ fadeRatio: 0.4, outsideOpacity: 0 });
  expect(setKeyholeFadeTuning({ fadeRatio: Number.NaN })).toEqual({ fadeRatio: 0.4, outsideOpacity: 0 });
});

test('the globe needs more room to enter the keyhole than to stay', () => {
  const disc = { earthCenterX: 0, earthCenterY: 0, keyholeCenterX: 0, keyholeCenterY: 0, keyholeRadius: 400 };
  const inside = [24, 20, 11].map((clearance) => ({ ...disc, earthRadius: 400 - clearance }));
  expect(inside.map((one) => isFullGlobeInsideKeyhole(one))).toEqual([true, false, false]);
  expect(inside.map((one) => isFullGlobeInsideKeyhole(one, true))).toEqual([true, true, false]);
  expect(isFullGlobeInsideKeyhole({ ...disc, earthRadius: Number.NaN })).toBe(false);
  expect(earthDiscScreenRadius(6_378_137, 900, 1)).toBeNull();
});

test('a direction along the line of sight keeps the angle it had', () => {
  expect(celestialScreenAngle(0.04, 0, 1)).toEqual({ angle: 1, opacity: expect.closeTo(0.889, 3), stable: false });
  expect(celestialScreenAngle(0.05, 0)).toMatchObject({ opacity: 0.28, stable: true });
  expect(celestialScreenAngle(0, 1)).toEqual({ angle: 1.5 * Math.PI, opacity: 1, stable: true });
});
