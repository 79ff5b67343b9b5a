import { expect, test } from 'vitest';
import type { Aircraft } from '../fleet/aircraft.ts';
import { findAircraft } from './findAircraft.ts';

const fleet = [
  ['c0ffee', 'BAW12', 'G-ABCD'],
  ['a00002', 'C0FFEE', 'N12AB'],
  ['a00001', 'BAW123', 'N123AB'],
  ['a00003', '', null],
].map(([id, callsign, registration]) => ({ id, record: { callsign, registration } }) as unknown as Aircraft);

test.each([
  ['C0ffee', 'c0ffee'],
  ['baw12', 'c0ffee'],
  ['baw', 'a00001'],
  ['gabcd', 'c0ffee'],
  ['n-12 ab', 'a00002'],
  ['123', 'a00001'],
  ['-', undefined],
  [' ', undefined],
  ['zzz', undefined],
])('finds the best match for "%s"', (query, id) => {
  expect(findAircraft(fleet, query)?.id).toBe(id);
});
