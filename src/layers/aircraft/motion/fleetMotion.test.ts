import { Cartesian3, Cartographic } from '@cesium/engine';
import { expect, test } from 'vitest';
import { localAxes } from '../../../engine/localAxes.ts';
import type { AircraftContact } from '../contacts.ts';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { advanceLatLon } from './kinematics.ts';

const START = Date.UTC(2026, 0, 31, 12);
const FRAME_MS = 100;
const GROUND_M = 100;

interface Pilot {
  speedMps: (s: number) => number;
  turnDps?: (s: number) => number;
  heightM?: (s: number) => number;
}

const PILOTS: Record<string, Pilot> = {
  cruising: { speedMps: () => 250 },
  climbing: { speedMps: (s) => 200 + 40 * Math.sin(s / 100), heightM: (s) => 3_000 + 8 * s },
  'turning back': { speedMps: () => 120, turnDps: (s) => (s % 300 < 60 ? 3 : 0) },
  landing: { speedMps: (s) => Math.max(8, Math.min(75, 875 - 2 * s)), heightM: (s) => Math.max(0, (400 - s) * 3.5) },
  taxiing: {
    speedMps: (s) => (s > 100 && s < 900 ? 8 : 0),
    turnDps: (s) => (s > 100 && s % 150 < 9 ? 10 : 0),
    heightM: () => 0,
  },
};

/** What an aircraft reports, second by second. */
function logOf(id: string, { speedMps, turnDps = () => 0, heightM = () => 10_000 }: Pilot): AircraftContact[] {
  let at = { lat: 48, lon: 179.6 };
  let courseDeg = 70;
  return Array.from({ length: 1_400 }, (_, index) => {
    const s = index - 150;
    const onGround = heightM(s) === 0;
    const report = contact({
      id,
      latitude: at.lat,
      longitude: at.lon,
      speedMps: speedMps(s),
      courseDeg,
      positionTimeMs: START + s * 1000,
      baroAltitudeM: onGround ? null : heightM(s) + GROUND_M,
      onGround,
    });
    at = advanceLatLon(at.lat, at.lon, courseDeg, speedMps(s), turnDps(s), 1);
    courseDeg = (courseDeg + turnDps(s)) % 360;
    return report;
  });
}

interface Feed {
  paceS: number;
  clockErrorMs?: number;
  /** Every third answer is older than the one before. */
  isShuffled?: boolean;
  /** Every third snapshot nobody has been heard since the one before. */
  isDeaf?: boolean;
  /** Every now and then somebody is 600 km away. */
  hasOutliers?: boolean;
}

