import { Cartesian3, Ellipsoid } from '@cesium/engine';
import { clamp } from '../../../../lib/clamp.ts';
import { EQUATOR_RADIUS_M } from '../geometry/paths.ts';

const HORIZON_MARGIN = 0.012;

const eye = new Cartesian3();
const sight = new Cartesian3();

/** Whether the line of sight passes through the ellipsoid. */
export function isBehindEarth(camera: Cartesian3, position: Cartesian3): boolean {
  Ellipsoid.WGS84.transformPositionToScaledSpace(camera, eye);
  Cartesian3.subtract(Ellipsoid.WGS84.transformPositionToScaledSpace(position, sight), eye, sight);
  const nearest = clamp(-Cartesian3.dot(eye, sight) / Cartesian3.magnitudeSquared(sight), 0, 1);
  if (!(nearest > 0 && nearest < 1)) return false;
  return (
    Cartesian3.magnitudeSquared(Cartesian3.add(eye, Cartesian3.multiplyByScalar(sight, nearest, sight), sight)) < 1
  );
}

/** Whether a place on the ground lies clearly on the camera's side of the horizon. */
export function missionAnchorHorizonVisible(camera: Cartesian3, anchor: Cartesian3): boolean {
  const distanceM = Cartesian3.magnitude(camera);
  const horizon = EQUATOR_RADIUS_M / distanceM;
  // From below 150 km the margin would hide the very pad that the camera looks at.
  if (horizon + 2 * HORIZON_MARGIN > 1) return !isBehindEarth(camera, anchor);
  return Cartesian3.dot(camera, anchor) / (distanceM * Cartesian3.magnitude(anchor)) > horizon + HORIZON_MARGIN;
}
