import { expect, test } from 'vitest';
import { writeGrib } from '../../../../world/drawing/grib.ts';
import { decodeGrib } from './decodeGrib.ts';

const GRID = { step: 90, firstLongitude: 180 };
const simple = () => writeGrib(GRID, { min: -100, decimals: 1 }, (lon, lat) => lat + lon / 100);

/** A message of 4 × 3 values with another packing: bytes of section 5 by their offset, and the data as bits. */
function repacked(header: Record<number, number>, bits: string): Uint8Array {
  const packing = Buffer.alloc(49);
  for (const [offset, value] of Object.entries({ 3: 49, 4: 5, 8: 12, ...header })) packing[Number(offset)] = value;
  const data = bits
    .replaceAll(' ', '')
    .match(/.{1,8}/g)!
    .map((byte) => Number.parseInt(byte.padEnd(8, '0'), 2));
  const rest = [0, 0, 0, 6, 6, 255, 0, 0, 0, 5 + data.length, 7, ...data];
  return Buffer.concat([simple().subarray(0, 143), packing, Buffer.from(rest), Buffer.from('7777')]);
}

test('reads the grid and simple packing', () => {
  const { values, ...grid } = decodeGrib(simple());
  expect(grid).toEqual({ nx: 4, ny: 3, la1: 90, lo1: 180, dx: 90, dy: 90 });
  expect([values[0], values[2], values[11]].map((value) => value!.toFixed(1))).toEqual(['91.8', '90.0', '-89.1']);
});

test('reads groups over second-order differences', () => {
  // Two groups with 4-bit references, 2-bit widths and 3-bit lengths; the last has 8 values.
  const header = { 10: 3, 19: 4, 34: 2, 36: 2, 41: 1, 45: 8, 46: 3, 47: 2, 48: 1 };
  const firstValuesAndMinimum = '00001010 00001100 10000001';
  const message = repacked(header, `${firstValuesAndMinimum} 0000 0001  10 00 0000  100 000 00  00 00 11 00`);
  expect([...decodeGrib(message).values]).toEqual([10, 12, 16, 19, 22, 25, 28, 31, 34, 37, 40, 43]);
});

test('reads split, paired and empty CCSDS blocks, and throws when the data runs out', () => {
  const header = { 10: 42, 19: 8, 21: 14, 22: 4, 24: 128 };
  const [split, pairs, empty] = ['010 00001010 01 1 001 0 1 0', '000 1 01 001', '000 0 1'];
  expect([...decodeGrib(repacked(header, split + pairs + empty)).values]).toEqual([
    10, 11, 10, 12, 11, 11, 11, 10, 10, 10, 10, 10,
  ]);
  expect(() => decodeGrib(repacked(header, split))).toThrow('ends too early');
  expect(() => decodeGrib(simple().subarray(0, 180))).toThrow('cut short');
});
