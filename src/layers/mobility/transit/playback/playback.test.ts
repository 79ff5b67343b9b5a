/*
 * Runs the admission, the playback clock, the track and the history merge against made-up reports
 * of a bus. Most cases use `createBus`, whose `report` feeds the track that `tick` plays back, so
 * the order and the seconds of these calls make up the scenario. Positions are metres north of a
 * fixed start.
 */
import { describe, expect, test } from 'vitest';
import { type HistoryFix, TRANSIT_FIX_FLAGS } from '../../../../../contract/transit.ts';
import { type AdmissionOptions, FixAdmission, LagHistogram } from './admission.ts';
import { mergeTrackHistory } from './mergeHistory.ts';
import { TransitPlaybackClock } from './playbackClock.ts';
import { createHistoryBudget, isJoined, TRACK_RECORD_BYTES, TransitTrack } from './track.ts';

const START = 1_800_000_000_000;
const BUS = { trip: 't1', route: '1', mode: 'bus' } as const;
/** So many metres north of the start, so many seconds after it. */
const fixAt = (seconds: number, northM: number) => ({
  t: START + seconds * 1000,
  lat: 42 + northM / 111_320,
  lon: -71,
});

function createBus() {
  const track = new TransitTrack();
  const admission = new FixAdmission(track, new LagHistogram());
  const clock = new TransitPlaybackClock(track, admission);
  return {
    track,
    admission,
    clock,
    report(nowS: number, fix: ReturnType<typeof fixAt>, options: Partial<AdmissionOptions> = {}) {
      // The monotonic clock is at 0 when the wall clock is at `START`; they agree unless a test
      // overrides one.
      const times = { wallNowMs: START + nowS * 1000, monoNowMs: nowS * 1000 };
      const { accepted, reason } = admission.admit(fix, { ...times, context: BUS, ...options });
      return `${accepted ? '+' : '-'}${reason}`;
    },
    /** Returns how far north it is shown. */
    tick(nowS: number, sleptS = 0) {
      // Only the wall clock counts the time slept, as on a device whose monotonic clock stops.
      clock.tick(START + (nowS + sleptS) * 1000, nowS * 1000);
      return (clock.lat - 42) * 111_320;
    },
  };
}

describe('admission', () => {
  // The track starts with a fix at 0 s and 0 m. The bus cap of 36 m/s allows 360 m in 10 s, so 400
  // m is implausible, while 200 m in 20 s passes. A fix with the time of the held one confirms
  // nothing.
  test.each([
    ['a repeat', [fixAt(0, 0)], ['-repeat']],
    ['another place at the same time', [fixAt(0, 5)], ['-conflict']],
    ['a fix from the future', [fixAt(110.001, 0), fixAt(110, 0)], ['-malformed', '+moved']],
    ['one jump', [fixAt(10, 400), fixAt(20, 200)], ['-implausible', '+moved']],
    ['a jump that is only repeated', [fixAt(10, 4000), fixAt(10, 4000)], ['-implausible', '-implausible']],
    ['a confirmed jump', [fixAt(10, 4000), fixAt(20, 4100)], ['-implausible', '+implausible']],
    [
      'a clock set back',
      [fixAt(-50, 0), fixAt(-40, 9), fixAt(-30, 20)],
      ['-out-of-order', '-out-of-order', '+out-of-order'],
    ],
  ])('%s', (_, fixes, results) => {
    const { report } = createBus();
    report(100, fixAt(0, 0));
    expect(fixes.map((fix) => report(100, fix))).toEqual(results);
  });

  test('never joins two trips, nor the two sides of a confirmed jump', () => {
    const { report, track } = createBus();
    const context = { ...BUS, trip: 't2' };
    report(0, fixAt(0, 0));
    // The second trip opens epoch 2. The step of 4900 m is held until the fix at 40 s agrees, and
    // then both enter as epoch 3.
    for (const fix of [fixAt(10, 50), fixAt(20, 100), fixAt(30, 5000), fixAt(40, 5100)]) report(40, fix, { context });
    const records = track.readAll();
    expect(records.slice(1).map((record, i) => isJoined(records[i]!, record))).toEqual([false, true, false, true]);
  });

  test('a guessed mode gets the loose speed cap, and a replay teaches no delay', () => {
    const { report, admission } = createBus();
    report(3, fixAt(0, 0));
    // 500 m in 10 s exceeds the 360 m of a bus, but not the 560 m of an unknown mode.
    expect(report(100, fixAt(10, 500), { modeInferred: true, replayed: true })).toBe('+moved');
    expect(admission.targetDelayMs).toBe(25_000);
    report(70, fixAt(60, 600));
    // The fix before this one was from 10 s, so the wait was 60 s, plus a margin of 5 s.
    expect(admission.targetDelayMs).toBe(65_000);
  });
});

