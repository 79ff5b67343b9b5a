import { Cartesian3 } from '@cesium/engine';
import { localAxes } from '../../../engine/localAxes.ts';
import { COURSE_HOLD_SPEED_MPS, deadReckoningHorizonSec, turnRateFromHistory } from './kinematics.ts';
import { courseOf, Leg } from './leg.ts';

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

/** From where the aircraft was shown when its path changed to where it joins the new one. */
interface Detour {
  readonly from: FlightFix;
  readonly to: FlightFix;
}

const KEPT_FIXES = 5;
/** Times are rounded: a speed worked out over less would be far off. */
const CLOSEST_FIXES_MS = 5_000;
/** After a longer silence the aircraft begins anew: between such fixes lies a flight that nobody saw. */
export const MAX_GAP_MS = 300_000;
/** After a longer pause of the shown time nobody flies over from an old place: that would take minutes of racing. */
export const MAX_PAUSE_MS = 45_000;
/** The feed has news every 90 seconds or so, and one missing report shouldn't stop an aircraft in the air. */
const MIN_COAST_S = 120;
const MAX_COAST_MS = 300_000;
const MAX_BACKWARD_MS = 150_000;

/** How sharply an aircraft turns, speeds up and brakes to get back on its path, in metres a second squared. */
const SHARPEST_IN_FLIGHT = 4;
const SHARPEST_ON_GROUND = 1;
const MAX_DETOUR_S = 128;
/** An aircraft that isn't within reach of its path even so is put there at once. */
const FASTEST_DETOUR_MPS = 350;
const MIN_DETOUR_M = 0.5;

