import { expect, test } from 'vitest';
import {
  airLabelShareFloor,
  labelBudgetFor,
  resolveLabelDensitySetting,
  screenSideOf,
  snapLabelDensityPct,
} from './labelDensity.ts';

test('percentages snap to steps that agree with their level', () => {
  const given = [-10, 12.4, 12.5, 25, 25.1, 74.9, 75, 87.4, 87.5, 140, 'abc', null];
  expect(given.map((value) => snapLabelDensityPct(value))).toEqual([0, 0, 25, 25, 50, 50, 75, 75, 100, 100, 50, 50]);
});

test.each([
  ['off', 80, false, 'DENSE', 75],
  ['DENSE', 50, true, 'DENSE', 75],
  ['DENSE', 100, true, 'DENSE', 100],
  ['BALANCED', 100, true, 'BALANCED', 50],
  ['SPARSE', 60, true, 'SPARSE', 25],
  ['SURVEY', 10, true, 'SPARSE', 0],
  ['ON', 90, true, 'DENSE', 100],
  ['panoptic', 'x', true, 'DENSE', 75],
  ['xyz', 30, true, 'BALANCED', 50],
])('a link that says %s at %s %%', (text, pct, enabled, profile, densityPct) => {
  expect(resolveLabelDensitySetting(text, pct)).toEqual({ enabled, profile, densityPct });
});

test('the budget follows the camera height', () => {
  expect([-5, 1199, 1200, 150_000, Number.NaN].map((heightM) => labelBudgetFor(heightM, 50))).toEqual([
    45, 45, 35, 28, 28,
  ]);
});

test('aircraft stay faintly visible outside the keyhole', () => {
  expect(airLabelShareFloor('air', 0.1)).toBeCloseTo(0.35);
  expect(airLabelShareFloor('AIR', 0.1, 1)).toBeCloseTo(1);
  expect([
    airLabelShareFloor('SEA', 0.1),
    airLabelShareFloor('AIR', 0),
    airLabelShareFloor('AIR', 0.1, 1, true),
  ]).toEqual([0.1, 0, 0.1]);
  expect([10, 50, 90, Number.NaN].map((x) => screenSideOf(x, 100))).toEqual(['left', 'front', 'right', 'front']);
});
