import { Cartesian3 } from '@cesium/engine';
import { haversineKm, type LatLon, wrapDeg360 } from '../../../../contract/geo.ts';
import type { SdrAircraftRecord } from '../../../../contract/localReceivers.ts';
import { MPS_PER_KNOT } from '../../../../contract/units.ts';
import { courseBetween } from '../../../engine/localAxes.ts';
import { clamp } from '../../../lib/clamp.ts';
import { FIX_MEMORY_MS, isPlausibleLocalFix, MAX_REJECT_STREAK, type TimedFix } from '../../../sdr/heardAircraft.ts';
import {
  advanceLatLon,
  COURSE_HOLD_SPEED_MPS,
  deadReckoningHorizonSec,
  interpolateCourseDeg,
  maxTurnRateForSpeed,
  slewCourseDeg,
  speedBlendFactor,
  turnRateFromHistory,
  wrapDeg180,
} from '../motion/kinematics.ts';

const MAX_FIXES = 600;
/** Over a shorter time, the errors of two positions outweigh the way between them. */
const MIN_STEP_MS = 2_000;
const TURN_HISTORY_MS = 30_000;
const COAST_LIMITS = { minimumSec: 10, contactGraceSec: 10, maximumSec: 60 };
const GLIDE_MS = 900;
const MAX_GLIDE_KM = 3;
const MAX_SLEW_STEP_S = 0.25;
const MAX_SLEW_DPS = 60;

export interface LocalFix extends TimedFix {
  readonly altitudeFt: number | null;
  readonly trackDeg: number | null;
  readonly speedMps: number | null;
}

interface Telemetry extends Pick<LocalFix, 'altitudeFt' | 'trackDeg' | 'speedMps'> {
  readonly verticalRateFpm: number | null;
  /** From when the altitude is extrapolated. */
  readonly altitudeAt: number;
}

/** What the aircraft is carried forward from. */
interface Anchor extends TimedFix, Telemetry {
  readonly courseDeg: number | null;
  readonly turnRateDps: number;
}

export interface DisplayFix {
  lat: number;
  lon: number;
  altitudeFt: number | null;
  courseDeg: number | null;
}

/**
 * Makes a smooth track of one aircraft's irregular reports: refuses jumps, flies on along the last turn for a while,
 * and glides to each corrected track.
 */
export class LocalAircraftMotion {
  /** Accepted, oldest first. */
  readonly fixes: LocalFix[] = [];
  rejectedFixes = 0;
  #anchor: Anchor | null = null;
  #coastLimitSec = 0;
  /** From the new track to where the aircraft was shown when the track changed. */
  #correction: (LatLon & { readonly upFt: number; readonly startAt: number }) | null = null;
  #courseDeg: number | null = null;
  #lastCourseAt: number | null = null;
  #lastContactAt = Number.NEGATIVE_INFINITY;
  #telemetryAt = Number.NEGATIVE_INFINITY;
  #rejectStreak = 0;
  /** The last position that was judged. */
  #lastCandidate: TimedFix | null = null;
  readonly #shown: DisplayFix = { lat: 0, lon: 0, altitudeFt: null, courseDeg: null };

