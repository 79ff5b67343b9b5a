import { expect, test } from 'vitest';
import { burstOf, TEST_FRAMES as FRAMES, frameOf } from '../testing/testFrames.ts';
import { type AdsbMessage, decodeSurfaceMovement, parseAdsbFrame } from './adsbMessages.ts';
import { pruneSdrAircraftTable, type SdrAircraftTable, updateSdrAircraftTable } from './aircraftTable.ts';
import { cprAirborneGlobalDecode, type Location, longitudeZones } from './cpr.ts';
import { ModeSFrameExtractor } from './modeSFrames.ts';

const parse = (hex: string, receivedAt = 0) => parseAdsbFrame(frameOf(hex), { receivedAt })!;
const near = (latitude: number, longitude: number) => ({
  latitude: expect.closeTo(latitude, 3),
  longitude: expect.closeTo(longitude, 3),
});

function hear(messages: AdsbMessage[], location: Location | null = null) {
  const table: SdrAircraftTable = new Map();
  const counters = { positionsRejected: 0 };
  const fixes = messages.map((message) => updateSdrAircraftTable(table, message, location, counters).fix);
  return { table, fixes, ...counters };
}

test('finds a frame once, wherever two blocks cut it, and drops it for one wrong bit', () => {
  const air = new Uint8Array(2_000).fill(128);
  air.set(burstOf(FRAMES.even), 600);
  const found = (cut: number) => {
    const extractor = new ModeSFrameExtractor();
    return [air.slice(0, cut), air.slice(cut)].flatMap(({ buffer }) => extractor.extract(buffer));
  };
  for (let cut = 0; cut <= air.length; cut += 2) expect(found(cut)).toEqual([frameOf(FRAMES.even)]);
  air.set(burstOf(FRAMES.even.replace('58C3', '58C2')), 600);
  expect(found(0)).toEqual([]);
});

test('reads identification, velocity and movement on the ground', () => {
  expect(parse(FRAMES.identification)).toMatchObject({ icao: '4840D6', callsign: 'KLM1023', category: 'A0' });
  expect(parse(FRAMES.velocity)).toMatchObject({
    speedKt: expect.closeTo(159.2, 1),
    headingDeg: expect.closeTo(182.88, 1),
    verticalRateFpm: -832,
  });
  const speeds = [0, 1, 2, 12, 13, 93, 108, 123, 124, 125].map(decodeSurfaceMovement);
  expect(speeds).toEqual([undefined, 0, 0.125, 1.75, 2, 69, 98, 170, 175, undefined]);
});

test('a position needs a fresh pair of frames or the place of the receiver, and both on the ground', () => {
  const home = { latitude: 51.99, longitude: 4.375 };
  expect(hear([parse(FRAMES.odd), parse(FRAMES.even, 10_000)]).fixes).toMatchObject([null, near(52.2572, 3.9194)]);
  expect(hear([parse(FRAMES.odd), parse(FRAMES.even, 10_001)]).fixes).toEqual([null, null]);
  expect(hear([parse(FRAMES.even)], home).fixes).toMatchObject([near(52.2572, 3.9194)]);
  const taxiing = [parse(FRAMES.surfaceEven), parse(FRAMES.surfaceOdd, 2_000)];
  expect(hear(taxiing, home).fixes).toMatchObject([null, near(52.3206, 4.7347)]);
  expect(hear(taxiing).fixes).toEqual([null, null]);
});

test('there are 59 zones on the equator, and no place beyond the poles', () => {
  expect([0, 10, 10.5, 87, -88].map(longitudeZones)).toEqual([59, 59, 58, 2, 1]);
  const { cpr } = parse(FRAMES.even);
  expect(cprAirborneGlobalDecode({ ...cpr!, latitude: 0 }, { ...cpr!, odd: true, latitude: 65_536 })).toBeNull();
});

test('a wrong first position is given up at the third that contradicts it; silent aircraft leave', () => {
  const messages = [FRAMES.even, FRAMES.odd, FRAMES.even, FRAMES.odd].map((hex, second) => parse(hex, second * 1000));
  const { fixes, positionsRejected, table } = hear(messages, { latitude: 40, longitude: 4 });
  expect(fixes.map((fix) => Math.round(fix!.latitude))).toEqual([40, 40, 40, 52]);
  expect(positionsRejected).toBe(2);
  expect([62_999, 63_000].map((now) => pruneSdrAircraftTable(table, now))).toEqual([0, 1]);
});
