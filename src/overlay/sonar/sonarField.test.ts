import { Color } from '@cesium/engine';
import { expect, test } from 'vitest';
import { createSonarSweepField } from './sonarField.ts';
import { applySonarTint, readSonarBaseAlpha, removeSonarTint } from './sonarTint.ts';

/** A quarter turn in, so the sweep line points to the right. */
const field = createSonarSweepField(1000, 800, 1300, { dataset: {} });

test.each([
  [9, 180, 1],
  [410, 1, 0.84],
  [200, 1, 1],
  [200, 20, 0.904],
  [200, 30, 0.84],
  [200, -1, 0.84],
])('%s px from the centre and %s° past the sweep line it is %s', (distance, pastDeg, expected) => {
  const angle = (pastDeg * Math.PI) / 180;
  expect(field.at(500 + distance * Math.cos(angle), 400 + distance * Math.sin(angle))).toBeCloseTo(expected, 6);
});

test('a tint starts from the colour that the layer set last, and gives that back', () => {
  const object = { color: Color.RED.clone() };
  applySonarTint(object, 0.84, field);
  object.color = Color.BLUE.withAlpha(0.5);
  applySonarTint(object, 0.9, field);
  applySonarTint(object, 0.84, field);
  expect([object.color.alpha, readSonarBaseAlpha(object)]).toEqual([0.42, 0.5]);
  removeSonarTint(object);
  expect(object.color).toEqual(Color.BLUE.withAlpha(0.5));
});
