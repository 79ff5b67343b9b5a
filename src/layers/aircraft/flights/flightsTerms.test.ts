import { expect, test } from 'vitest';
import type { AircraftPresentation } from '../../../overlay/selection/tr3bRegistry.ts';
import { describeAircraft } from '../queries/description.ts';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { createFlightsTerms } from './flightsTerms.ts';

test('the height at which an aircraft without a report is drawn is told to nobody', () => {
  const { state, motion, apply } = createTestFleet({ now: () => 0 });
  apply(snapshot(0, [contact({ id: 'a', callsign: 'SAS1', baroAltitudeM: null, speedMps: null })]));
  const terms = createFlightsTerms({
    aircraftPresentation: {
      tr3bTypeLabel: () => null,
      tr3bAircraftClass: () => null,
    } as unknown as AircraftPresentation,
    militaryRegistry: { isMilitaryIcao: () => false },
  });
  const aircraft = state.fleet.get('a')!;
  const description = describeAircraft(aircraft, state, motion);
  expect(terms.cardText(aircraft, description)).toBe('SAS1');
  expect(terms.contextProperties(aircraft, description).altitude).toBe('Alt unknown');
  expect(terms.mapAnalystRecord(aircraft)).toMatchObject({ altitudeM: null });
  expect(terms.describeNearby(aircraft)).toMatchObject({ altitudeM: null });
});
