import { Cartesian3, Ellipsoid } from '@cesium/engine';
import { EARTH_RADIUS_M, radians, wrapDeg360 } from '../../../../contract/geo.ts';
import { localAxes } from '../../../engine/localAxes.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { FlightFix } from './aircraftTrack.ts';
import { wrapDeg180 } from './kinematics.ts';

const TURNING_RAD_PER_S = 1e-4;
/** With a reported speed that exceeds the one flown by more, the path would overshoot its end and turn back. */
const MAX_SPEED_RATIO = 3;
/** Two positions closer together tell no course. */
const MIN_WAY_M = 25;

/** So far off in the middle, the course may change evenly, which saves an arc tangent in every frame. */
const EVEN_ENOUGH_DEG = 3;

/** Shares of the time between two fixes that an aircraft spends in the air when one of them is on the ground. */
const MIN_CLIMB = 0.2;
const MAX_CLIMB = 0.75;
/** Steeper reports are wrong, or don't last. */
const STEEPEST_DESCENT_MPS = 15;

const up = new Cartesian3();
const east = new Cartesian3();
const north = new Cartesian3();
const startVelocity = new Cartesian3();
const endVelocity = new Cartesian3();
const chord = new Cartesian3();

/**
 * One stretch of an aircraft's path, worked out once and then read in every frame: either a curve between two fixes, or
 * a steady turn beyond the last one. Numbers instead of vectors, as there are ten thousand of them.
 */
export class Leg {
  /** Where the leg holds; outside it another one is needed. */
  startMs = Number.NaN;
  endMs = Number.NaN;
  /** The aircraft stands still before and after. */
  firstMs = 0;
  lastMs = 0;
  isExtrapolated = false;
  speedMps = 0;
  /** At the time last asked for: 0 on the ground, and infinite where no runway is near. */
  aboveRunwayM = 0;

  #originMs = 0;
  // Position = p + v t + a t² + b t³, in seconds after the origin.
  #px = 0;
  #py = 0;
  #pz = 0;
  #vx = 0;
  #vy = 0;
  #vz = 0;
  #ax = 0;
  #ay = 0;
  #az = 0;
  #bx = 0;
  #by = 0;
  #bz = 0;
  #eastX = 0;
  #eastY = 0;
  #northX = 0;
  #northY = 0;
  #northZ = 0;
  /** Radians a second; the position then follows an arc and not the curve above. */
  #turnRate = 0;
  #courseDeg = 0;
  #courseChangeDps = 0;
  /** The course is read off the path. Otherwise it changes evenly from report to report. */
  #followsPath = false;
  // For a take-off or a landing: the height of its upper end comes on top of the path.
  #liftX = 0;
  #liftY = 0;
  #liftZ = 0;
  #liftM = 0;
  #runwayS = 0;
  /** How long it takes from the runway to that height. Negative for a landing, and 0 when there is no runway. */
  #climbS = 0;

