import { expect, test } from 'vitest';
import type { AircraftPresentation } from '../../../overlay/selection/tr3bRegistry.ts';
import { describeAircraft } from '../queries/description.ts';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { createFlightsTerms } from './flightsTerms.ts';

test('height, speed and course with which an aircraft without a report is drawn are told to nobody', () => {
  const { state, motion, apply } = createTestFleet({ now: () => 0 });
  apply(snapshot(0, [contact({ id: 'a', callsign: 'SAS1', baroAltitudeM: null, speedMps: null, courseDeg: null })]));
  const terms = createFlightsTerms({
    aircraftPresentation: {
      tr3bTypeLabel: () => null,
      tr3bAircraftClass: () => null,
    } as unknown as AircraftPresentation,
    militaryRegistry: { isMilitaryIcao: () => false },
  });
  const aircraft = state.fleet.get('a')!;
  const description = describeAircraft(aircraft, state, motion);
  expect(terms.cardText(aircraft, description)).toBe('SAS1 · Alt unknown');
  expect(terms.contextProperties(aircraft, description)).toMatchObject({
    altitude: 'Alt unknown',
    speed: '',
    heading: '',
  });
  const unknown = { altitudeM: null, velocityMps: null, track: null };
  expect([description, terms.describeNearby(aircraft)]).toMatchObject([unknown, unknown]);
  expect(terms.mapAnalystRecord(aircraft)).toMatchObject({ altitudeM: null, speedMps: null, heading: null });
});
