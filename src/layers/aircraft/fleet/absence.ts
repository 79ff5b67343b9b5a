import type { Aircraft, AircraftRecord } from './aircraft.ts';

/** An incomplete snapshot says little about who isn't in it. */
const INCOMPLETE_RETAIN_MS = 300_000;
/** Nobody looks for an aircraft that was heard last before the night. */
const FORGET_AFTER_MS = 600_000;
const LANDED_MISS_LIMIT = 1;
const AIRBORNE_MISS_LIMIT = 3;
const LANDED_BELOW_MPS = 23;

export interface Absence {
  readonly complete: boolean;
  /** Feeds are asked more often than they have news, and one missing report isn't held against an aircraft thrice. */
  readonly isNewSnapshot: boolean;
  readonly nowMs: number;
  readonly likelyLanded: boolean;
}

/** What becomes of an aircraft that the feed didn't mention. */
export function judgeAbsence(
  aircraft: Aircraft,
  { complete, isNewSnapshot, nowMs, likelyLanded }: Absence,
): 'retain' | 'stale' | 'remove' {
  const silentMs = nowMs - aircraft.record.observedReceiptMs;
  if (silentMs > FORGET_AFTER_MS) return 'remove';
  if (!complete && silentMs < INCOMPLETE_RETAIN_MS) return 'retain';
  aircraft.missedPolls += 1;
  if (isNewSnapshot) aircraft.missedSnapshots += 1;
  if (likelyLanded) return aircraft.missedPolls >= LANDED_MISS_LIMIT ? 'remove' : 'stale';
  return aircraft.missedPolls >= AIRBORNE_MISS_LIMIT && aircraft.missedSnapshots > 1 ? 'remove' : 'stale';
}

/** Once in the air, and now on the ground or just above it: receivers lose such aircraft behind the first building. */
export function isLikelyLanded(record: AircraftRecord, belowM: number): boolean {
  const { wasAirborne, onGround, altitudeM, speedMps } = record;
  return wasAirborne && (onGround || (altitudeM < belowM && speedMps < LANDED_BELOW_MPS));
}
