import { Cartesian3, Ellipsoid } from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';
import { smoothstep } from '../../lib/smoothstep.ts';

const eye = new Cartesian3();
const sight = new Cartesian3();

/** 0 for a point seen against the Earth, 1 for one seen against the sky, and 0.5 at the limb. */
export function horizonVisibilityFactor(cameraPosition: Cartesian3, point: Cartesian3, bandRad = 0.019): number {
  // In this space the Earth is a sphere of radius 1.
  Ellipsoid.WGS84.transformPositionToScaledSpace(cameraPosition, eye);
  Cartesian3.subtract(Ellipsoid.WGS84.transformPositionToScaledSpace(point, sight), eye, sight);
  const distance = Cartesian3.magnitude(eye);
  const cosine = -Cartesian3.dot(eye, sight) / (distance * Cartesian3.magnitude(sight));
  if (!Number.isFinite(cosine)) return 0;
  const beyondLimb = Math.acos(clamp(cosine, -1, 1)) - Math.asin(Math.min(1, 1 / distance));
  if (!(bandRad > 0)) return beyondLimb > 0 ? 1 : 0;
  const share = clamp(beyondLimb / (2 * bandRad) + 0.5, 0, 1);
  return smoothstep(share);
}
