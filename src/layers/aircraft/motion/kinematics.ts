import { type LatLon, METRES_PER_DEGREE, radians, wrapDeg360 } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';

/** At this speed and below, a course read off two positions is noise … */
const SPEED_BLEND_LOW_MPS = 15.4;
/** … and from this one on it is better than the reported one. */
const SPEED_BLEND_HIGH_MPS = 25.7;
/** Whatever is slower keeps its nose where it is. */
export const COURSE_HOLD_SPEED_MPS = 1.5;
const MIN_TURN_RATE_DPS = 12;
const TURN_FIT_MIN_SPEED_MPS = 5;
const CORRIDOR_STEP_M = 55;
const CORRIDOR_MAX_AHEAD_M = 1_300;
const STRAIGHT_RAD_PER_S = 1e-4;

/** Into (-180, 180]. */
export function wrapDeg180(angle: number): number {
  const wrapped = wrapDeg360(angle);
  return wrapped > 180 ? wrapped - 360 : wrapped;
}

/** How far to trust a course read off positions, from 0 to 1. */
export function speedBlendFactor(speedMps: number): number {
  if (!Number.isFinite(speedMps)) return 1;
  return clamp((speedMps - SPEED_BLEND_LOW_MPS) / (SPEED_BLEND_HIGH_MPS - SPEED_BLEND_LOW_MPS), 0, 1);
}

/** The shorter way round. */
export function interpolateCourseDeg(from: number, to: number, fraction: number): number {
  return wrapDeg360(from + wrapDeg180(to - from) * fraction);
}

/** Slow things turn slowly on the screen; their reported courses jump. */
export function maxTurnRateForSpeed(speedMps: number, maximumDps: number, minimumDps = MIN_TURN_RATE_DPS): number {
  return minimumDps + (maximumDps - minimumDps) * speedBlendFactor(speedMps);
}

/** One step of a turn towards the target. */
export function slewCourseDeg(current: number | null, target: number, rateDps: number, stepS: number): number {
  if (current === null || !Number.isFinite(current)) return wrapDeg360(target);
  const most = Math.max(0, rateDps) * Math.max(0, stepS);
  return wrapDeg360(current + clamp(wrapDeg180(target - current), -most, most));
}

export interface TurnSample {
  readonly tSec: number;
  readonly trackDeg: number;
  readonly speedMps: number;
}

/** The mean turn over consecutive samples, in degrees a second. Too small a turn is noise, too large a one an error. */
export function fitTurnRate(samples: readonly TurnSample[], deadBand = 0.4, limit = 4, minimumSpeed = 0): number {
  let sum = 0;
  let pairs = 0;
  for (let i = 1; i < samples.length; i++) {
    const before = samples[i - 1]!;
    const after = samples[i]!;
    const seconds = after.tSec - before.tSec;
    const turn = wrapDeg180(after.trackDeg - before.trackDeg);
    const isSlow = before.speedMps < minimumSpeed || after.speedMps < minimumSpeed;
    if (!(seconds >= 2 && seconds <= 120) || !Number.isFinite(turn) || isSlow) continue;
    sum += turn / seconds;
    pairs += 1;
  }
  const mean = pairs > 0 ? sum / pairs : 0;
  return Math.abs(mean) < deadBand ? 0 : clamp(mean, -limit, limit);
}

/** The turn rate that an aircraft's last fixes show. */
export function turnRateFromHistory(
  fixes: readonly { readonly epochMs: number; readonly courseDeg: number; readonly speedMps: number }[],
): number {
  const startMs = fixes[0]?.epochMs ?? 0;
  const samples = fixes.map(({ epochMs, courseDeg, speedMps }) => ({
    tSec: (epochMs - startMs) / 1000,
    trackDeg: courseDeg,
    speedMps,
  }));
  return fitTurnRate(samples, undefined, undefined, TURN_FIT_MIN_SPEED_MPS);
}

