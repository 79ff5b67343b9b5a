import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import type { NearContact } from '../../layers/globalContext/cohorts.ts';
import { createCompass } from './compass.ts';

test('points at contacts only where their subject is in view', () => {
  const viewer = createTestGlobe({ width: 600, height: 600 });
  const compass = createCompass(viewer);
  const subject = Cartesian3.fromDegrees(-97.7, 30.2, 3000);
  const contact = { icao24: 'a1', distanceM: 9600, position: Cartesian3.fromDegrees(-97.6, 30.2, 3000) };
  const countArrows = (lon: number, lat: number) => {
    viewer.camera.setView({ destination: Cartesian3.fromDegrees(lon, lat, 60_000) });
    compass.update(subject, [contact as unknown as NearContact]);
    return [...document.querySelectorAll('.military-awareness-direction-marker')].filter((box) => box.checkVisibility())
      .length;
  };
  expect(countArrows(-97.7, 30.2)).toBe(1);
  expect(countArrows(-98, 30.2)).toBe(1); // at the edge of the view, outside the ring
  expect(countArrows(-9.1, 38.7)).toBe(0);
  expect(countArrows(82.3, -30.2)).toBe(0); // right through the Earth
  compass.destroy();
  viewer.destroy();
});
