import { ecfToLookAngles, eciToEcf, gstime, type SatRec } from 'satellite.js';
import { degrees, radians, wrapDeg360 } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';
import { propagateInertial } from './propagation.ts';
import { DARK_SUN_ELEVATION_DEG, isObserverDark, isSatelliteSunlit } from './sun.ts';

export interface SatellitePass {
  /** The first and the last millisecond at or above the mask. */
  readonly riseMs: number;
  readonly setMs: number;
  readonly maxElevDeg: number;
  readonly maxElevMs: number;
  readonly riseAzDeg: number;
  /** At some instant the satellite is sunlit while the observer's sky is dark. */
  readonly visible: boolean;
  /** Both at the peak. */
  readonly sunlit: boolean;
  readonly observerDark: boolean;
}

export interface PassSearch {
  satrec: SatRec;
  latDeg: number;
  lonDeg: number;
  fromMs: number;
  /** The mask: lower than this, the satellite counts as set. */
  minElevDeg?: number;
  horizonHours?: number;
  /** A pass shorter than this can go unseen. */
  coarseStepSec?: number;
  fineStepSec?: number;
  requireVisible?: boolean;
  maxSunElevDeg?: number;
}

type Flags = readonly [sunlit: boolean, observerDark: boolean];

const VISIBILITY_SLICE_MS = 5_000;
const VISIBILITY_EDGE_MS = 20;

/** Seen from the ellipsoid. `satECI` is the inertial position in km. */
export function satelliteLookAngles(satrec: SatRec, timeMs: number, latDeg: number, lonDeg: number) {
  const date = new Date(timeMs);
  const satECI = propagateInertial(satrec, date)?.position;
  if (!satECI) return null;
  const observer = { latitude: radians(latDeg), longitude: radians(lonDeg), height: 0 };
  const { elevation, azimuth } = ecfToLookAngles(observer, eciToEcf(satECI, gstime(date)));
  return { elevDeg: degrees(elevation), azDeg: wrapDeg360(degrees(azimuth)), satECI };
}

/** The first pass in progress at `fromMs` or after it. Null without one, and for an argument out of range. */
export function predictSatellitePass({
  satrec,
  latDeg,
  lonDeg,
  fromMs,
  minElevDeg = 10,
  horizonHours = 24,
  coarseStepSec = 20,
  fineStepSec = 5,
  requireVisible = false,
  maxSunElevDeg = DARK_SUN_ELEVATION_DEG,
}: PassSearch): SatellitePass | null {
  const within = (value: number, low: number, high: number) => Number.isFinite(value) && value >= low && value <= high;
  const isSound =
    within(latDeg, -90, 90) &&
    within(lonDeg, -180, 180) &&
    within(fromMs, -8.63e15, 8.63e15) &&
    within(minElevDeg, 0, 90) &&
    within(horizonHours, Number.MIN_VALUE, 72) &&
    within(coarseStepSec, 1, 120) &&
    within(fineStepSec, 0.1, 60) &&
    Number.isFinite(maxSunElevDeg);
  if (!isSound) return null;

  const endMs = fromMs + horizonHours * 3_600_000;
  const coarseMs = 1000 * coarseStepSec;
  const fineMs = Math.max(1000, 1000 * fineStepSec);
  const lookAt = (timeMs: number) => satelliteLookAngles(satrec, timeMs, latDeg, lonDeg);
  const elevationAt = (timeMs: number) => lookAt(timeMs)?.elevDeg ?? -90;
  const edge = (lowMs: number, highMs: number, rising: boolean) =>
    refinePassEdge(satrec, latDeg, lonDeg, lowMs, highMs, minElevDeg, rising);
  const flagsAt = (timeMs: number): Flags => [
    isSatelliteSunlit(lookAt(timeMs)?.satECI, timeMs),
    isObserverDark(latDeg, lonDeg, timeMs, maxSunElevDeg),
  ];

  function findRise(startMs: number): number | null {
    for (let timeMs = startMs; timeMs <= endMs; timeMs += coarseMs) {
      if (elevationAt(timeMs) < minElevDeg) continue;
      return timeMs === startMs ? startMs : edge(timeMs - coarseMs, timeMs, true);
    }
    return null;
  }

  function walkPass(riseMs: number): SatellitePass {
    const samples = [elevationAt(riseMs)];
    let setMs = endMs;
    for (let timeMs = riseMs + fineMs; timeMs <= endMs; timeMs += fineMs) {
      samples.push(elevationAt(timeMs));
      if (samples.at(-1)! >= minElevDeg) continue;
      setMs = edge(timeMs - fineMs, timeMs, false);
      break;
    }
    const peak = peakOf(samples);
    const maxElevMs = clamp(Math.round(riseMs + peak.index * fineMs), riseMs, setMs);
    const [sunlit, observerDark] = flagsAt(maxElevMs);
    const visible = (sunlit && observerDark) || hasVisibleInstant(riseMs, setMs, flagsAt);
    const riseAzDeg = lookAt(riseMs)?.azDeg ?? 0;
    return { riseMs, setMs, maxElevDeg: peak.elevDeg, maxElevMs, riseAzDeg, visible, sunlit, observerDark };
  }

  for (let cursorMs = fromMs; cursorMs <= endMs; ) {
    const riseMs = findRise(cursorMs);
    if (riseMs === null) break;
    const pass = walkPass(riseMs);
    if (pass.visible || !requireVisible) return pass;
    cursorMs = Math.max(pass.setMs + 1000, cursorMs + coarseMs);
  }
  return null;
}