  /** From one fix to the next, leaving and arriving as reported. */
  between(from: FlightFix, to: FlightFix, fliesSideways: boolean): void {
    const seconds = Math.max(1e-3, (to.epochMs - from.epochMs) / 1000);
    this.#begin(from, from.epochMs, to.epochMs);
    this.isExtrapolated = false;
    this.firstMs = from.epochMs;
    this.lastMs = to.epochMs;

    Cartesian3.subtract(to.position, from.position, chord);
    let climbMps = climbOf(from, to) / seconds;
    if (from.isOnGround !== to.isOnGround) {
      this.#meetRunway(from, to, climbMps * seconds, seconds);
      climbMps = 0;
    }
    Cartesian3.divideByScalar(chord, seconds, chord);
    this.speedMps = Cartesian3.magnitude(chord);

    const fastestMps = this.speedMps * MAX_SPEED_RATIO;
    velocityOf(from, fastestMps, climbMps, startVelocity);
    velocityOf(to, fastestMps, climbMps, endVelocity);
    const { x, y, z } = startVelocity;
    this.#vx = x;
    this.#vy = y;
    this.#vz = z;
    this.#ax = (3 * chord.x - 2 * x - endVelocity.x) / seconds;
    this.#ay = (3 * chord.y - 2 * y - endVelocity.y) / seconds;
    this.#az = (3 * chord.z - 2 * z - endVelocity.z) / seconds;
    this.#bx = (x + endVelocity.x - 2 * chord.x) / seconds ** 2;
    this.#by = (y + endVelocity.y - 2 * chord.y) / seconds ** 2;
    this.#bz = (z + endVelocity.z - 2 * chord.z) / seconds ** 2;

    const turnDeg = wrapDeg180(to.courseDeg - from.courseDeg);
    this.#courseDeg = from.courseDeg;
    this.#courseChangeDps = turnDeg / seconds;
    const unevenDeg = wrapDeg180(this.#pathCourse(seconds / 2) - from.courseDeg - turnDeg / 2);
    const isLongEnough = this.speedMps * seconds >= MIN_WAY_M;
    this.#followsPath = !fliesSideways && isLongEnough && Math.abs(unevenDeg) > EVEN_ENOUGH_DEG;
  }

  /** Nobody saw where the aircraft left the ground or met it; its rate of climb tells best. */
  #meetRunway(from: FlightFix, to: FlightFix, climbM: number, seconds: number): void {
    const isLanding = to.isOnGround;
    const air = isLanding ? from : to;
    const heightM = Math.max(1, Math.abs(climbM));
    this.#liftM = heightM;
    const airborneS = clamp(heightM / Math.abs(air.climbMps || 1), seconds * MIN_CLIMB, seconds * MAX_CLIMB);
    this.#climbS = isLanding ? -airborneS : airborneS;
    this.#runwayS = isLanding ? airborneS : seconds - airborneS;
    Ellipsoid.WGS84.geodeticSurfaceNormal(air.position, up);
    Cartesian3.multiplyByScalar(up, isLanding ? -climbM : climbM, up);
    this.#liftX = up.x;
    this.#liftY = up.y;
    this.#liftZ = up.z;
    if (isLanding) {
      this.#px -= up.x;
      this.#py -= up.y;
      this.#pz -= up.z;
      Cartesian3.add(chord, up, chord);
    } else {
      Cartesian3.subtract(chord, up, chord);
    }
  }

  /** On from a fix, or back from it, as it flew there; standing still outside the times given. */
  beyond(fix: FlightFix, turnRateDps: number, firstMs: number, lastMs: number): void {
    const isBefore = firstMs < fix.epochMs;
    this.#begin(
      fix,
      isBefore ? Number.NEGATIVE_INFINITY : fix.epochMs,
      isBefore ? fix.epochMs : Number.POSITIVE_INFINITY,
    );
    this.isExtrapolated = true;
    this.firstMs = firstMs;
    this.lastMs = lastMs;
    this.speedMps = fix.speedMps;
    this.#courseDeg = fix.courseDeg;
    this.#followsPath = false;
    const rate = radians(turnRateDps);
    this.#turnRate = Math.abs(rate) < TURNING_RAD_PER_S || fix.speedMps <= 0 ? 0 : rate;
    this.#courseChangeDps = this.#turnRate === 0 ? 0 : turnRateDps;

