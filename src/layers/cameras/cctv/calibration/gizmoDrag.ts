import { Cartesian3, type Ray } from '@cesium/engine';
import { degrees } from '../../../../../contract/geo.ts';
import { type FrustumPositions, poseAxes } from '../model/frustum.ts';
import { type CctvCalibration, type CctvCamera, wrapHeadingDelta } from '../model/pose.ts';

/** A ray flatter than this meets a plane too far away to aim with. */
const GIZMO_MIN_RAY_PLANE_COS = 0.08;
const GIZMO_PARALLEL_EPSILON = 0.000001;

export type GizmoPart =
  | 'ring-heading'
  | 'ring-pitch'
  | 'move-east'
  | 'move-north'
  | 'move-up'
  | 'handle-range'
  | 'handle-fov-l'
  | 'handle-fov-r';

/** The calibration that the pointer's ray asks for; null where it says nothing. */
export type GizmoDrag = (ray: Ray) => Partial<CctvCalibration> | null;

/** Null when the part can't be dragged from this direction. */
export function startGizmoDrag(
  part: GizmoPart,
  camera: CctvCamera,
  { mount, capCenter }: FrustumPositions,
  rangeM: number,
  startRay: Ray,
): GizmoDrag | null {
  const { east, north, up, forward, right, view } = poseAxes(camera, mount);
  const { calibration: start, basePose } = camera;

  function drag(
    measure: (ray: Ray) => number | null,
    toPatch: (now: number, first: number) => Partial<CctvCalibration>,
  ) {
    const first = measure(startRay);
    if (first === null) return null;
    return (ray: Ray) => {
      const now = measure(ray);
      return now === null ? null : toPatch(now, first);
    };
  }
  const angle = (normal: Cartesian3, axisA: Cartesian3, axisB: Cartesian3) => (ray: Ray) => {
    const hit = offsetInPlane(ray, mount, normal);
    return hit && degrees(Math.atan2(Cartesian3.dot(hit, axisB), Cartesian3.dot(hit, axisA)));
  };
  const along = (axis: Cartesian3) => (ray: Ray) => closestAxisParam(ray, mount, axis);
  const sideways = (ray: Ray) => {
    const hit = offsetInPlane(ray, capCenter, view);
    return hit && Math.max(0.5, Math.abs(Cartesian3.dot(hit, right)));
  };

  switch (part) {
    case 'ring-heading':
      // Wrapped as a whole: a camera must be able to turn past the back of its base heading.
      return drag(angle(up, north, east), (now, first) => ({
        headingDeg: wrapHeadingDelta(start.headingDeg + now - first),
      }));
    case 'ring-pitch':
      return drag(angle(right, forward, up), (now, first) => ({
        pitchDeg: start.pitchDeg + wrapHeadingDelta(now - first),
      }));
    case 'move-east':
      return drag(along(east), (now, first) => ({ offsetEastM: start.offsetEastM + now - first }));
    case 'move-north':
      return drag(along(north), (now, first) => ({ offsetNorthM: start.offsetNorthM + now - first }));
    case 'move-up':
      return drag(along(up), (now, first) => ({ heightM: start.heightM + now - first }));
    case 'handle-range': {
      // Not along the view's axis: the cap is lifted above that, to stay clear of the ground.
      const toCap = addScaled(capCenter, mount, -1);
      const scalePerMetre = rangeM / basePose.rangeM / Cartesian3.magnitude(toCap);
      return drag(along(Cartesian3.normalize(toCap, toCap)), (now) => ({
        rangeScale: Math.max(0.01, now) * scalePerMetre,
      }));
    }
    default:
      return drag(sideways, (now) => ({ fovDeg: degrees(2 * Math.atan(now / rangeM)) - basePose.fovDeg }));
  }
}

export function addScaled(point: Cartesian3, axis: Cartesian3, scale: number): Cartesian3 {
  return new Cartesian3(point.x + axis.x * scale, point.y + axis.y * scale, point.z + axis.z * scale);
}

/** Where the ray meets the plane, from `centre`. */
function offsetInPlane({ origin, direction }: Ray, centre: Cartesian3, normal: Cartesian3): Cartesian3 | null {
  const from = addScaled(origin, centre, -1);
  const cosine = Cartesian3.dot(direction, normal);
  const distance = -Cartesian3.dot(from, normal) / cosine;
  return Math.abs(cosine) < GIZMO_MIN_RAY_PLANE_COS || distance < 0 ? null : addScaled(from, direction, distance);
}

/** How far along the axis the point lies that is nearest to the ray. */
function closestAxisParam({ origin, direction }: Ray, axisOrigin: Cartesian3, axis: Cartesian3): number | null {
  const cosine = Cartesian3.dot(direction, axis);
  const sineSquared = 1 - cosine * cosine;
  if (sineSquared < GIZMO_PARALLEL_EPSILON) return null;
  const from = addScaled(origin, axisOrigin, -1);
  return (Cartesian3.dot(axis, from) - cosine * Cartesian3.dot(direction, from)) / sineSquared;
}
