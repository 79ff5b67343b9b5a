import { wrapDeg360 } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';

export const MAX_STEP_S = 0.1;
const FOLLOW_RATE_PER_S = 1.25;
const MIN_FOLLOW_SPEED_MPS = 0.75;
const FOLLOW_SHARE_OF_SPEED = 0.22;

export function normalizeHeadingDeg(degrees: number | null | undefined): number {
  return Number.isFinite(degrees) ? wrapDeg360(degrees!) : 0;
}

/** From -180 to 180; positive when `heading` lies to the right of `reference`. */
export function signedHeadingDelta(heading: number, reference: number): number {
  return ((normalizeHeadingDeg(heading) - normalizeHeadingDeg(reference) + 540) % 360) - 180;
}

/** Turns the short way round. */
export function slewHeadingDeg(current: number, target: number, maxStep: number): number {
  return normalizeHeadingDeg(current + clamp(signedHeadingDelta(target, current), -maxStep, maxStep));
}

/** How many metres of a gap to close in one step: never so many that the view seems to lurch. */
export function smoothFollowStep(distanceM: number, speedMps: number, dtS: number): number {
  const dt = clamp(dtS, 0, MAX_STEP_S);
  const maxSpeedMps = Math.max(MIN_FOLLOW_SPEED_MPS, FOLLOW_SHARE_OF_SPEED * speedMps);
  return Math.min(distanceM * (1 - Math.exp(-FOLLOW_RATE_PER_S * dt)), maxSpeedMps * dt);
}

/** A `last` of 0 means never. */
export function intervalElapsed(now: number, last: number, intervalMs: number): boolean {
  return last <= 0 || last > now || now - last >= intervalMs;
}