  /** Answers whether the record brought a new fix. */
  observe(record: SdrAircraftRecord, now: number): boolean {
    const before = this.#anchor && { ...this.displayAt(now, false)! };
    const oldAnchor = this.#anchor;
    const oldLimitSec = this.#coastLimitSec;
    this.#lastContactAt = Math.max(this.#lastContactAt, record.lastMessageAt);
    const fix = this.#admit(record);
    const telemetryAt = Math.max(record.lastMessageAt, record.lastPositionAt ?? record.lastMessageAt);

    if (fix) {
      this.#remember(fix);
      // Another input may have the newer position, but older telemetry.
      const isTelemetryOld = oldAnchor && telemetryAt < this.#telemetryAt;
      const telemetry = isTelemetryOld
        ? oldAnchor
        : { ...fix, verticalRateFpm: record.verticalRateFpm, altitudeAt: fix.at };
      this.#anchor = this.#anchorFrom(fix, telemetry);
    } else if (oldAnchor && telemetryAt > this.#telemetryAt) {
      this.#refreshTelemetry(oldAnchor, record, telemetryAt);
    }
    this.#telemetryAt = Math.max(this.#telemetryAt, telemetryAt);

    if (!this.#anchor) return false;
    const times = { fixEpochMs: this.#anchor.at, lastContactEpochMs: this.#lastContactAt };
    this.#coastLimitSec = deadReckoningHorizonSec({ ...times, ...COAST_LIMITS });
    // One that had stopped at its limit and is heard again would jump ahead too.
    const resumes = oldAnchor && this.#coastLimitSec > oldLimitSec && now - oldAnchor.at > oldLimitSec * 1000;
    if (before && (this.#anchor !== oldAnchor || resumes)) this.#absorb(before, now);
    return fix !== null;
  }

  /** Null before the first fix. The result is the same object each time. Without `slew`, the course isn't advanced. */
  displayAt(now: number, slew = true): Readonly<DisplayFix> | null {
    const anchor = this.#anchor;
    if (!anchor) return null;
    const shown = this.#raw(anchor, now);
    const correction = this.#correction;
    const weight = correction ? Math.min(1, 1 - (now - correction.startAt) / GLIDE_MS) : 0;
    if (correction && weight > 0) {
      shown.lat += correction.lat * weight;
      shown.lon = wrapDeg180(shown.lon + correction.lon * weight);
      if (shown.altitudeFt !== null) shown.altitudeFt += correction.upFt * weight;
    }

    const target = shown.courseDeg ?? (this.#courseDeg === null ? anchor.trackDeg : null);
    if (slew && target !== null) {
      const stepS = clamp((now - (this.#lastCourseAt ?? now)) / 1000, 0, MAX_SLEW_STEP_S);
      const rateDps = maxTurnRateForSpeed(anchor.speedMps ?? Number.NaN, MAX_SLEW_DPS);
      this.#courseDeg = slewCourseDeg(this.#courseDeg, target, rateDps, stepS);
      this.#lastCourseAt = now;
    }
    shown.courseDeg = this.#courseDeg ?? target;
    return shown;
  }

  /** The record's position as a fix; null when it is old, repeated or out of reach. */
  #admit(record: SdrAircraftRecord): LocalFix | null {
    const { lat, lon, lastPositionAt: at, altitudeFt, category } = record;
    if (lat === null || lon === null || at === null) return null;
    const isHere = (place: LatLon | null | undefined) => place?.lat === lat && place.lon === lon;
    const judged = this.#lastCandidate;
    if (judged && (at <= judged.at || (this.#rejectStreak > 0 && isHere(judged)))) return null;
    this.#lastCandidate = { lat, lon, at };

    const last = this.fixes.at(-1);
    if (isHere(last)) {
      this.#rejectStreak = 0;
      return null;
    }
    const speedMps = speedOf(record) ?? last?.speedMps ?? null;
    const fix = { lat, lon, at, altitudeFt, speedMps, trackDeg: trackOf(record) };
    if (!isPlausibleLocalFix(last, fix, { groundSpeedKt: speedMps && speedMps / MPS_PER_KNOT, category })) {
      this.rejectedFixes += 1;
      if (++this.#rejectStreak < MAX_REJECT_STREAK) return null;
      this.fixes.length = 0;
    }
    this.#rejectStreak = 0;
    return fix;
  }

  #remember(fix: LocalFix): void {
    const { fixes } = this;
    fixes.push(fix);
    while (fixes.length > MAX_FIXES || fix.at - fixes[0]!.at > FIX_MEMORY_MS) fixes.shift();
  }

  /** New speed, altitude or direction without a new position. */
  #refreshTelemetry(anchor: Anchor, record: SdrAircraftRecord, altitudeAt: number): void {
    const values = {
      altitudeFt: record.altitudeFt ?? anchor.altitudeFt,
      speedMps: speedOf(record) ?? anchor.speedMps,
      trackDeg: trackOf(record) ?? anchor.trackDeg,
      verticalRateFpm: record.verticalRateFpm,
    };
    const isSame = Object.entries(values).every(([name, value]) => anchor[name as keyof typeof values] === value);
    if (!isSame) this.#anchor = this.#anchorFrom(anchor, { ...values, altitudeAt });
  }

  #anchorFrom({ lat, lon, at }: TimedFix, telemetry: Telemetry): Anchor {
    const { trackDeg, speedMps } = telemetry;
    const earlier = this.fixes.findLast((each) => at - each.at >= MIN_STEP_MS);
    const flownDeg = earlier
      ? courseBetween(Cartesian3.fromDegrees(earlier.lon, earlier.lat), Cartesian3.fromDegrees(lon, lat))
      : null;
    const courseDeg =
      trackDeg === null || flownDeg === null
        ? (flownDeg ?? trackDeg)
        : interpolateCourseDeg(trackDeg, flownDeg, speedBlendFactor(speedMps ?? Number.NaN));

    const samples: { epochMs: number; courseDeg: number; speedMps: number }[] = [];
    for (const fix of this.fixes) {
      if (at - fix.at > TURN_HISTORY_MS || fix.at - (samples.at(-1)?.epochMs ?? -Infinity) < MIN_STEP_MS) continue;
      samples.push({ epochMs: fix.at, courseDeg: fix.trackDeg ?? Number.NaN, speedMps: fix.speedMps ?? Number.NaN });
    }
    return { ...telemetry, lat, lon, at, courseDeg, turnRateDps: turnRateFromHistory(samples) };
  }

  /** Where the anchor alone leads. */
  #raw(anchor: Anchor, now: number): DisplayFix {
    const { speedMps, courseDeg, turnRateDps, altitudeFt, verticalRateFpm } = anchor;
    const coastSec = clamp((now - anchor.at) / 1000, 0, this.#coastLimitSec);
    const climbSec = clamp((now - anchor.altitudeAt) / 1000, 0, coastSec);
    const isMoving = courseDeg !== null && speedMps !== null && speedMps >= COURSE_HOLD_SPEED_MPS;
    const { lat, lon } = isMoving
      ? advanceLatLon(anchor.lat, anchor.lon, courseDeg, speedMps, turnRateDps, coastSec)
      : anchor;
    const shown = this.#shown;
    shown.lat = lat;
    shown.lon = lon;
    shown.altitudeFt = altitudeFt === null ? null : altitudeFt + ((verticalRateFpm ?? 0) * climbSec) / 60;
    shown.courseDeg = isMoving ? wrapDeg360(courseDeg + turnRateDps * coastSec) : null;
    return shown;
  }

  #absorb(before: DisplayFix, now: number): void {
    const { lat, lon, altitudeFt } = this.#raw(this.#anchor!, now);
    const upFt = before.altitudeFt === null || altitudeFt === null ? 0 : before.altitudeFt - altitudeFt;
    const glides = haversineKm(before.lat, before.lon, lat, lon) <= MAX_GLIDE_KM;
    this.#correction = glides ? { lat: before.lat - lat, lon: wrapDeg180(before.lon - lon), upFt, startAt: now } : null;
  }
}

const speedOf = ({ groundSpeedKt }: SdrAircraftRecord) =>
  groundSpeedKt === null ? null : Math.max(0, groundSpeedKt) * MPS_PER_KNOT;

const trackOf = ({ trackDeg }: SdrAircraftRecord) => (trackDeg === null ? null : wrapDeg360(trackDeg));
