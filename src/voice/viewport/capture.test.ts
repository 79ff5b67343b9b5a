import { expect, test } from 'vitest';
import { fitToPixelBudget, pointerCropWindow } from './capture.ts';

test('a screenshot keeps its shape within the budget', () => {
  expect(fitToPixelBudget(1920, 1080, 1_080_000)).toEqual({ width: 1385, height: 779 });
  expect(fitToPixelBudget(1000, 1000, 1_080_000)).toEqual({ width: 1000, height: 1000 });
});

test('near an edge of a dense screen the crop slides inwards, and the ring stays on the spot', () => {
  const crop = pointerCropWindow({ x: 990, y: 400 }, { width: 2000, height: 1600, clientWidth: 1000 });
  expect(crop).toEqual({ sx: 976, sy: 288, side: 1024, output: 512, pointX: 502, pointY: 256 });
});
