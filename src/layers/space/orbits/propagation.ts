import { Cartesian3, Matrix3, Matrix4 } from '@cesium/engine';
import { eciToEcf, eciToGeodetic, gstime, propagate, type SatRec, twoline2satrec } from 'satellite.js';
import { degrees } from '../../../../contract/geo.ts';
import type { TleEntry } from '../../../../contract/tle.ts';
import { attempt } from '../../../lib/attempt.ts';

const ORBIT_PATH_SAMPLES = 180;

export interface SatellitePosition {
  readonly longitude: number;
  readonly latitude: number;
  /** Metres above the ellipsoid. */
  readonly altitude: number;
  /** In the inertial frame. */
  readonly speedMps: number | null;
}

/** Null for elements that the propagator rejects. */
export function satelliteRecordOf({ line1, line2 }: Omit<TleEntry, 'name'>): SatRec | null {
  const satrec = attempt(() => twoline2satrec(line1, line2));
  return satrec?.error === 0 ? satrec : null;
}

/** Inertial, in km and km/s. Null after decay, and for rubbish lines, which give NaN without an error. */
export function propagateInertial(satrec: SatRec, date: Date) {
  const state = propagate(satrec, date);
  return state && Number.isFinite(state.position.x + state.position.y + state.position.z) ? state : null;
}

export function propagatePosition(satrec: SatRec, date: Date): SatellitePosition | null {
  const state = propagateInertial(satrec, date);
  if (!state) return null;
  const { longitude, latitude, height } = eciToGeodetic(state.position, gstime(date));
  const speedMps = 1000 * Math.hypot(state.velocity.x, state.velocity.y, state.velocity.z);
  return {
    longitude: degrees(longitude),
    latitude: degrees(latitude),
    altitude: 1000 * height,
    speedMps: Number.isFinite(speedMps) ? speedMps : null,
  };
}

/** Earth-fixed metres, as the Earth stands at the sidereal angle `gmst`. Half the work of `propagatePosition`. */
export function propagateWorldPosition(satrec: SatRec, date: Date, gmst: number, result?: Cartesian3) {
  const state = propagateInertial(satrec, date);
  if (!state) return null;
  const { x, y, z } = eciToEcf(state.position, gmst);
  return Cartesian3.fromElements(1000 * x, 1000 * y, 1000 * z, result);
}

export function worldPositionOf({ longitude, latitude, altitude }: SatellitePosition, result?: Cartesian3): Cartesian3 {
  return Cartesian3.fromDegrees(longitude, latitude, altitude, undefined, result);
}

export function orbitalPeriodSeconds(satrec: SatRec): number {
  return 86_400 / Math.max(0.1, (satrec.no * 1440) / (2 * Math.PI));
}

/** One orbit as a ring among the stars, with the Earth as it stands at `date`. Not a ground track. */
export function computeOrbitPath(satrec: SatRec, date: Date): Cartesian3[] {
  const stepMs = (1000 * orbitalPeriodSeconds(satrec)) / ORBIT_PATH_SAMPLES;
  const gmst = gstime(date);
  const path = Array.from({ length: ORBIT_PATH_SAMPLES + 1 }, (_, step) =>
    propagateWorldPosition(satrec, new Date(date.getTime() + step * stepMs), gmst),
  ).filter((position) => position !== null);
  if (path.length <= ORBIT_PATH_SAMPLES) return path;

  // An orbit drifts by tens of kilometres in one turn. Its last quarter is bent to meet the start.
  const gap = Cartesian3.subtract(path[0]!, path.at(-1)!, new Cartesian3());
  return path.map((point, step) => {
    const bend = Cartesian3.multiplyByScalar(
      gap,
      Math.max(0, (4 * step) / ORBIT_PATH_SAMPLES - 3) ** 2,
      new Cartesian3(),
    );
    return Cartesian3.add(point, bend, point);
  });
}

const rotation = new Matrix3();

/** Keeps a ring from `computeOrbitPath` fixed among the stars while the Earth turns under it. */
export function orbitFrameModelMatrix(gmstAtBake: number, date: Date, result = new Matrix4()): Matrix4 {
  Matrix3.fromRotationZ(gmstAtBake - gstime(date), rotation);
  return Matrix4.fromRotationTranslation(rotation, Cartesian3.ZERO, result);
}