test.each<[string, Feed]>([
  ['keeps up', { paceS: 30 }],
  ['has news every two minutes', { paceS: 120 }],
  ['sends old answers late', { paceS: 60, isShuffled: true }],
  ['hears nothing for a while', { paceS: 90, isDeaf: true }],
  ['misplaces aircraft', { paceS: 30, hasOutliers: true }],
  ['meets a browser clock five minutes fast', { paceS: 30, clockErrorMs: 300_000 }],
  ['meets a browser clock five minutes slow', { paceS: 30, clockErrorMs: -300_000 }],
])('no aircraft races, jumps or flies backwards when the feed %s', (_, feed) => {
  const { paceS, clockErrorMs = 0, isShuffled, isDeaf, hasOutliers } = feed;
  let realMs = START;
  const { state, motion, apply } = createTestFleet({ now: () => realMs + clockErrorMs });
  const logs = new Map(Object.entries(PILOTS).map(([id, pilot]) => [id, logOf(id, pilot)]));
  const reportAt = (id: string, ms: number) => logs.get(id)!.at(Math.round((ms - START) / 1000) + 150)!;
  const snapshotAt = (takenAtMs: number) =>
    snapshot(
      takenAtMs,
      [...logs.keys()].map((id, index) => {
        const heardAtMs = isDeaf && Math.floor((takenAtMs - START) / 90_000) % 3 === 2 ? takenAtMs - 90_000 : takenAtMs;
        const report = reportAt(id, heardAtMs - ((index * 7 + heardAtMs / 1000) % 12) * 1000);
        const isOutlier = hasOutliers && takenAtMs > START + 60_000 && (takenAtMs / 30_000 + index) % 5 < 1;
        return isOutlier ? { ...report, latitude: report.latitude + 5.4 } : report;
      }),
    );

  const problems: string[] = [];
  const places = new Map<string, Cartesian3>();
  const [east, north] = [new Cartesian3(), new Cartesian3()];
  const [up, step] = [new Cartesian3(), new Cartesian3()];
  let takenAtMs = 0;
  for (let ms = 0; ms < 1_200_000; ms += FRAME_MS) {
    realMs = START + ms;
    if (ms % 30_000 === 0) {
      if (realMs - takenAtMs >= paceS * 1000) takenAtMs = realMs - 4_000;
      const sentMs = isShuffled && ms % 90_000 === 60_000 ? takenAtMs - 60_000 : takenAtMs;
      apply({ ...snapshotAt(sentMs), ageMs: realMs - sentMs });
    }
    const shownMs = state.clock.shownMs();
    for (const aircraft of state.fleet.values()) {
      const place = motion.displayPosition(aircraft, new Cartesian3(), shownMs)!;
      const before = places.get(aircraft.id) ?? place;
      places.set(aircraft.id, place);
      localAxes(place, east, north);
      Cartesian3.subtract(place, before, step);
      const course = (aircraft.track.courseDeg * Math.PI) / 180;
      const ahead = Cartesian3.dot(step, east) * Math.sin(course) + Cartesian3.dot(step, north) * Math.cos(course);
      const lately = [-120, -60, 0, 60].map((s) => reportAt(aircraft.id, shownMs + s * 1000).speedMps!);
      const speedMps = Cartesian3.magnitude(step) / (FRAME_MS / 1000);
      const riseM = Cartesian3.dot(step, Cartesian3.normalize(place, up));
      // Between rare reports aircraft are dead-reckoned: they may be well off, and hurry to get back.
      const isGuessed = paceS > 30;
      if (speedMps > 1.9 * Math.max(...lately) + (isGuessed ? 250 : 10) || ahead < -0.3 || Math.abs(riseM) > 4) {
        problems.push(
          `${aircraft.id} at ${ms / 1000} s: ${speedMps.toFixed()} m/s, ${ahead.toFixed(1)} m ahead, ${riseM.toFixed(1)} m up`,
        );
      }
      // The newest report may come from the runway while the aircraft is still shown on its way down.
      const heightM = (reportAt(aircraft.id, shownMs).baroAltitudeM ?? GROUND_M) - GROUND_M;
      const { height } = Cartographic.fromCartesian(place);
      if (!isGuessed && (aircraft.track.isOnGround ? heightM > 200 : heightM === 0 && height > GROUND_M + 100)) {
        problems.push(
          `${aircraft.id} at ${ms / 1000} s: shown at ${height.toFixed()} m, really ${heightM.toFixed()} m up`,
        );
      }
    }
  }
  expect(problems.slice(0, 10)).toEqual([]);
  // And they are where they were 30 seconds ago.
  const shownMs = state.clock.shownMs();
  expect(realMs - shownMs).toBe(30_000);
  const { longitude, latitude, baroAltitudeM } = reportAt('cruising', shownMs);
  const truth = Cartesian3.fromDegrees(longitude, latitude, baroAltitudeM!);
  expect(Cartesian3.distance(places.get('cruising')!, truth)).toBeLessThan(300);
});

test('a night of sleep leaves the fleet where it was until there is news, and then nobody who has gone', () => {
  let nowMs = START;
  const { state, motion, apply } = createTestFleet({ now: () => nowMs });
  const [place, before] = [new Cartesian3(), new Cartesian3()];
  const show = (id: string) => motion.displayPosition(state.fleet.get(id)!, place)!;
  const reports = (ids: string[], latitude: number) =>
    snapshot(
      nowMs - 5_000,
      ids.map((id) => contact({ id, latitude, positionTimeMs: nowMs - 5_000 })),
    );
  for (; nowMs < START + 300_000; nowMs += 1_000) {
    if ((nowMs - START) % 30_000 === 0) apply(reports(['returning', 'gone'], 48 + (nowMs - START) / 1e7));
    show('returning');
  }
  Cartesian3.clone(show('returning'), before);
  nowMs += 8 * 3_600_000;
  expect(Cartesian3.distance(show('returning'), before)).toBeLessThan(500);

  apply(reports(['returning'], 48.3));
  expect([...state.fleet.keys()]).toEqual(['returning']);
  Cartesian3.clone(show('returning'), before);
  expect(Cartesian3.distance(before, Cartesian3.fromDegrees(16, 48.3, 10_000))).toBeLessThan(40_000);
  nowMs += 1_000;
  expect(Cartesian3.distance(show('returning'), before)).toBeCloseTo(250, -2);
});