const trial = new Leg();
const place = new Cartesian3();
const before = new Cartesian3();
const step = new Cartesian3();
const east = new Cartesian3();
const north = new Cartesian3();
const up = new Cartesian3();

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
  /** 0 on the ground, and infinite where no runway is near. */
  aboveRunwayM = 0;

  readonly #leg = new Leg();
  #coastsUntilMs = 0;
  #detour: Detour | null = null;

  /** At the moment shown; the last report may know better already. */
  get isOnGround(): boolean {
    return this.aboveRunwayM === 0;
  }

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
    this.aboveRunwayM = leg.aboveRunwayM;
    return result;
  }

  /** Changes the path under an aircraft that is being shown: from where it is, it flies over to the new one. */
  change(shownMs: number, edit: () => void, newShownMs = shownMs): void {
    const from = newShownMs - shownMs > MAX_PAUSE_MS ? null : this.#fixAt(shownMs, newShownMs);
    const detour = this.#detour;
    if (newShownMs - shownMs > MAX_GAP_MS) this.restart();
    edit();
    this.#detour = null;
    this.#leg.startMs = Number.NaN;
    if (!from || this.fixes.length === 0) return;
    const isUnderWay = detour !== null && newShownMs === shownMs && shownMs < detour.to.epochMs;
    this.#detour = isUnderWay && this.#isAt(detour.to) ? detour : this.#planDetour(from);
    this.#leg.startMs = Number.NaN;
  }

  #isAt({ epochMs, position }: FlightFix): boolean {
    this.locate(epochMs, place);
    return Cartesian3.distance(place, position) < MIN_DETOUR_M;
  }

  /** Null where none is needed, or none would help. */
  #planDetour(from: FlightFix): Detour | null {
    if (this.#isAt(from)) return null;
    const sharpest = from.isOnGround && this.isOnGround ? SHARPEST_ON_GROUND : SHARPEST_IN_FLIGHT;
    let seconds = Math.sqrt((6 * Cartesian3.distance(from.position, place)) / sharpest);
    let to: FlightFix;
    do {
      to = this.#fixAt(from.epochMs + seconds * 1000)!;
      trial.between(from, to, this.fliesSideways);
      seconds *= 1.5;
    } while (seconds < MAX_DETOUR_S && trial.sharpness > sharpest);
    return trial.speedMps < FASTEST_DETOUR_MPS ? { from, to } : null;
  }

  /** Forgets where the aircraft was, as when that turns out to be wrong. */
  restart(): void {
    this.fixes.length = 0;
  }

  /** Takes the place of invented fixes and of one just before it. What isn't newer than the last reported one is no news. */
  addFix(fix: FlightFix, shownMs: number): boolean {
    const last = this.lastReported;
    if (last && fix.epochMs <= last.epochMs) return false;
    const isSuperseded = ({ isInvented, epochMs }: FlightFix) => isInvented || fix.epochMs - epochMs < CLOSEST_FIXES_MS;
    while (this.fixes.length > 0 && isSuperseded(this.fixes.at(-1)!)) this.fixes.pop();
    if (last && fix.epochMs - last.epochMs > MAX_GAP_MS) this.fixes.length = 0;
    this.#append(fix, shownMs);
    return true;
  }

  /** Puts older fixes before the first one, as when a feed remembers where the aircraft came from. */
  recall(older: readonly FlightFix[]): void {
    const firstMs = this.fixes[0]?.epochMs ?? Number.NEGATIVE_INFINITY;
    this.fixes.unshift(...older.filter(({ epochMs }) => epochMs < firstMs));
    this.#detour = null;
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
  coast(lastContactMs: number | null, snapshotMs: number | null): void {
    const fixEpochMs = this.fixes.at(-1)?.epochMs ?? 0;
    const contact = { fixEpochMs, lastContactEpochMs: lastContactMs, minimumSec: MIN_COAST_S };
    const horizonMs = deadReckoningHorizonSec(contact) * 1000;
    const isWellKnown = snapshotMs !== null && snapshotMs <= fixEpochMs + horizonMs;
    this.#coastsUntilMs = fixEpochMs + (isWellKnown ? MAX_COAST_MS : horizonMs);
    this.#leg.startMs = Number.NaN;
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
    const leg = this.#leg;
    const detour = this.#detour;
    if (detour && timeMs < detour.to.epochMs) {
      leg.between(detour.from, detour.to, this.fliesSideways);
      return;
    }
    const { fixes } = this;
    const oldest = fixes[0]!;
    const newest = fixes.at(-1)!;
    if (timeMs >= newest.epochMs) {
      leg.beyond(newest, this.turnRateDps, newest.epochMs, this.#coastsUntilMs);
    } else if (timeMs < oldest.epochMs) {
      leg.beyond(oldest, 0, oldest.epochMs - MAX_BACKWARD_MS, oldest.epochMs);
    } else {
      let next = fixes.length - 1;
      while (fixes[next - 1]!.epochMs > timeMs) next -= 1;
      leg.between(fixes[next - 1]!, fixes[next]!, this.fliesSideways);
    }
    if (detour) leg.startMs = Math.max(leg.startMs, detour.to.epochMs);
  }

  /** What the aircraft would report at a moment, dated otherwise if need be. */
  #fixAt(timeMs: number, epochMs = timeMs): FlightFix | null {
    // A detour that has only just begun tells nothing of the moment before.
    const beforeMs = Math.max(timeMs - 500, Math.min(timeMs, this.#detour?.from.epochMs ?? 0));
    if (!this.locate(beforeMs, before)) return null;
    const position = new Cartesian3();
    this.locate(timeMs + 500, position);
    Cartesian3.subtract(position, before, step);
    Cartesian3.multiplyByScalar(step, 1000 / (timeMs + 500 - beforeMs), step);
    this.locate(timeMs, position);
    localAxes(position, east, north);
    const [eastMps, northMps] = [Cartesian3.dot(step, east), Cartesian3.dot(step, north)];
    const speedMps = Math.hypot(eastMps, northMps);
    const isSideways = this.fliesSideways && speedMps > COURSE_HOLD_SPEED_MPS;
    return {
      epochMs,
      position,
      speedMps,
      courseDeg: isSideways ? courseOf(eastMps, northMps) : this.courseDeg,
      isOnGround: this.isOnGround,
      climbMps: Cartesian3.dot(step, Cartesian3.cross(east, north, up)),
    };
  }
}
