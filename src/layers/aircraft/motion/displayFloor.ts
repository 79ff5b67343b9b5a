import { Cartesian3, Cartographic, Math as CesiumMath, Ellipsoid } from '@cesium/engine';
import type { FloorCell, GroundFloor } from '../../../app/ground/groundFloor.ts';
import { clamp } from '../../../lib/clamp.ts';
import { flatDistanceM } from '../../../lib/flatEarth.ts';

/** A floor serves so far from where it was found. */
const HELD_FLOOR_RADIUS_M = 1_000;
const NEIGHBOR_FLOOR_PROBE_MS = 500;
/** How an aircraft comes down to a lower floor. */
const SETTLE_TIME_MS = 360;
const MAX_SETTLE_STEP = 0.22;
const SETTLED_M = 0.02;
/** An aircraft that was in the air, or a 3D model, for so long finds its floor anew. */
const FLOOR_STATE_RETIRE_MS = 90_000;

export type FloorHeights = Pick<
  GroundFloor,
  'cachedGroundFloor' | 'neighborFloorM' | 'stickyFloorCell' | 'displayFloorHeightM'
>;

interface HeldFloor {
  readonly heightM: number;
  readonly cell: FloorCell;
  /** Guessed from the cells around, so it is looked for again. */
  readonly isGuess: boolean;
}

const place = new Cartographic();

/**
 * Keeps one taxiing aircraft above the ground. Heights are known by cells: where the next cell's is missing, the last
 * one serves, and a step down is taken gently.
 */
export class DisplayFloor {
  readonly #heights: FloorHeights;
  readonly #position = new Cartesian3(Number.NaN);
  readonly #lifted = new Cartesian3();
  #isLifted = false;
  #cell: FloorCell | null = null;
  #floorM: number | null = null;
  #held: HeldFloor | null = null;
  /** The aircraft stands on the held floor, not on its own cell's. */
  #usesHeld = false;
  #probedAtMs = Number.NEGATIVE_INFINITY;
  /** Between a higher and a lower floor. */
  #settlingM: number | null = null;
  #settledAtMs = 0;
  #retiredAtMs: number | null = null;

  constructor(heights: FloorHeights) {
    this.#heights = heights;
  }

  /** Lifts the position onto the ground if it lies below it. */
  lift(position: Cartesian3, nowMs: number): void {
    const hasMoved = !Cartesian3.equals(position, this.#position);
    if (hasMoved) {
      Cartographic.fromCartesian(position, Ellipsoid.WGS84, place);
      const [lat, lon] = [CesiumMath.toDegrees(place.latitude), CesiumMath.toDegrees(place.longitude)];
      this.#cell = this.#heights.stickyFloorCell(lat, lon, this.#cell);
    }
    if (this.#retiredAtMs !== null && nowMs - this.#retiredAtMs > FLOOR_STATE_RETIRE_MS) this.#held = null;
    this.#retiredAtMs = null;

    const floorM = this.#settle(this.#findFloor(this.#cell!, nowMs), nowMs);
    if (hasMoved || floorM !== this.#floorM) {
      if (!hasMoved) Cartographic.fromCartesian(position, Ellipsoid.WGS84, place);
      Cartesian3.clone(position, this.#position);
      this.#floorM = floorM;
      const heightM = this.#heights.displayFloorHeightM(place.height, floorM);
      this.#isLifted = heightM !== null;
      if (heightM !== null) {
        place.height = heightM;
        Cartographic.toCartesian(place, Ellipsoid.WGS84, this.#lifted);
      }
    }
    if (this.#isLifted) Cartesian3.clone(this.#lifted, position);
  }

  /** The aircraft flies, or a 3D model stands on the ground by itself. */
  retire(nowMs: number): void {
    if (this.#retiredAtMs !== null) return;
    this.#retiredAtMs = nowMs;
    this.#usesHeld = false;
    this.#settlingM = null;
    this.#position.x = Number.NaN;
    // Time has passed when it comes back, so even its own cell's floor is no more than a guess then.
    if (this.#held) this.#held = { ...this.#held, isGuess: true };
  }

  #findFloor(cell: FloorCell, nowMs: number): number | null {
    const wasAtM = this.#usesHeld ? (this.#held?.heightM ?? null) : null;
    const ownM = this.#heights.cachedGroundFloor(cell.lat, cell.lon);
    if (ownM !== null) {
      if (this.#held?.cell !== cell || this.#held.heightM !== ownM || this.#held.isGuess) {
        this.#held = { heightM: ownM, cell, isGuess: false };
      }
      this.#usesHeld = false;
    } else {
      this.#guessFloor(cell, nowMs);
      this.#usesHeld = this.#held !== null;
    }
    const floorM = ownM ?? this.#held?.heightM ?? null;
    if (this.#settlingM === null && wasAtM !== null && floorM !== null && floorM < wasAtM) {
      this.#settlingM = wasAtM;
      this.#settledAtMs = nowMs;
    }
    return floorM;
  }

  #guessFloor(cell: FloorCell, nowMs: number): void {
    const held = this.#held;
    if (held && flatDistanceM(cell.lat, cell.lon, held.cell.lat, held.cell.lon) > HELD_FLOOR_RADIUS_M) {
      this.#held = null;
    }
    const needsProbe = !this.#held || this.#held.isGuess;
    if (!needsProbe || nowMs - this.#probedAtMs < NEIGHBOR_FLOOR_PROBE_MS) return;
    this.#probedAtMs = nowMs;
    const heightM = this.#heights.neighborFloorM(cell);
    if (heightM !== null) this.#held = { heightM, cell, isGuess: true };
  }

  #settle(floorM: number | null, nowMs: number): number | null {
    if (this.#settlingM === null) return floorM;
    if (floorM === null || floorM >= this.#settlingM) {
      this.#settlingM = null;
      return floorM;
    }
    const share = 1 - Math.exp(-(nowMs - this.#settledAtMs) / SETTLE_TIME_MS);
    this.#settlingM += (floorM - this.#settlingM) * clamp(share, 0, MAX_SETTLE_STEP);
    this.#settledAtMs = nowMs;
    if (this.#settlingM - floorM < SETTLED_M) {
      this.#settlingM = null;
      return floorM;
    }
    return this.#settlingM;
  }
}
