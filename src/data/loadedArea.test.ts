import { expect, test } from 'vitest';
import { holdsCircle, type LoadedArea } from './loadedArea.ts';

const gulf = { lat: 26, lon: 52, radiusKm: 250 };
const boxRoundFiji = { south: -25, west: 170, north: -10, east: -170 };

test.each<[string, LoadedArea['parts'], Parameters<typeof holdsCircle>[1], boolean]>([
  ['the whole world', 'world', gulf, true],
  ['nothing yet', [], gulf, false],
  ['the same circle', [gulf], gulf, true],
  ['a circle elsewhere', [{ ...gulf, lat: 51, lon: 0 }], gulf, false],
  ['a circle that it sticks out of', [{ ...gulf, radiusKm: 200 }], gulf, false],
  ['a box across the antimeridian', [boxRoundFiji], { lat: -17, lon: 179, radiusKm: 300 }, true],
  ['a box on the other side', [boxRoundFiji], { lat: -17, lon: 0, radiusKm: 10 }, false],
])('tells whether a circle lies within what is loaded: %s', (_, parts, circle, isHeld) => {
  expect(holdsCircle({ parts }, circle)).toBe(isHeld);
});
