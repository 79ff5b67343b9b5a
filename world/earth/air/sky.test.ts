import { expect, test } from 'vitest';
import { distanceM } from '../sphere.ts';
import { elevationM } from '../terrain.ts';
import { allAirports } from './airports.ts';
import { fleetOf } from './fleet.ts';
import { aircraftAt } from './sky.ts';

/** The Earth takes a few seconds to learn. */
const LIMIT_MS = 60_000;

test('aircraft move as their speed says, and change height without jumps', { timeout: LIMIT_MS }, () => {
  const start = Date.parse('2026-07-01T12:00:00Z') / 1000;
  const fleet = fleetOf(1).filter(({ index }) => index % 40 === 0);
  let seen = 0;
  const jumps: object[] = [];
  for (const aircraft of fleet) {
    for (let at = start; at < start + 7200; at += 60) {
      const [from, to] = [aircraftAt(aircraft, at), aircraftAt(aircraft, at + 5)];
      if (!from || to?.leg !== from.leg) continue;
      seen++;
      const expectedM = (5 * (from.speedMps + to.speedMps)) / 2;
      const flownM = distanceM(from, to);
      // Round a corner the straight distance is shorter.
      const isSmooth = flownM < expectedM * 1.02 + 15 && flownM > expectedM * 0.6 - 15;
      const isLevel = Math.abs(to.heightM - from.heightM) < 150;
      if (!isSmooth || !isLevel || (to.isOnGround && to.speedMps > 100))
        jumps.push({ at, flownM, expectedM, from, to });
    }
  }
  expect(jumps).toEqual([]);
  expect(seen).toBeGreaterThan(5000);
});

test('fields lie on the ground', { timeout: LIMIT_MS }, () => {
  for (const airport of allAirports().filter((_, i) => i % 150 === 0)) {
    expect(airport.elevationM, airport.name).toBeCloseTo(elevationM(airport.lat, airport.lon), -1);
  }
});
