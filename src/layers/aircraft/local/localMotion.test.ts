import { expect, test } from 'vitest';
import { localRecord } from '../testing/localRecord.ts';
import { LocalAircraftMotion } from './localMotion.ts';

const KM = 1 / 111.32;
/** At 400 kt. */
const DEGREES_PER_S = 0.205778 * KM;

function flying(lon = 0) {
  const motion = new LocalAircraftMotion();
  motion.observe(localRecord(0, { lon }), 0);
  return motion;
}

test('flies on for 10 s after the last message, and for at most 60 s after the last position', () => {
  const motion = flying();
  expect(motion.displayAt(30_000)).toMatchObject({ lon: expect.closeTo(10 * DEGREES_PER_S, 5), courseDeg: 90 });
  motion.observe(localRecord(0, { lastMessageAt: 55_000 }), 55_000);
  expect(motion.displayAt(90_000)!.lon).toBeCloseTo(60 * DEGREES_PER_S, 5);
});

test('refuses jumps, counts a repeated one once, and starts a new track at the third', () => {
  const motion = flying();
  const taken = [5, 5, 6, 7].map((km, index) => motion.observe(localRecord(1000 * (index + 1), { lat: km * KM }), 0));
  expect(taken).toEqual([false, false, false, true]);
  expect([motion.rejectedFixes, motion.fixes.length]).toEqual([3, 1]);
});

test.each([
  { offKm: 2, shownKm: [0, 1, 2] },
  { offKm: 4, shownKm: [4, 4, 4] },
])('a fix $offKm km off the track beyond the antimeridian is shown at $shownKm km', ({ offKm, shownKm }) => {
  const motion = flying(179.99);
  const lon = 179.99 + 10 * DEGREES_PER_S - 360;
  motion.observe(localRecord(10_000, { lat: offKm * KM, lon, groundSpeedKt: 1_000 }), 10_000);
  const shown = [10_000, 10_450, 10_900].map((now) => ({ ...motion.displayAt(now)! }));
  expect(shown.map(({ lat }) => Math.round(lat / KM))).toEqual(shownKm);
  for (const each of shown) expect(each.lon).toBeCloseTo(lon, 1);
});

test('takes newer telemetry without a position, and keeps it against an input that lags', () => {
  const motion = flying();
  motion.observe(localRecord(0, { lastMessageAt: 3_000, altitudeFt: 34_000, verticalRateFpm: -600 }), 3_000);
  motion.observe(localRecord(2_000, { lon: 2 * DEGREES_PER_S }), 3_000);
  expect(motion.displayAt(9_000)!.altitudeFt).toBeCloseTo(33_940);
});
