import { Cartesian3, Cartographic } from '@cesium/engine';
import { expect, test } from 'vitest';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';

const START = Date.UTC(2026, 0, 31, 12);

/** A fleet that is told something every half minute. */
function fleetOverTime() {
  let nowMs = START;
  let takenAtMs = START;
  const fleet = createTestFleet({ now: () => nowMs });
  return {
    ...fleet,
    tell(reports: Parameters<typeof contact>[0][], { complete = true, waitMs = 30_000, isRepeated = false } = {}) {
      nowMs += waitMs;
      if (!isRepeated) takenAtMs = nowMs - 5_000;
      const records = reports.map((report) => contact({ positionTimeMs: takenAtMs - 1_000, ...report }));
      return fleet.apply({ ...snapshot(takenAtMs, records, complete), ageMs: nowMs - takenAtMs });
    },
    ids: () => [...fleet.state.fleet.keys()],
  };
}

test('who is missing grows pale and goes; who has landed goes at once', () => {
  const { tell, ids, state, rendering } = fleetOverTime();
  tell([{ id: 'air' }, { id: 'landed' }, { id: 'parked', onGround: true }]);
  tell([{ id: 'air' }, { id: 'landed', onGround: true, speedMps: 5 }, { id: 'parked', onGround: true }]);
  tell([]);
  expect(ids()).toEqual(['air', 'parked']);
  expect(state.fleet.get('air')).toMatchObject({ missedPolls: 1 });
  // The same snapshot again is no further proof.
  for (let poll = 0; poll < 4; poll++) tell([], { isRepeated: true });
  expect(ids()).toEqual(['air', 'parked']);
  expect(tell([])).toMatchObject({ count: 0 });
  expect(rendering.removeAircraft).toHaveBeenCalledTimes(3);
});

test('an incomplete snapshot removes nobody for five minutes', () => {
  const { tell, ids } = fleetOverTime();
  tell([{ id: 'air' }]);
  tell([], { complete: false, waitMs: 299_000 });
  tell([], { complete: false, waitMs: 2_000 });
  tell([], { complete: false });
  expect(ids()).toEqual(['air']);
  tell([], { complete: false });
  expect(ids()).toEqual([]);
});

test('a place worked out for want of a report gives way to the next report, even to one that is older', () => {
  const { tell, state } = fleetOverTime();
  const firstMs = START + 20_000;
  tell([{ id: 'air', positionTimeMs: firstMs }]);
  const { track } = state.fleet.get('air')!;
  const times = () => track.fixes.map(({ epochMs, isInvented }) => [epochMs - firstMs, isInvented === true]);
  tell([{ id: 'air', positionTimeMs: firstMs, contactTimeMs: firstMs + 28_000, courseDeg: 120 }]);
  expect(times()).toEqual([
    [0, false],
    [28_000, true],
  ]);
  tell([{ id: 'air', positionTimeMs: firstMs + 25_000, longitude: 16.08, courseDeg: 120 }]);
  expect(times()).toEqual([
    [0, false],
    [25_000, false],
  ]);
  tell([{ id: 'air', positionTimeMs: firstMs + 10_000, longitude: 16.03, onGround: true }]);
  expect(state.fleet.get('air')!.record).toMatchObject({ onGround: false, longitude: 16.08 });
});

test('what a report leaves out stays as it was, and the class follows what was looked up', () => {
  const { tell, state } = fleetOverTime();
  tell([{ id: 'air', callsign: 'BAW12', speedMps: 200, verticalRateMps: 3, typeCode: 'R44' }]);
  const before = state.fleet.get('air')!.record;
  expect(before.klass).toBe('airliner');
  before.typeCode = 'C172';
  tell([{ id: 'air', speedMps: null, courseDeg: null, verticalRateMps: null, baroAltitudeM: null, category: null }]);
  expect(state.fleet.get('air')!.record).toMatchObject({
    callsign: 'BAW12',
    speedMps: 200,
    altitudeM: 10_000,
    verticalRateMps: 3,
    klass: 'light',
  });
});

test('aircraft stand on the ground, wherever their height comes from', () => {
  const { tell, state, motion } = fleetOverTime();
  state.geoidReady = true;
  const onGround = { onGround: true, speedMps: 0, baroAltitudeM: null };
  tell([
    { id: 'parked', ...onGround },
    { id: 'unknown', baroAltitudeM: null },
    { id: 'air', baroAltitudeM: 3_000 },
  ]);
  const heights = [...state.fleet.values()].map((aircraft) => {
    const place = motion.displayPosition(aircraft, new Cartesian3())!;
    return Math.round(Cartographic.fromCartesian(place).height);
  });
  expect(heights).toEqual([102, 10_000, 3_040]);
});

test('another layer takes an aircraft over, and the tracked one is told of', () => {
  const { tell, ids, state, tracking } = fleetOverTime();
  tell([{ id: 'civil' }, { id: 'military' }]);
  tracking.isLeftToOtherLayer.mockImplementation((id) => id === 'military');
  state.trackedId = 'civil';
  expect(tell([{ id: 'civil', longitude: 16.1 }, { id: 'military' }]).ids).toContain('military');
  expect(ids()).toEqual(['civil']);
  for (let poll = 0; poll < 3; poll++) tell([]);
  expect(tracking.loseTracked).toHaveBeenCalledOnce();
});