export interface HorizonInput {
  readonly fixEpochMs: number | null;
  readonly lastContactEpochMs: number | null;
  readonly minimumSec?: number;
  readonly contactGraceSec?: number;
  readonly maximumSec?: number;
}

/** How long an aircraft may fly on after its last known position: longer when it was still heard. */
export function deadReckoningHorizonSec({
  fixEpochMs,
  lastContactEpochMs,
  minimumSec = 60,
  contactGraceSec = 60,
  maximumSec = 300,
}: HorizonInput): number {
  if (fixEpochMs === null || lastContactEpochMs === null) return minimumSec;
  const heardForSec = Math.max(0, (lastContactEpochMs - fixEpochMs) / 1000);
  return clamp(heardForSec + contactGraceSec, minimumSec, maximumSec);
}

/** Where a steady turn leads, in metres from its start. */
export interface Arc {
  east: number;
  north: number;
  endCourseDeg: number;
}

/** Fills the given record, so that a frame leaves no garbage. The time may be negative. */
export function constantTurnArc(
  speedMps: number,
  courseDeg: number,
  turnRateDps: number,
  seconds: number,
  result: Arc,
): Arc {
  const course = radians(courseDeg);
  const rate = radians(turnRateDps);
  if (Math.abs(rate) < STRAIGHT_RAD_PER_S) {
    result.east = speedMps * Math.sin(course) * seconds;
    result.north = speedMps * Math.cos(course) * seconds;
    result.endCourseDeg = wrapDeg360(courseDeg);
    return result;
  }
  const end = course + rate * seconds;
  const radius = speedMps / rate;
  result.east = radius * (Math.cos(course) - Math.cos(end));
  result.north = radius * (Math.sin(end) - Math.sin(course));
  result.endCourseDeg = wrapDeg360(courseDeg + turnRateDps * seconds);
  return result;
}

const scratchArc: Arc = { east: 0, north: 0, endCourseDeg: 0 };

export function advanceLatLon(
  lat: number,
  lon: number,
  courseDeg: number,
  speedMps: number,
  turnRateDps: number,
  seconds: number,
): LatLon {
  if (!Number.isFinite(lat + lon + courseDeg) || !(speedMps > 0 && seconds > 0)) return { lat, lon };
  const { east, north } = constantTurnArc(speedMps, courseDeg, turnRateDps, seconds, scratchArc);
  const shrink = Math.max(1e-6, Math.cos(radians(lat)));
  return { lat: lat + north / METRES_PER_DEGREE, lon: wrapDeg180(lon + east / (METRES_PER_DEGREE * shrink)) };
}

export interface CorridorInput {
  readonly extrapolating: boolean;
  readonly displayLat: number;
  readonly displayLon: number;
  readonly courseDeg: number;
  readonly speedMps: number;
  readonly turnRateDps: number;
  readonly fixLat: number;
  readonly fixLon: number;
  readonly lookaheadSec: number;
}

/** The places that something on the ground is about to cross, beginning where it is shown. */
export function corridorPoints({
  extrapolating,
  displayLat: lat,
  displayLon: lon,
  courseDeg,
  speedMps,
  turnRateDps,
  fixLat,
  fixLon,
  lookaheadSec,
}: CorridorInput): LatLon[] {
  if (!Number.isFinite(lat + lon)) return [];
  if (!extrapolating && Number.isFinite(fixLat + fixLon)) {
    return [
      { lat, lon },
      { lat: fixLat, lon: fixLon },
    ];
  }
  if (!(speedMps > 0 && lookaheadSec > 0)) return [{ lat, lon }];
  const span = Math.min(lookaheadSec, CORRIDOR_MAX_AHEAD_M / speedMps);
  const steps = Math.max(1, Math.ceil((span * speedMps) / CORRIDOR_STEP_M));
  return Array.from({ length: steps + 1 }, (_, step) =>
    advanceLatLon(lat, lon, courseDeg, speedMps, turnRateDps, (span * step) / steps),
  );
}
