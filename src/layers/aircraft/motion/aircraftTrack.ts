import { Cartesian3, Cartographic, Ellipsoid } from '@cesium/engine';
import { clamp } from '../../../lib/clamp.ts';
import {
  COURSE_HOLD_SPEED_MPS,
  deadReckoningHorizonSec,
  SPEED_BLEND_HIGH_MPS,
  turnRateFromHistory,
} from './kinematics.ts';
import { Leg } from './leg.ts';

/** Where an aircraft was at one moment, and how it moved. */
export interface FlightFix {
  /** Milliseconds since 1970, in the feed's time. */
  readonly epochMs: number;
  /** Earth-fixed metres. */
  readonly position: Cartesian3;
  readonly speedMps: number;
  readonly courseDeg: number;
  readonly isOnGround: boolean;
  /** Negative on the way down. */
  readonly climbMps?: number | null;
  /** Worked out from a new course or speed, for want of a new position. */
  readonly isInvented?: boolean;
}

const KEPT_FIXES = 5;
/** After a longer silence the aircraft begins anew: between such fixes lies a flight that nobody saw. */
const LONGEST_GAP_MS = 300_000;
const LONGEST_COAST_MS = 300_000;
const LONGEST_BACKWARD_MS = 150_000;

const SHORTEST_GLIDE_S = 0.9;
const LONGEST_GLIDE_S = 90;
/** So slowly even a parked aircraft may move to where it belongs. */
const SLOW_GLIDE_MPS = 3;
/** An aircraft that would have to glide faster than this, and than half its own speed, is put there at once. */
const FASTEST_GLIDE_MPS = 20;

const shown = new Cartesian3();
const place = new Cartesian3();
const cartographic = new Cartographic();

/** The path of one aircraft through its last few fixes, and where on it the aircraft is at any moment. */
export class AircraftTrack {
  /** Oldest first. */
  readonly fixes: FlightFix[] = [];
  turnRateDps = 0;
  /** Helicopters: their nose says nothing about where they go. */
  fliesSideways = false;

  // What the last `locate` found besides the place.
  courseDeg = 0;
  speedMps = 0;
  isExtrapolated = false;
  /** At the moment shown; the last report may know better already. */
  isOnGround = false;

  readonly #leg = new Leg();
  #coastsUntilMs = 0;
  // An offset that fades out after the path has changed.
  #glideStartMs = 0;
  #glideEndMs = Number.NEGATIVE_INFINITY;
  #offsetX = 0;
  #offsetY = 0;
  #offsetZ = 0;

  /** Too slow to tell where it is heading: whatever course is shown should stay. */
  get holdsCourse(): boolean {
    return this.speedMps < COURSE_HOLD_SPEED_MPS;
  }

