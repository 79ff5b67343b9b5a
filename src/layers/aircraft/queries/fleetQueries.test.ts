import { expect, test } from 'vitest';
import type { TrackedMotion } from '../motion/trackedMotion.ts';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { createFleetQueries } from './fleetQueries.ts';
import type { FleetTerms } from './fleetTerms.ts';

test('Detection tells no flight level of an aircraft that has landed', () => {
  let nowMs = Date.UTC(2026, 0, 31, 12);
  const { state, motion, apply } = createTestFleet({ now: () => nowMs });
  const queries = createFleetQueries({
    state,
    motion,
    trackedMotion: {} as TrackedMotion,
    icons: { isShown: () => true },
    terms: { describeDetection: () => ({}) } as unknown as FleetTerms,
    getCockpitSubject: () => null,
  });
  const metricAfter = (report: Partial<Parameters<typeof contact>[0]>) => {
    nowMs += 60_000;
    apply(snapshot(nowMs, [contact({ id: 'a', positionTimeMs: nowMs, speedMps: 0, ...report })]));
    const aircraft = state.fleet.get('a')!;
    aircraft.billboard.show = true;
    motion.displayPosition(aircraft, aircraft.billboard.position, nowMs);
    return queries.getDetectableObjects()[0]!.metric;
  };
  expect(metricAfter({ baroAltitudeM: 430 })).toBe('FL014');
  expect(metricAfter({ baroAltitudeM: null, onGround: true })).toBe('');
});