describe('playback', () => {
  test('stands at a moment, plays on faster, and goes back to the live picture', () => {
    const { report, tick, clock } = createBus();
    // Every fix comes 5 s late, which leaves the delay at its minimum of 25 s.
    for (let s = 0; s <= 200; s += 10) report(s + 5, fixAt(s, 10 * s));
    const at = (nowS: number) => [START + nowS * 1000, nowS * 1000] as const;
    clock.seek(START + 50_000, ...at(205));
    expect([clock.phase, tick(210)]).toEqual(['paused', expect.closeTo(500, 0)]);
    clock.setRate(4, ...at(210));
    expect([tick(220), clock.phase]).toEqual([expect.closeTo(900, 0), 'playing']);
    clock.setTimeOffset(-60_000, ...at(220));
    // At 220 s the display goes to 220 - 25 - 60 = 135 s, and a second later it is at 136 s.
    expect(tick(221)).toBeCloseTo(1360, 0);
    clock.reenter(...at(221));
    expect(tick(222)).toBeCloseTo(1970, 0);
    expect(() => clock.setRate(17, ...at(222))).toThrow('Rate must be in [0, 16]');
    expect(() => clock.setTimeOffset(5000, ...at(222))).toThrow('Offset must be zero or negative');
  });

  test('glides through a quarter of an hour of late, repeated and missing reports, and never goes back', () => {
    const { report, tick, clock } = createBus();
    const latenessS = [3, 18, 33, 6, 40, 2, 9, 24, 4];
    let [previous, movingTicks] = [0, 0];
    for (let tenth = 0; tenth <= 9000; tenth++) {
      const [nowS, poll] = [tenth / 10, tenth / 150];
      if (Number.isInteger(poll) && poll % 11 !== 7 && !(poll > 30 && poll < 35)) {
        // The first three polls all give -3 s, and the fifth gives 20 s after the fourth gave 39
        // s: repeats, then a late arrival.
        const seconds = nowS - latenessS[poll % latenessS.length]!;
        report(nowS, fixAt(seconds, 10 * (seconds + 3)));
      }
      const northM = tick(nowS);
      expect(northM - previous).toBeGreaterThanOrEqual(-1e-6);
      // At 10 m/s a tick of a tenth of a second covers 1 m.
      expect(northM - previous).toBeLessThan(1.01);
      if (clock.isMoving) movingTicks++;
      previous = northM;
    }
    // A clock that stood still would pass the two checks above.
    expect(movingTicks).toBeGreaterThan(7500);
  });

  test('sleeps at a stop until the moment of leaving, and keeps the course it came on', () => {
    const { report, tick, clock } = createBus();
    for (const fix of [fixAt(0, 0), fixAt(10, 100), fixAt(20, 100), fixAt(30, 200)])
      report(30, fix, { replayed: true });
    expect(tick(37)).toBeCloseTo(100);
    // The display is at 12 s and the bus leaves at 20 s, so the wake comes 8 s after 37 s.
    expect(clock).toMatchObject({ motionWord: 'STOPPED', segmentCourseDeg: 0, nextWakeMonoMs: 45_000 });
    expect(tick(50)).toBeCloseTo(150);
    tick(121);
    expect(clock).toMatchObject({ phase: 'held', motionWord: 'NO FIX' });
  });

  test('goes on after the device has slept', () => {
    const { report, tick } = createBus();
    report(0, fixAt(0, 0));
    tick(0);
    for (const seconds of [3570, 3585, 3600]) {
      report(3600, fixAt(seconds, 10 * (seconds - 3500)), { monoNowMs: 1000, replayed: true });
    }
    // The leap of the wall clock puts the target at 3600 - 25 = 3575 s, too far ahead to be played
    // up to, so the display jumps there.
    expect([tick(1, 3599), tick(2, 3599)].map(Math.round)).toEqual([750, 760]);
  });
});

describe('track', () => {
  test('when full, keeps the stretch that is shown and breaks the trail behind it', () => {
    const track = new TransitTrack({ capacity: 4 });
    track.displayT = START + 5000;
    // The fix at 20 s goes, since those at 0 s and 10 s enclose the display time of 5 s.
    for (const seconds of [0, 10, 20, 30, 40]) track.append(fixAt(seconds, 0));
    expect(track.readAll().map(({ t, flags }) => [(t - START) / 1000, flags])).toEqual([
      [0, 0],
      [10, 0],
      [30, TRANSIT_FIX_FLAGS.BREAK],
      [40, 0],
    ]);
  });

  test('takes its memory from the budget, and gives it back once', () => {
    const budget = createHistoryBudget(10 * TRACK_RECORD_BYTES);
    const [first, second] = [new TransitTrack({ budget }), new TransitTrack({ budget })];
    expect([first.append(fixAt(0, 0)), second.append(fixAt(0, 0))]).toEqual([true, false]);
    first.release();
    first.release();
    expect(budget.allocatedBytes).toBe(0);
  });

  test('merges a history without its outliers, and without moving the vehicle', () => {
    const { report, tick, track, admission } = createBus();
    for (const fix of [fixAt(0, 0), fixAt(20, 200)]) report(20, fix, { replayed: true });
    const before = tick(35);
    // The oldest fix is beyond retention, the one at -20 s is an outlier, and the one at 10 s
    // would pull the shown bus from 100 m back to 30 m.
    const history = [
      fixAt(-1000, -900),
      fixAt(-30, -300),
      fixAt(-20, 9000),
      fixAt(-10, -100),
      fixAt(0, 0),
      fixAt(10, 30),
    ];
    const fixes = history.map(({ t, lat, lon }): HistoryFix => [t, lat, lon, 1, 7]);
    mergeTrackHistory(track, admission, {
      version: 1,
      feedId: 'mbta',
      vehicleId: 'y1',
      epochs: [{ id: 7, ...BUS }],
      fixes,
    });
    expect(track.readAll().map(({ t, epoch }) => [(t - START) / 1000, epoch])).toEqual([
      [-30, 1],
      [-10, 1],
      [0, 1],
      [20, 1],
    ]);
    expect(tick(35)).toBe(before);
  });
});
