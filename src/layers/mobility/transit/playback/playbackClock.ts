/** Plays a track back a little behind real time, so that a vehicle glides from fix to fix. */
import { bearingDeg, wrapLongitude } from '../../../../../contract/geo.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { type FixAdmission, fixDistanceM } from './admission.ts';
import { blankRecord, isJoined, type TransitTrack } from './track.ts';

const TRANSIT_FIX_STALE_MS = 90_000;
const MAX_BACKLOG_MS = 90_000;
/** Below this a step is noise, and says nothing of the course. */
const COURSE_MIN_TRAVEL_M = 12;
/** The monotonic clock stops while the device sleeps. A wall clock this far ahead of it shows that it has. */
const SLEEP_GAP_MS = 5_000;

/** "buffering": before the oldest fix, or waiting for the delay to build up. "held": at the newest fix. */
export type PlaybackPhase = 'buffering' | 'playing' | 'held' | 'paused';
export type MotionWord = 'NO FIX' | 'WAITING' | 'STOPPED' | 'EN ROUTE';

const scratchA = blankRecord();
const scratchB = blankRecord();

/** Its public fields are the display sample: what the last tick found at the display time. */
export class TransitPlaybackClock {
  phase: PlaybackPhase = 'buffering';
  /** The fixes around the display time; alike while the vehicle is not between two joined fixes. */
  readonly from = blankRecord();
  readonly to = blankRecord();
  fraction = 1;
  lat = Number.NaN;
  lon = Number.NaN;
  /** Of this stretch, or of the last one travelled; NaN when unknown. */
  segmentCourseDeg = Number.NaN;
  segmentSpeedMps = 0;
  latestReportAgeMs = Number.NaN;
  actualDelayMs = Number.NaN;
  /** When a vehicle that stands needs its next tick; infinite while it moves, and when nothing will change. */
  nextWakeMonoMs = Number.POSITIVE_INFINITY;

  readonly #track: TransitTrack;
  readonly #admission: FixAdmission;
  /** What must be added to the monotonic time to get the wall time. */
  #wallOffsetMs = Number.NEGATIVE_INFINITY;
  #lastMono = Number.NaN;
  /** 1 is real time, and 0 stands still. */
  #rate = 1;
  /** 0 is live; below it, the playback runs on from an earlier time and doesn't catch up. */
  #offsetMs = 0;
  #sampledRevision = -1;
  /** The sampled stretch holds from `from.t` until then. */
  #sampledUntilT = 0;
  #nextMotionT = Number.POSITIVE_INFINITY;

  constructor(track: TransitTrack, admission: FixAdmission) {
    this.#track = track;
    this.#admission = admission;
  }

  get displayT(): number {
    return this.#track.displayT;
  }

  get isMoving(): boolean {
    return this.phase === 'playing' && this.segmentSpeedMps > 0;
  }

  get motionWord(): MotionWord {
    if (this.latestReportAgeMs > TRANSIT_FIX_STALE_MS) return 'NO FIX';
    if (this.phase !== 'playing' || this.from.t === this.to.t) return 'WAITING';
    return this.segmentSpeedMps > 0 ? 'EN ROUTE' : 'STOPPED';
  }

  /** Jumps to the live target: for a vehicle that nobody has seen for a while. */
  reenter(wallNowMs: number, monoNowMs: number): void {
    this.setTimeOffset(0, wallNowMs, monoNowMs);
  }

  /** Plays on in real time from so far behind the live target, given as a negative number. 0 is live again. */
  setTimeOffset(offsetMs: number, wallNowMs: number, monoNowMs: number): void {
    if (!(Number.isFinite(offsetMs) && offsetMs <= 0)) throw new RangeError('Offset must be zero or negative');
    this.#rate = 1;
    this.#offsetMs = offsetMs;
    this.#track.displayT = this.#wallNow(wallNowMs, monoNowMs) - this.#admission.targetDelayMs + offsetMs;
    this.#lastMono = monoNowMs;
    this.phase = 'buffering';
    this.tick(wallNowMs, monoNowMs);
  }

  /** Shows this moment, in milliseconds since 1970, and stands still there until it gets a rate. */
  seek(t: number, wallNowMs: number, monoNowMs: number): void {
    if (!Number.isFinite(t)) throw new TypeError('A seek needs a finite time');
    this.#rate = 0;
    this.#offsetMs = -1;
    this.#track.displayT = t;
    this.tick(wallNowMs, monoNowMs);
  }

  /** From 0, which stands still, to 16 times real time. */
  setRate(rate: number, wallNowMs: number, monoNowMs: number): void {
    if (!(rate >= 0 && rate <= 16)) throw new RangeError('Rate must be in [0, 16]');
    this.#rate = rate;
    this.#lastMono = monoNowMs;
    this.phase = 'buffering';
    this.tick(wallNowMs, monoNowMs);
  }

