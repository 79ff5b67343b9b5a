import { expect, test } from 'vitest';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { readAltimeter } from './altimeter.ts';

test('remembered altitudes become true heights, also for an aircraft that has landed', () => {
  const { state, apply } = createTestFleet({ now: () => 0 });
  const told = { ellipsoidAltitudeM: 10_440, baroAltitudeM: 10_000 };
  apply(
    snapshot(0, [
      contact({ id: 'high', ...told }),
      contact({ id: 'landed', onGround: true, baroAltitudeM: null }),
      contact({ id: 'low', latitude: 48.2, baroAltitudeM: 900, ellipsoidAltitudeM: 840 }),
      contact({ id: 'far', latitude: 58, baroAltitudeM: 900, ellipsoidAltitudeM: 1_140 }),
      contact({ id: 'alone', latitude: -40, onGround: true, baroAltitudeM: null }),
    ]),
  );
  const read = (id: string, altitudeM: number) =>
    readAltimeter(state.fleet.get(id)!, state.fleet.values(), () => 40)(altitudeM);
  expect([read('high', 10_000), read('high', 1_000)]).toEqual([10_400, 1_040]);
  expect([read('low', 900), read('landed', 300), read('alone', 300)]).toEqual([800, 200, 300]);
});