/** When the satellite crosses the mask between two times. The answer lies on the upper side of it. */
function refinePassEdge(
  satrec: SatRec,
  latDeg: number,
  lonDeg: number,
  fromMs: number,
  toMs: number,
  minElevDeg: number,
  rising: boolean,
  iterations = 10,
): number {
  let [lowMs, highMs] = [fromMs, toMs];
  for (let i = 0; i < iterations; i++) {
    const middleMs = (lowMs + highMs) / 2;
    const isUp = (satelliteLookAngles(satrec, middleMs, latDeg, lonDeg)?.elevDeg ?? -90) >= minElevDeg;
    if (isUp === rising) highMs = middleMs;
    else lowMs = middleMs;
  }
  return rising ? Math.ceil(highMs) : Math.floor(lowMs);
}

/** Whether both flags ever hold together, also between two samples: a satellite may enter the shadow just after dusk. */
export function hasVisibleInstant(startMs: number, endMs: number, flagsAt: (timeMs: number) => Flags): boolean {
  let before = flagsAt(startMs);
  if (before.every(Boolean)) return true;
  for (let fromMs = startMs; fromMs < endMs; fromMs += VISIBILITY_SLICE_MS) {
    const toMs = Math.min(endMs, fromMs + VISIBILITY_SLICE_MS);
    const after = flagsAt(toMs);
    if (after.every(Boolean)) return true;
    // Neither end has both, so they can only meet between a change of the one and a change of the other.
    if (before[0] !== after[0] && before[1] !== after[1]) {
      const changeOf = (flag: 0 | 1) => findChange(fromMs, toMs, (timeMs) => flagsAt(timeMs)[flag] === after[flag]);
      if (flagsAt((changeOf(0) + changeOf(1)) / 2).every(Boolean)) return true;
    }
    before = after;
  }
  return false;
}

function findChange(fromMs: number, toMs: number, hasChanged: (timeMs: number) => boolean): number {
  const middleMs = (fromMs + toMs) / 2;
  if (toMs - fromMs <= VISIBILITY_EDGE_MS) return middleMs;
  return hasChanged(middleMs) ? findChange(fromMs, middleMs, hasChanged) : findChange(middleMs, toMs, hasChanged);
}

/** The vertex of the parabola through the highest sample and its neighbours. */
function peakOf(samples: readonly number[]): { index: number; elevDeg: number } {
  const index = samples.reduce((best, sample, i) => (sample > samples[best]! ? i : best), 0);
  const [before = Number.NaN, peak, after = Number.NaN] = [samples[index - 1], samples[index]!, samples[index + 1]];
  const curve = before - 2 * peak + after;
  if (!(curve < 0)) return { index, elevDeg: peak };
  return {
    index: index + (before - after) / (2 * curve),
    elevDeg: Math.min(90, peak - (before - after) ** 2 / (8 * curve)),
  };
}
