import { Cartesian2, Cartesian3, Math as CesiumMath, SceneTransforms } from '@cesium/engine';
import { radians } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { localAxes } from '../../engine/localAxes.ts';
import { clamp } from '../../lib/clamp.ts';

/** How sprites that point somewhere are turned on the screen. Rotations are in radians, against the clock from up. */

type Scene = GlobeViewer['scene'];

/** Where the camera is, and how it is turned. */
export type ViewAxes = Readonly<Pick<Scene['camera'], 'positionWC' | 'directionWC' | 'upWC' | 'rightWC'>>;

/** Flying almost straight towards the camera or away from it, a thing points nowhere on the screen. */
const MIN_SIDEWAYS = 2.5e-4;
const PROBE_M = 30;
/** The probe's length on the screen from which on it can be trusted alone, and up to which not at all. */
const TRUSTED_PX = 3;
const NOISE_PX = 0.5;

const east = new Cartesian3();
const north = new Cartesian3();
const ahead = new Cartesian3();
const toThing = new Cartesian3();
const probe = new Cartesian3();
const windowFrom = new Cartesian2();
const windowTo = new Cartesian2();

/** The rotation of a sprite whose picture points up, so that it points along its course; the fallback when it can't. */
export function screenRotationForCourse(
  { camera }: { readonly camera: ViewAxes },
  position: Cartesian3 | null | undefined,
  courseDeg: number,
  fallback: number,
): number {
  if (!camera.rightWC || !camera.upWC || !position) return fallback;
  return screenRotationTowards(camera, position, directionOfCourse(position, courseDeg, ahead), fallback);
}

/** Where a course leads, as a vector of length 1: it stays nearly the same while the camera moves. */
export function directionOfCourse(position: Cartesian3, courseDeg: number, result: Cartesian3): Cartesian3 {
  localAxes(position, east, north);
  const course = radians(courseDeg);
  Cartesian3.multiplyByScalar(east, Math.sin(course), east);
  Cartesian3.multiplyByScalar(north, Math.cos(course), north);
  return Cartesian3.add(east, north, result);
}

export function screenRotationTowards(
  { rightWC, upWC, directionWC, positionWC }: ViewAxes,
  position: Cartesian3,
  direction: Cartesian3,
  fallback: number,
): number {
  let right = Cartesian3.dot(direction, rightWC);
  let up = Cartesian3.dot(direction, upWC);
  // What flies away from the camera moves towards the middle of the picture.
  Cartesian3.subtract(position, positionWC, toThing);
  const depth = Cartesian3.dot(toThing, directionWC);
  if (depth > 0) {
    const away = Cartesian3.dot(direction, directionWC) / depth;
    right -= Cartesian3.dot(toThing, rightWC) * away;
    up -= Cartesian3.dot(toThing, upWC) * away;
  }
  return right * right + up * up < MIN_SIDEWAYS ** 2 ? fallback : Math.atan2(-right, up);
}

/** The same, read off the screen where the thing is near enough: exact also at the edge of a wide view. */
export function projectedHeadingAngle(
  scene: Scene,
  position: Cartesian3 | null | undefined,
  courseDeg: number | null | undefined,
  fallback: number,
): number {
  if (!scene?.camera || !position || typeof courseDeg !== 'number' || !Number.isFinite(courseDeg)) return fallback;
  const fromCamera = screenRotationForCourse(scene, position, courseDeg, Number.NaN);
  localAxes(position, east, north);
  Cartesian3.multiplyByScalar(east, PROBE_M * Math.sin(radians(courseDeg)), east);
  Cartesian3.multiplyByScalar(north, PROBE_M * Math.cos(radians(courseDeg)), north);
  Cartesian3.add(position, Cartesian3.add(east, north, probe), probe);
  const from = SceneTransforms.worldToWindowCoordinates(scene, position, windowFrom);
  const to = SceneTransforms.worldToWindowCoordinates(scene, probe, windowTo);
  if (!from || !to) return Number.isFinite(fromCamera) ? fromCamera : fallback;
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const lengthPx = Math.hypot(dx, dy);
  const onScreen = Math.atan2(-dx, -dy);
  if (lengthPx >= TRUSTED_PX || !Number.isFinite(fromCamera)) return onScreen;
  const trust = clamp((lengthPx - NOISE_PX) / (TRUSTED_PX - NOISE_PX), 0, 1);
  return fromCamera + CesiumMath.negativePiToPi(onScreen - fromCamera) * trust;
}

/** Keeps the previous rotation while the next hardly differs, so that a sprite doesn't tremble. */
export function holdRotationWithinDeadband(
  previous: number | null | undefined,
  next: number,
  deadbandRad = radians(0.5),
): number | null {
  if (!Number.isFinite(next)) return previous ?? null;
  if (typeof previous !== 'number' || !Number.isFinite(previous)) return next;
  return Math.abs(CesiumMath.negativePiToPi(next - previous)) < deadbandRad ? previous : next;
}
