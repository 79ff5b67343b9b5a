import { Cartesian3, NearFarScalar, type PointPrimitive, PointPrimitiveCollection } from '@cesium/engine';
import { gstime, type SatRec } from 'satellite.js';
import { type TleEntry, tleLineLaunchYear, tleNoradId } from '../../../../contract/tle.ts';
import { propagateWorldPosition, satelliteRecordOf } from '../orbits/propagation.ts';
import { pointStyleFor, type SatelliteGroup, satelliteClassLegend } from './satelliteClasses.ts';

export interface Satellite {
  readonly noradId: number;
  readonly name: string;
  readonly satrec: SatRec;
  readonly group: SatelliteGroup;
  readonly launchYear: number | null;
  /** Null when it had no position at the time of loading. */
  point: PointPrimitive | null;
}

/** A bare number could also be the address of an aircraft. */
const SATELLITE_PICK_PREFIX = 'satellite-';

/** The dense shell moves a slice in each frame, and all of it in so many frames. */
export const DENSE_PROPAGATION_DIVISOR = 300;
const SCALE_BY_DISTANCE = new NearFarScalar(1e6, 1.5, 2e7, 0.6);

const scratch = new Cartesian3();

/** The satellites by NORAD number, each with its point on the globe. */
export class SatelliteCatalog {
  readonly points = new PointPrimitiveCollection({ show: false });
  /** Core satellites first, both in the order of their feeds. */
  readonly byId = new Map<number, Satellite>();
  core: Satellite[] = [];
  dense: Satellite[] = [];
  /** Of those with a point. */
  count = 0;

  #denseCursor = 0;
  #legend: ReturnType<typeof satelliteClassLegend> | null = null;

  get legend() {
    this.#legend ??= satelliteClassLegend(this.byId.values());
    return this.#legend;
  }

  /** Only if it has a point. */
  drawn(noradId: number): Satellite | null {
    const satellite = this.byId.get(noradId);
    return satellite?.point ? satellite : null;
  }

  /** By the id of its point. */
  picked(pickId: string | null): Satellite | null {
    return pickId?.startsWith(SATELLITE_PICK_PREFIX)
      ? this.drawn(Number(pickId.slice(SATELLITE_PICK_PREFIX.length)))
      : null;
  }

  /** Skips known numbers and rejected elements. A core satellite without a position is kept, without a point. */
  add(entries: readonly TleEntry[], group: SatelliteGroup, date: Date): void {
    const gmst = gstime(date);
    for (const entry of entries) {
      const noradId = tleNoradId(entry.line1);
      if (noradId === null || this.byId.has(noradId)) continue;
      const satrec = satelliteRecordOf(entry);
      const position = satrec && propagateWorldPosition(satrec, date, gmst, scratch);
      if (!satrec || (!position && group === 'dense')) continue;
      const style = pointStyleFor({ noradId, group });
      const point =
        position &&
        this.points.add({
          ...style,
          id: `${SATELLITE_PICK_PREFIX}${noradId}`,
          position,
          scaleByDistance: SCALE_BY_DISTANCE,
        });
      const satellite = { noradId, name: entry.name, satrec, group, launchYear: tleLineLaunchYear(entry.line1), point };
      this.byId.set(noradId, satellite);
      (group === 'dense' ? this.dense : this.core).push(satellite);
      if (point) this.count += 1;
    }
    this.#legend = null;
  }

  removeDense(): void {
    for (const { noradId, point } of this.dense) {
      this.points.remove(point!);
      this.byId.delete(noradId);
    }
    this.count -= this.dense.length;
    this.dense = [];
    this.#legend = null;
  }

  clear(): void {
    this.points.removeAll();
    this.byId.clear();
    this.core = [];
    this.dense = [];
    this.count = 0;
    this.#legend = null;
  }

  propagateCore(date: Date): void {
    const gmst = gstime(date);
    for (const satellite of this.core) move(satellite, date, gmst);
  }

  propagateDenseSlice(date: Date): void {
    const { dense } = this;
    const gmst = gstime(date);
    for (let left = Math.ceil(dense.length / DENSE_PROPAGATION_DIVISOR); left > 0; left--) {
      if (this.#denseCursor >= dense.length) this.#denseCursor = 0;
      move(dense[this.#denseCursor++]!, date, gmst);
    }
  }
}

function move({ satrec, point }: Satellite, date: Date, gmst: number): void {
  if (point && propagateWorldPosition(satrec, date, gmst, scratch)) point.position = scratch;
}