  /** Where the aircraft is shown at a moment; null before its first fix. Leaves no garbage. */
  locate(timeMs: number, result: Cartesian3): Cartesian3 | null {
    if (this.fixes.length === 0) return null;
    const leg = this.#leg;
    if (!(timeMs >= leg.startMs && timeMs <= leg.endMs)) this.#enterLeg(timeMs);
    this.courseDeg = leg.locate(timeMs, result);
    this.speedMps = leg.speedMps;
    this.isExtrapolated = leg.isExtrapolated;
    this.isOnGround = leg.isOnGround;
    if (timeMs < this.#glideEndMs) this.#glide(timeMs, result);
    return result;
  }

  /**
   * Changes the path under an aircraft that is being shown: it stays where it is, and from there glides over to the new
   * path at no more than half its own speed, so that it neither races nor flies backwards.
   */
  change(shownMs: number, edit: () => void, newShownMs = shownMs): void {
    const wasShown = this.locate(shownMs, shown) !== null;
    edit();
    this.#glideEndMs = Number.NEGATIVE_INFINITY;
    if (!wasShown || !this.locate(newShownMs, place)) return;
    const distanceM = Cartesian3.distance(shown, place);
    // The offset fades fastest at half time, by one and a half times its mean.
    const fastestM = 1.5 * distanceM;
    const halfSpeedMps = this.speedMps / 2;
    const seconds = clamp(fastestM / Math.max(SLOW_GLIDE_MPS, halfSpeedMps), SHORTEST_GLIDE_S, LONGEST_GLIDE_S);
    if (distanceM < 0.5 || fastestM > seconds * Math.max(FASTEST_GLIDE_MPS, halfSpeedMps * 1.001)) return;
    this.#glideStartMs = newShownMs;
    this.#glideEndMs = newShownMs + seconds * 1000;
    this.#offsetX = shown.x - place.x;
    this.#offsetY = shown.y - place.y;
    this.#offsetZ = shown.z - place.z;
  }

  /** Forgets where the aircraft was, as when that turns out to be wrong. */
  restart(): void {
    this.fixes.length = 0;
  }

  /** Takes the place of all invented fixes. What isn't newer than the last reported one is no news. */
  addFix(fix: FlightFix, shownMs: number): boolean {
    const last = this.lastReported;
    if (last && fix.epochMs <= last.epochMs) return false;
    while (this.fixes.at(-1)?.isInvented) this.fixes.pop();
    if (last && fix.epochMs - last.epochMs > LONGEST_GAP_MS) this.fixes.length = 0;
    this.#append(fix, shownMs);
    return true;
  }

  /** Puts older fixes before the first one, as when a feed remembers where the aircraft came from. */
  recall(older: readonly FlightFix[]): void {
    const firstMs = this.fixes[0]?.epochMs ?? Number.NEGATIVE_INFINITY;
    this.fixes.unshift(...older.filter(({ epochMs }) => epochMs < firstMs));
    this.#leg.startMs = Number.NaN;
  }

  /** For an aircraft that reports a new speed or course from an old position: where it must be by then. */
  inventFix(motion: Omit<FlightFix, 'position' | 'isInvented'>, shownMs: number): boolean {
    const last = this.fixes.at(-1);
    if (!last || !(motion.epochMs > last.epochMs) || motion.epochMs > this.#coastsUntilMs) return false;
    const leg = new Leg();
    leg.beyond(last, this.turnRateDps, last.epochMs, motion.epochMs);
    const position = new Cartesian3();
    leg.locate(motion.epochMs, position);
    this.#append({ ...motion, position, isInvented: true }, shownMs);
    return true;
  }

  /**
   * How long to fly on after the last fix: a while longer than the aircraft was heard. One that was well known when the
   * feed last told of it flies on until it is removed, as the feed may only be late.
   */
  coast(lastContactMs: number | null, pictureMs: number | null): void {
    const fixEpochMs = this.fixes.at(-1)?.epochMs ?? 0;
    const horizonMs = deadReckoningHorizonSec({ fixEpochMs, lastContactEpochMs: lastContactMs }) * 1000;
    const isWellKnown = pictureMs !== null && pictureMs <= fixEpochMs + horizonMs;
    this.#coastsUntilMs = fixEpochMs + (isWellKnown ? LONGEST_COAST_MS : horizonMs);
    this.#leg.startMs = Number.NaN;
  }

  /** Puts the last fix at the height of a place above or below it, as when the ground there turns out to be so high. */
  levelLastFix({ position }: Pick<FlightFix, 'position'>): boolean {
    const last = this.fixes.at(-1);
    const heightM = Cartographic.fromCartesian(position, Ellipsoid.WGS84, cartographic)?.height;
    const own = last && Cartographic.fromCartesian(last.position, Ellipsoid.WGS84, cartographic);
    if (!own || heightM === undefined || Math.abs(heightM - own.height) < 0.1) return false;
    own.height = heightM;
    Cartographic.toCartesian(own, Ellipsoid.WGS84, last.position);
    this.#leg.startMs = Number.NaN;
    return true;
  }

  get lastReported(): FlightFix | undefined {
    return this.fixes.findLast(({ isInvented }) => !isInvented);
  }

  #append(fix: FlightFix, shownMs: number): void {
    this.fixes.push(fix);
    // The stretch that is being shown stays.
    while (this.fixes.length > KEPT_FIXES && this.fixes[1]!.epochMs <= shownMs) this.fixes.shift();
    this.turnRateDps = turnRateFromHistory(this.fixes);
    this.coast(null, null);
  }

  #enterLeg(timeMs: number): void {
    const { fixes } = this;
    const oldest = fixes[0]!;
    const newest = fixes.at(-1)!;
    if (timeMs >= newest.epochMs) {
      this.#leg.beyond(newest, this.turnRateDps, newest.epochMs, this.#coastsUntilMs);
    } else if (timeMs < oldest.epochMs) {
      this.#leg.beyond(oldest, 0, oldest.epochMs - LONGEST_BACKWARD_MS, oldest.epochMs);
    } else {
      let next = fixes.length - 1;
      while (fixes[next - 1]!.epochMs > timeMs) next -= 1;
      this.#leg.between(fixes[next - 1]!, fixes[next]!, this.fliesSideways);
    }
  }

  #glide(timeMs: number, result: Cartesian3): void {
    const durationMs = this.#glideEndMs - this.#glideStartMs;
    const s = Math.max(0, (timeMs - this.#glideStartMs) / durationMs);
    const left = 1 - s * s * (3 - 2 * s);
    result.x += this.#offsetX * left;
    result.y += this.#offsetY * left;
    result.z += this.#offsetZ * left;
    if (this.fliesSideways || this.speedMps < SPEED_BLEND_HIGH_MPS) return;
    const drift = (-6000 * s * (1 - s)) / durationMs;
    this.courseDeg = this.#leg.courseWithDrift(
      this.courseDeg,
      this.#offsetX * drift,
      this.#offsetY * drift,
      this.#offsetZ * drift,
    );
  }
}
