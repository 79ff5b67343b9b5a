import { expect, test } from 'vitest';
import { type AircraftKind, classifyAircraft, knownClassOf } from './aircraftClasses.ts';
import { aircraftIconUrl } from './aircraftIcons.ts';
import { isRoutePlausible, type RouteCheck } from './routePlausibility.ts';

test.each<[AircraftKind, string]>([
  [{ typeCode: ' c172 ' }, 'light'],
  [{ typeCode: 'B744', category: 2 }, 'quadjet'],
  [{ typeCode: 'ZZZZ', category: 8 }, 'helicopter'],
  [{ typeCode: 'ZZZZ' }, 'airliner'],
  [{ typeCode: 'C208' }, 'turboprop'],
  [{ category: 8 }, 'helicopter'],
  [{ category: 1 }, 'airliner'],
  [{ category: 'b1' }, 'glider'],
  [{ category: 'C3' }, 'airliner'],
  [{}, 'airliner'],
])('%o is drawn as %s', (kind, klass) => {
  expect(classifyAircraft(kind)).toBe(klass);
});

test('an aircraft is counted only as what it is known to be', () => {
  const kinds = [{}, { category: 1 }, { typeCode: 'ZZZZ' }, { typeCode: 'B738' }, { category: 8 }];
  expect(kinds.map(knownClassOf)).toEqual([null, null, null, 'airliner', 'helicopter']);
});

test('every kind has its picture, and an unknown one an airliner', () => {
  expect(aircraftIconUrl('balloon')).toBe(aircraftIconUrl('airliner', 64));
  expect(aircraftIconUrl('helicopter')).not.toBe(aircraftIconUrl('airliner'));
  expect(atob(aircraftIconUrl('uav', 192).split(',')[1]!)).toContain('width="192"');
});

const LHR = { lat: 51.47, lon: -0.45 };
const JFK = { lat: 40.64, lon: -73.78 };
const level = { altitudeM: 11_000, verticalRateMps: 0, origin: LHR, destination: JFK };

test.each<[string, RouteCheck, boolean]>([
  ['half way', { ...level, latDeg: 52.5, lonDeg: -40 }, true],
  ['far off the way', { ...level, latDeg: 45, lonDeg: -40 }, false],
  ['at the destination', { ...level, latDeg: 41, lonDeg: -74.2 }, true],
  ['with one end unknown', { ...level, latDeg: 45, lonDeg: -40, origin: null }, true],
  [
    'climbing where it can only cruise',
    { ...level, latDeg: 52.5, lonDeg: -10, altitudeM: 2_000, verticalRateMps: 5 },
    false,
  ],
  ['climbing higher up', { ...level, latDeg: 52.5, lonDeg: -10, altitudeM: 3_800, verticalRateMps: 5 }, true],
  ['descending to land', { ...level, latDeg: 41, lonDeg: -74.2, altitudeM: 900, verticalRateMps: -5 }, true],
])('a route from London to New York for an aircraft %s', (_, check, fits) => {
  expect(isRoutePlausible(check)).toBe(fits);
});