    const speedEast = fix.speedMps * Math.sin(radians(fix.courseDeg));
    const speedNorth = fix.speedMps * Math.cos(radians(fix.courseDeg));
    this.#vx = speedEast * this.#eastX + speedNorth * this.#northX;
    this.#vy = speedEast * this.#eastY + speedNorth * this.#northY;
    this.#vz = speedNorth * this.#northZ;
    if (isBefore && !fix.isOnGround && (fix.climbMps ?? 0) < 0) {
      // One that was first heard just above the runway came from higher up, not through the hills.
      Cartesian3.multiplyByScalar(
        Cartesian3.cross(east, north, up),
        Math.max(fix.climbMps!, -STEEPEST_DESCENT_MPS),
        up,
      );
      this.#vx += up.x;
      this.#vy += up.y;
      this.#vz += up.z;
    }
    // Straight on would lead away from the round Earth.
    const bend = -0.5 * (fix.speedMps / EARTH_RADIUS_M) ** 2;
    this.#ax = this.#px * bend;
    this.#ay = this.#py * bend;
    this.#az = this.#pz * bend;
    this.#bx = this.#by = this.#bz = 0;
  }

  /** Writes the place and returns the course. */
  locate(timeMs: number, result: Cartesian3): number {
    const t = (Math.min(this.lastMs, Math.max(this.firstMs, timeMs)) - this.#originMs) / 1000;
    if (this.#turnRate !== 0) return this.#locateInTurn(t, result);
    result.x = this.#px + t * (this.#vx + t * (this.#ax + t * this.#bx));
    result.y = this.#py + t * (this.#vy + t * (this.#ay + t * this.#by));
    result.z = this.#pz + t * (this.#vz + t * (this.#az + t * this.#bz));
    if (this.#climbS !== 0) this.#rise(t, result);
    return this.#followsPath ? this.#pathCourse(t) : wrapDeg360(this.#courseDeg + t * this.#courseChangeDps);
  }

  /** The strongest pull on the way between two fixes, in metres a second squared: it is at one of the ends. */
  get sharpness(): number {
    const t = (this.lastMs - this.#originMs) / 1000;
    const start = Math.hypot(this.#ax, this.#ay, this.#az);
    const end = Math.hypot(this.#ax + 3 * t * this.#bx, this.#ay + 3 * t * this.#by, this.#az + 3 * t * this.#bz);
    return 2 * Math.max(start, end);
  }

  #begin({ position, epochMs, isOnGround }: FlightFix, startMs: number, endMs: number): void {
    this.aboveRunwayM = isOnGround ? 0 : Number.POSITIVE_INFINITY;
    this.#climbS = 0;
    this.startMs = startMs;
    this.endMs = endMs;
    this.#originMs = epochMs;
    this.#turnRate = 0;
    this.#px = position.x;
    this.#py = position.y;
    this.#pz = position.z;
    localAxes(position, east, north);
    this.#eastX = east.x;
    this.#eastY = east.y;
    this.#northX = north.x;
    this.#northY = north.y;
    this.#northZ = north.z;
  }

  #rise(t: number, result: Cartesian3): void {
    const share = clamp((t - this.#runwayS) / this.#climbS, 0, 1);
    result.x += this.#liftX * share;
    result.y += this.#liftY * share;
    result.z += this.#liftZ * share;
    this.aboveRunwayM = share * this.#liftM;
  }

  #locateInTurn(t: number, result: Cartesian3): number {
    const start = radians(this.#courseDeg);
    const end = start + this.#turnRate * t;
    const radius = this.speedMps / this.#turnRate;
    const toEast = radius * (Math.cos(start) - Math.cos(end));
    const toNorth = radius * (Math.sin(end) - Math.sin(start));
    const drop = 1 - (0.5 * (toEast * toEast + toNorth * toNorth)) / EARTH_RADIUS_M ** 2;
    result.x = this.#px * drop + toEast * this.#eastX + toNorth * this.#northX;
    result.y = this.#py * drop + toEast * this.#eastY + toNorth * this.#northY;
    result.z = this.#pz * drop + toNorth * this.#northZ;
    return wrapDeg360(this.#courseDeg + t * this.#courseChangeDps);
  }

  #pathCourse(t: number): number {
    const x = this.#vx + t * (2 * this.#ax + t * 3 * this.#bx);
    const y = this.#vy + t * (2 * this.#ay + t * 3 * this.#by);
    const z = this.#vz + t * (2 * this.#az + t * 3 * this.#bz);
    return courseOf(x * this.#eastX + y * this.#eastY, x * this.#northX + y * this.#northY + z * this.#northZ);
  }
}

/** How much higher the second fix is; the straight line between them dips into the round Earth. */
function climbOf(from: FlightFix, to: FlightFix): number {
  const atStart = Cartesian3.dot(chord, Ellipsoid.WGS84.geodeticSurfaceNormal(from.position, up));
  return (atStart + Cartesian3.dot(chord, Ellipsoid.WGS84.geodeticSurfaceNormal(to.position, up))) / 2;
}

function velocityOf(
  { position, speedMps, courseDeg }: FlightFix,
  fastestMps: number,
  climbMps: number,
  result: Cartesian3,
): void {
  localAxes(position, east, north);
  Cartesian3.cross(east, north, up);
  Cartesian3.multiplyByScalar(up, climbMps, result);
  const course = radians(courseDeg);
  const flatMps = Math.min(speedMps, fastestMps);
  Cartesian3.add(result, Cartesian3.multiplyByScalar(east, flatMps * Math.sin(course), east), result);
  Cartesian3.add(result, Cartesian3.multiplyByScalar(north, flatMps * Math.cos(course), north), result);
}

export function courseOf(east: number, north: number): number {
  return wrapDeg360((Math.atan2(east, north) * 180) / Math.PI);
}
