import { Cartesian3 } from '@cesium/engine';
import { bench } from 'vitest';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';

// One frame of a busy sky: some turn, some taxi, most fly straight on.
const START = Date.UTC(2026, 0, 31, 12);
let nowMs = START;
const { state, motion, apply } = createTestFleet({ now: () => nowMs });
for (let round = 0; round < 3; round++) {
  nowMs = START + round * 120_000;
  const records = Array.from({ length: 10_000 }, (_, index) =>
    contact({
      id: index.toString(16).padStart(6, '0'),
      latitude: -60 + (index % 120) + round * 0.1,
      longitude: -170 + (index / 10_000) * 340 + round * 0.2,
      courseDeg: 50 + (index % 7 === 0 ? round * 60 : index % 2),
      speedMps: index % 20 === 0 ? 8 : 170,
      onGround: index % 20 === 0,
      positionTimeMs: nowMs - 5_000,
    }),
  );
  apply(snapshot(nowMs - 5_000, records));
}
const aircraft = [...state.fleet.values()];
const places = aircraft.map(() => new Cartesian3());
const scratch = new Cartesian3();

bench('floor: copy 10,000 positions', () => {
  for (const place of places) Cartesian3.clone(place, scratch);
});

bench('where 10,000 aircraft are', () => {
  nowMs += 80;
  const shownMs = START + 130_000 + ((nowMs - START) % 100_000);
  for (const each of state.fleet.values()) motion.displayPosition(each, scratch, shownMs);
});

bench('and where they point', () => {
  const shownMs = START + 130_000 + ((nowMs - START) % 100_000);
  for (const each of state.fleet.values()) {
    motion.displayPosition(each, scratch, shownMs);
    motion.turnDisplayCourse(each, 0.08);
  }
});
