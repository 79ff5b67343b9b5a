import { wrapLongitude } from '../../../../contract/geo.ts';
import type { TransitReport } from '../../../../contract/transit.ts';
import type { TransitFeed, TransitMode } from '../../../../contract/transitFeeds.ts';
import { clamp } from '../../../lib/clamp.ts';
import { FixAdmission, type LagHistogram } from './playback/admission.ts';
import { TransitPlaybackClock } from './playback/playbackClock.ts';
import { type HistoryBudget, TransitTrack } from './playback/track.ts';

const COURSE_TURN_RATE_DEG_S = 120;
const COURSE_STEP_CAP_S = 0.25;

/** The wall time in milliseconds since 1970, and a time that never jumps. */
export interface Clocks {
  /** The server's, by which reports are aged. */
  wall(): number;
  mono(): number;
  /** How far the device's clock is ahead of the server's. */
  leadMs: number;
}

export function createClocks(): Clocks {
  const clocks = { wall: () => Date.now() - clocks.leadMs, mono: () => performance.now(), leadMs: 0 };
  return clocks;
}

/** All that is known of one vehicle, apart from how it is drawn. */
export class TransitVehicle {
  readonly key: string;
  readonly feed: TransitFeed;
  readonly track: TransitTrack;
  readonly admission: FixAdmission;
  readonly clock: TransitPlaybackClock;
  /** The last report that was accepted, and the time of the snapshot that carried it. */
  record: TransitReport;
  fetchedAt = 0;
  /** The last snapshot of its feed that named it. */
  pollSeq = 0;
  mode: TransitMode = 'unknown';
  /** Where its icon points; NaN when unknown. */
  courseDeg: number;
  #courseEvalAt = Number.NaN;

  constructor(key: string, feed: TransitFeed, record: TransitReport, budget: HistoryBudget, feedLag: LagHistogram) {
    this.key = key;
    this.feed = feed;
    this.record = record;
    this.courseDeg = record.bearing ?? Number.NaN;
    this.track = new TransitTrack({ budget });
    this.admission = new FixAdmission(this.track, feedLag);
    this.clock = new TransitPlaybackClock(this.track, this.admission);
  }

  get isTurning(): boolean {
    return Math.abs(wrapLongitude(this.clock.segmentCourseDeg - this.courseDeg)) > 0.01;
  }

  /** Takes the stretch's course at once: for an icon that appears. */
  snapCourse(): void {
    if (!Number.isNaN(this.clock.segmentCourseDeg)) this.courseDeg = this.clock.segmentCourseDeg;
  }

  /** Turns the icon's course towards that of the stretch, no faster than a vehicle could. */
  updateCourse(monoNowMs: number): void {
    const target = this.clock.segmentCourseDeg;
    const maxTurn = COURSE_TURN_RATE_DEG_S * clamp((monoNowMs - this.#courseEvalAt) / 1000, 0, COURSE_STEP_CAP_S);
    this.#courseEvalAt = monoNowMs;
    if (Number.isNaN(target) || target === this.courseDeg) return;
    const turn = wrapLongitude(target - this.courseDeg);
    this.courseDeg = Math.abs(turn) > maxTurn ? (this.courseDeg + Math.sign(turn) * maxTurn + 360) % 360 : target;
  }
}
