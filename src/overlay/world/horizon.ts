import { type Cartesian3, Ellipsoid } from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';

export type Point = Pick<Cartesian3, 'x' | 'y' | 'z'>;

/** Much dry land lies below the ellipsoid; there a camera near the ground would otherwise look from inside the Earth. */
const LOWEST_LAND_M = 500;
const SCALE_X = 1 / (Ellipsoid.WGS84.radii.x - LOWEST_LAND_M);
const SCALE_Y = 1 / (Ellipsoid.WGS84.radii.y - LOWEST_LAND_M);
const SCALE_Z = 1 / (Ellipsoid.WGS84.radii.z - LOWEST_LAND_M);

/** Things on the ground fade in across the last twentieth of the way to the horizon. */
const GROUND_FADE = 0.05;
/** Things in the sky fade in across so much height above the horizon, in Earth radii. */
const SKY_FADE = 0.01;

/** The Earth as an obstacle to sight. Measures in a space in which it is a sphere of radius 1. */
export class Horizon {
  // They start as fractions, or the browser would store them as whole numbers first.
  #x = 2.5;
  #y = 0.5;
  #z = 0.5;
  /** Squared distance from the camera to the horizon. */
  #reach = 5.75;
  #fade = 1.5;

  setCamera({ x, y, z }: Point): void {
    this.#x = x * SCALE_X;
    this.#y = y * SCALE_Y;
    this.#z = z * SCALE_Z;
    const squared = this.#x * this.#x + this.#y * this.#y + this.#z * this.#z;
    this.#reach = Math.max(0, squared - 1);
    this.#fade = Math.max(Number.EPSILON, (Math.sqrt(squared) - 1) * GROUND_FADE);
  }

  isPointVisible(point: Point): boolean {
    return this.clearance(point) > 0;
  }

  /** 0 behind the Earth, 1 well above the horizon, and between them at its edge. */
  clearance({ x, y, z }: Point): number {
    const dx = x * SCALE_X - this.#x;
    const dy = y * SCALE_Y - this.#y;
    const dz = z * SCALE_Z - this.#z;
    /** How far the point lies towards the Earth's centre, seen from the camera. The horizon lies at `reach`. */
    const depth = -(dx * this.#x + dy * this.#y + dz * this.#z);
    const before = (this.#reach - depth) / this.#fade;
    if (before >= 1) return 1;
    /** The least distance of the line of sight from the Earth's centre, squared. */
    const nearest = this.#reach + 1 - (depth * depth) / (dx * dx + dy * dy + dz * dz);
    return clamp(Math.max(before, (nearest - 1) / (2 * SKY_FADE)), 0, 1);
  }
}