test.each([
  ['flew on', 0],
  ['turned back', 0.35],
])('aircraft are as fast as before when a page was hidden for some minutes and they %s', (_, backDeg) => {
  let nowMs = START;
  const { state, motion, apply } = createTestFleet({ now: () => nowMs });
  const [place, before] = [new Cartesian3(), new Cartesian3()];
  const show = (result: Cartesian3) => motion.displayPosition(state.fleet.get('slow')!, result)!;
  const report = (southDeg = 0) => {
    const latitude = 48 + (nowMs - START) * 1e-6 - southDeg;
    apply(snapshot(nowMs, [contact({ id: 'slow', latitude, speedMps: 111, courseDeg: 0, positionTimeMs: nowMs })]));
  };
  for (; nowMs < START + 300_000; nowMs += 1_000) {
    if ((nowMs - START) % 30_000 === 0) report();
    show(before);
  }
  nowMs += 200_000;
  report(backDeg);
  show(before);
  nowMs += 1_000;
  const speedMps = Cartesian3.distance(show(place), before);
  expect(speedMps).toBeGreaterThan(90);
  expect(speedMps).toBeLessThan(140);
});

test.each([
  ['at once', GROUND_M],
  ['after it has landed', null],
])('an aircraft descends to the runway and no further when the height there is known %s', async (_, firstM) => {
  let nowMs = START;
  let groundM = firstM;
  const { state, motion, apply } = createTestFleet({ now: () => nowMs, groundM: () => groundM });
  const report = (latitude: number, heightM: number) =>
    apply(
      snapshot(nowMs, [
        contact({
          id: 'landing',
          latitude,
          speedMps: 70,
          courseDeg: 0,
          positionTimeMs: nowMs,
          onGround: heightM === 0,
          baroAltitudeM: heightM ? heightM + GROUND_M : null,
          verticalRateMps: -4,
        }),
      ]),
    );
  report(48, 200);
  nowMs += 25_000;
  report(48.015, 0);
  groundM = GROUND_M;
  await motion.settleOnGround();
  const aircraft = state.fleet.get('landing')!;
  const place = new Cartesian3();
  const heights = [];
  for (let ms = START; ms < nowMs; ms += 100) {
    motion.displayPosition(aircraft, place, ms);
    if (!aircraft.track.isOnGround) heights.push(Cartographic.fromCartesian(place).height - GROUND_M);
  }
  expect(heights[0]).toBeCloseTo(200, 0);
  expect(Math.abs(Math.min(...heights)), 'within one step of the runway').toBeLessThan(1.2);
});

test('an aircraft that is first heard on its way down came from higher up', () => {
  const { state, motion, apply } = createTestFleet({ now: () => START });
  const low = { id: 'low', baroAltitudeM: GROUND_M + 5, speedMps: 60, verticalRateMps: -5 };
  apply(snapshot(START, [contact({ ...low, positionTimeMs: START })]));
  const place = new Cartesian3();
  const heights = [60_000, 30_000, 0].map((ms) => {
    motion.displayPosition(state.fleet.get('low')!, place, START - ms);
    return Math.round(Cartographic.fromCartesian(place).height - GROUND_M);
  });
  expect(heights).toEqual([305, 155, 5]);
});

test('an impossible rate of descent does not lift an aircraft into space', () => {
  const { state, motion, apply } = createTestFleet({ now: () => START });
  apply(snapshot(START, [contact({ id: 'a', baroAltitudeM: 1_000, verticalRateMps: -450, positionTimeMs: START })]));
  const place = motion.displayPosition(state.fleet.get('a')!, new Cartesian3())!;
  expect(Cartographic.fromCartesian(place).height).toBeLessThan(1_500);
});

test('a row that is newer than its snapshot keeps its own time', () => {
  const { state, apply } = createTestFleet({ now: () => START });
  apply({ ...snapshot(START - 80_000, [contact({ id: 'near', positionTimeMs: START - 2_000 })]), ageMs: 80_000 });
  expect([state.fleet.get('near')!.record.positionTimeMs, state.clock.shownMs()]).toEqual([
    START - 2_000,
    START - 30_000,
  ]);
});
