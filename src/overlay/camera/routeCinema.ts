import { Cartesian3 } from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';
import { smoothstep } from '../../lib/smoothstep.ts';
import type { MotionSpeed } from './cameraMotion.ts';

export const ROUTE_SPEEDS_MPS: Readonly<Record<MotionSpeed, number>> = { slow: 20, normal: 40, fast: 90 };

/** How a route flight looks: heights in metres above the ground, angles in degrees. */
export const ROUTE_CINEMA = Object.freeze({
  meanHeightM: 260,
  pitchDeg: -32,
  maxBankDeg: 10,
  minClearanceM: 90,
  /** The camera rises and sinks so far on a straight stretch … */
  breathM: 20,
  /** … and rises so far in a turn. */
  turnLiftM: 26,
  /** It takes so many seconds to get under way, and to come to rest. */
  rampS: 2.4,
});

const MAX_RAMP = 0.35;
const BANK_PER_TURN_RATE = 0.44;
const BREATH_WAVELENGTH_M = 2200;
const FLOOR_RATE = 0.9;
const MAX_COLD_FLOOR_M = 5000;

/** The share of a flight that each of its two ramps takes. */
export function routeRampFraction(durationS: number): number {
  return durationS > 0 ? Math.min(MAX_RAMP, ROUTE_CINEMA.rampS / durationS) : 0;
}

/** How far along the route the flight is, and its share of the cruising speed, after a share `u` of its time. */
export function routeSpeedProfile(
  u: number,
  ramp: number,
  result = { distance: 0, speed: 0 },
): { distance: number; speed: number } {
  const time = Number.isFinite(u) ? clamp(u, 0, 1) : 0;
  const cruise = 1 - ramp;
  if (!(ramp > 0)) {
    result.distance = time;
    result.speed = 1;
  } else if (time <= ramp) {
    result.distance = (ramp * easedDistance(time / ramp)) / cruise;
    result.speed = smoothstep(time / ramp);
  } else if (time >= cruise) {
    result.distance = (cruise - ramp * easedDistance((1 - time) / ramp)) / cruise;
    result.speed = smoothstep((1 - time) / ramp);
  } else {
    result.distance = (ramp / 2 + time - ramp) / cruise;
    result.speed = 1;
  }
  return result;
}

/** The distance covered at a speed that rises as `smoothstep` does. */
function easedDistance(share: number): number {
  return share ** 3 - share ** 4 / 2;
}

/** Degrees of bank for a turn of so many degrees a second. */
export function routeBankTargetDeg(turnRateDegS: number, reducedMotion = false): number {
  if (reducedMotion) return 0;
  return clamp(turnRateDegS * BANK_PER_TURN_RATE, -ROUTE_CINEMA.maxBankDeg, ROUTE_CINEMA.maxBankDeg);
}

/** How far from its mean height the camera flies: it breathes on straight stretches and climbs in turns. */
export function routeAltitudeOffsetM(traveledM: number, bankShare: number, reducedMotion = false): number {
  if (reducedMotion) return 0;
  const turning = Math.min(1, Math.abs(bankShare));
  const breath = ROUTE_CINEMA.breathM * Math.sin((2 * Math.PI * traveledM) / BREATH_WAVELENGTH_M);
  return (1 - turning) * breath + turning * ROUTE_CINEMA.turnLiftM;
}

export function routeEyeHeightM(floorM: number, offsetM: number): number {
  const floor = Number.isFinite(floorM) ? floorM : 0;
  const offset = Number.isFinite(offsetM) ? offsetM : 0;
  return Math.max(floor + ROUTE_CINEMA.minClearanceM, floor + ROUTE_CINEMA.meanHeightM + offset);
}

/** The floor to fly over next: it follows the samples gently, and holds while there are none. */
export function routeFloorHoldM(floorM: number, sampleM: number, seconds: number): number {
  return approachValue(floorM, sampleM, FLOOR_RATE, seconds);
}

/** Stands for a floor that nobody knows yet: the flight then begins near the height that the camera has. */
export function routeColdSeedFloorM(startM: number, cameraM: number): number {
  const start = Number.isFinite(startM) ? startM : 0;
  if (!Number.isFinite(cameraM)) return start;
  return Math.max(start, Math.min(start + MAX_COLD_FLOOR_M, cameraM - ROUTE_CINEMA.meanHeightM));
}

const turnAxis = new Cartesian3();

/** Radians from one level direction to another, clockwise seen from above. */
export function signedTurnRad(from: Cartesian3, to: Cartesian3, up: Cartesian3): number {
  const across = Cartesian3.dot(Cartesian3.cross(from, to, turnAxis), up);
  const along = Cartesian3.dot(from, to);
  return along <= -1 + 1e-6 && Math.abs(across) < 1e-6 ? Math.PI : -Math.atan2(across, along);
}

/** Moves a value towards its target, the faster the farther it is. */
export function approachValue(value: number, target: number, ratePerS: number, seconds: number): number {
  if (!Number.isFinite(value)) return target;
  if (!Number.isFinite(target)) return value;
  return value + (target - value) * (1 - Math.exp(-Math.max(0, ratePerS) * Math.max(0, seconds)));
}
