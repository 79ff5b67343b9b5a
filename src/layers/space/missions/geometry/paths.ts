/*
 * Vector arithmetic, sampling by distance and ground-following lines for paths around the Earth.
 * Sampling and length share a table of running distances, worked out once for each path array. The
 * surface functions join positions along a geodesic and blend the height between them.
 */
import { Cartesian3, Cartographic, Ellipsoid, EllipsoidGeodesic, Math as EngineMath } from '@cesium/engine';
import { clamp } from '../../../../lib/clamp.ts';
import { smoothstep } from '../../../../lib/smoothstep.ts';

/** Earth-fixed positions. Never changed once it has been sampled. */
export type Path = readonly Cartesian3[];

export const EQUATOR_RADIUS_M = Ellipsoid.WGS84.maximumRadius;
const SURFACE_STEP_M = 75_000;

/**
 * Keyed by the array itself, so a path changed after its first use would still be measured by its
 * old distances. An entry can go once its path is no longer held.
 */
const distances = new WeakMap<Path, Float64Array>();

export const unit = (vector: Cartesian3) => Cartesian3.normalize(vector, new Cartesian3());
export const cross = (a: Cartesian3, b: Cartesian3) => Cartesian3.cross(a, b, new Cartesian3());
export const difference = (a: Cartesian3, b: Cartesian3) => Cartesian3.subtract(a, b, new Cartesian3());
export const heightOf = (position: Cartesian3) => Cartographic.fromCartesian(position).height;

export function weightedSum(...terms: (readonly [Cartesian3, number])[]): Cartesian3 {
  const sum = new Cartesian3();
  for (const [{ x, y, z }, weight] of terms) {
    Cartesian3.fromElements(sum.x + x * weight, sum.y + y * weight, sum.z + z * weight, sum);
  }
  return sum;
}

export function atHeight(position: Cartesian3, heightM: number): Cartesian3 {
  const { longitude, latitude } = Cartographic.fromCartesian(position);
  return Cartesian3.fromRadians(longitude, latitude, heightM);
}

/**
 * The path needs at least one point; a single point has length 0.
 */
export function pathLengthM(path: Path): number {
  return distancesAlong(path).at(-1)!;
}

/** The point at a share of the path's length. */
export function samplePath(path: Path, fraction: number, result = new Cartesian3()): Cartesian3 {
  const along = distancesAlong(path);
  // Covers a single point, or points that all coincide, where there is no stretch to search.
  if (along.at(-1) === 0) return path[0]!.clone(result);
  const target = clamp(fraction, 0, 1) * along.at(-1)!;
  // Finds the first point at or beyond the target; it starts at 1 because each stretch runs from
  // `low - 1` to `low`. With distances 0, 10, 30 and a share of 0.5, the target is 15, `low` ends
  // at 2, and the point lies (15 - 10) / 20 = 0.25 along that stretch.
  let [low, high] = [1, path.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (along[middle]! >= target) high = middle;
    else low = middle + 1;
  }
  const span = along[low]! - along[low - 1]!;
  // Two equal points at the start give a span of 0, which mustn't be divided by.
  return Cartesian3.lerp(path[low - 1]!, path[low]!, span > 0 ? (target - along[low - 1]!) / span : 0, result);
}

function distancesAlong(path: Path): Float64Array {
  let along = distances.get(path);
  if (!along) {
    along = new Float64Array(path.length);
    for (let i = 1; i < path.length; i++) along[i] = along[i - 1]! + Cartesian3.distance(path[i - 1]!, path[i]!);
    distances.set(path, along);
  }
  return along;
}

/** The shortest way over the ground between the places below two positions. */
export function geodesicBetween(from: Cartesian3, to: Cartesian3): EllipsoidGeodesic {
  const end = Cartographic.fromCartesian(to);
  // The engine finds no way between opposite points of the globe, so the end is moved a little.
  if (Cartesian3.angleBetween(from, to) > Math.PI - 0.025) end.latitude += end.latitude > 0 ? -0.06 : 0.06;
  return new EllipsoidGeodesic(Cartographic.fromCartesian(from), end);
}

/** Follows the Earth's curve, where a straight line would cut through the ground. */
export function surfaceSafeSegment(from: Cartesian3, to: Cartesian3): Cartesian3[] {
  const geodesic = geodesicBetween(from, to);
  // 1,000 km give 14 steps. Beyond 256 × 75 km = 19,200 km the steps grow longer instead of more
  // numerous.
  const steps = clamp(Math.ceil(geodesic.surfaceDistance / SURFACE_STEP_M), 2, 256);
  const [fromM, toM] = [heightOf(from), heightOf(to)];
  const between = Array.from({ length: steps - 1 }, (_, i) => {
    const t = (i + 1) / steps;
    const { longitude, latitude } = geodesic.interpolateUsingFraction(t);
    return Cartesian3.fromRadians(longitude, latitude, EngineMath.lerp(fromM, toM, smoothstep(t)));
  });
  // The given ends are kept as they are, not recomputed, so neighbouring segments meet exactly.
  return [from, ...between, to];
}

export function surfaceSafePath(points: Path): Cartesian3[] {
  // Each segment begins with the point that ended the one before, so `slice(1)` keeps it from
  // appearing twice.
  return points.flatMap((point, i) => (i === 0 ? [point] : surfaceSafeSegment(points[i - 1]!, point).slice(1)));
}