  tick(wallNowMs: number, monoNowMs: number): void {
    const track = this.#track;
    const now = this.#wallNow(wallNowMs, monoNowMs);
    const elapsedMs = Math.max(0, monoNowMs - this.#lastMono) || 0;
    this.#lastMono = monoNowMs;
    if (track.count === 0) return;

    const oldest = track.timeAt(0);
    const newest = track.timeAt(track.count - 1);
    const target = Math.min(newest, now - this.#admission.targetDelayMs + this.#offsetMs);
    const shown = track.displayT;
    const rate = this.#rate;
    const isLive = this.#offsetMs === 0;
    const isWaiting = isLive && this.phase !== 'playing' && target < shown && shown < newest;
    const isBehind = target - shown > MAX_BACKLOG_MS || (track.truncated && shown < oldest);
    if (Number.isNaN(shown) || (isLive && rate > 0 && isBehind)) {
      track.displayT = target;
    } else if (rate > 0) {
      // The time that it stood waiting for a fix is not made up for.
      const stepMs = this.phase === 'held' ? Math.min(elapsedMs, monoNowMs - this.#admission.acceptedMono) : elapsedMs;
      const limit = !isLive || this.phase === 'playing' ? newest : target;
      track.displayT = Math.max(shown, Math.min(shown + stepMs * rate, limit));
    }
    const { displayT } = track;
    if (rate === 0) this.phase = 'paused';
    else this.phase = displayT < oldest || isWaiting ? 'buffering' : displayT >= newest ? 'held' : 'playing';
    this.latestReportAgeMs = now - newest;
    this.actualDelayMs = now - displayT;
    this.#sample(displayT);

    const motionT = displayT < oldest ? oldest : this.#nextMotionT;
    if (rate === 0) this.nextWakeMonoMs = Number.POSITIVE_INFINITY;
    else if (isWaiting) this.nextWakeMonoMs = monoNowMs + Math.max(1, displayT - target);
    else if (!this.isMoving && motionT > displayT) this.nextWakeMonoMs = monoNowMs + (motionT - displayT) / rate;
    else this.nextWakeMonoMs = Number.POSITIVE_INFINITY;
  }

  /** A device clock that is set back, or corrected a little, doesn't move the playback. */
  #wallNow(wallNowMs: number, monoNowMs: number): number {
    if (wallNowMs - monoNowMs > this.#wallOffsetMs + SLEEP_GAP_MS) this.#wallOffsetMs = wallNowMs - monoNowMs;
    return monoNowMs + this.#wallOffsetMs;
  }

  #sample(displayT: number): void {
    const { from, to } = this;
    if (this.#track.revision !== this.#sampledRevision || displayT < from.t || displayT >= this.#sampledUntilT) {
      this.#findStretch(displayT);
    }
    this.fraction = to.t > from.t ? clamp((displayT - from.t) / (to.t - from.t), 0, 1) : 1;
    this.lat = from.lat + (to.lat - from.lat) * this.fraction;
    this.lon = wrapLongitude(from.lon + wrapLongitude(to.lon - from.lon) * this.fraction);
  }

  #findStretch(displayT: number): void {
    const { from, to } = this;
    const track = this.#track;
    let index = track.count - 1;
    while (index > 0 && track.timeAt(index) > displayT) index--;
    track.read(index, from);
    const isBetween = displayT >= from.t && index + 1 < track.count;
    track.read(isBetween ? index + 1 : index, to);
    this.#sampledRevision = track.revision;
    this.#sampledUntilT = displayT < from.t ? from.t : isBetween ? to.t : Number.POSITIVE_INFINITY;
    if (isBetween && !isJoined(from, to)) track.read(index, to);

    const distanceM = fixDistanceM(from, to);
    this.segmentSpeedMps = to.t > from.t ? (distanceM * 1000) / (to.t - from.t) : 0;
    this.segmentCourseDeg =
      distanceM >= COURSE_MIN_TRAVEL_M ? bearingDeg(from.lat, from.lon, to.lat, to.lon) : lastCourse(track, index);
    this.#nextMotionT = nextMotionTime(track, index);
  }
}

/** The course of the last real step of this run, else the latest bearing that was reported. */
function lastCourse(track: TransitTrack, index: number): number {
  let reported = Number.NaN;
  for (let i = index; ; i--) {
    const later = track.read(i, scratchA);
    if (Number.isNaN(reported)) reported = later.bearingDeg;
    if (i === 0 || track.read(i - 1, scratchB).epoch !== later.epoch) return reported;
    if (isJoined(scratchB, later) && fixDistanceM(scratchB, later) >= COURSE_MIN_TRAVEL_M) {
      return bearingDeg(scratchB.lat, scratchB.lon, later.lat, later.lon);
    }
  }
}

/** When the vehicle leaves its stop, or jumps to its next run. */
function nextMotionTime(track: TransitTrack, index: number): number {
  for (let i = index; i + 1 < track.count; i++) {
    const earlier = track.read(i, scratchA);
    const later = track.read(i + 1, scratchB);
    if (!isJoined(earlier, later)) return later.t;
    if (earlier.lat !== later.lat || earlier.lon !== later.lon) return earlier.t;
  }
  return Number.POSITIVE_INFINITY;
}
