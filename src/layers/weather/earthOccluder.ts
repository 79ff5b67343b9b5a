import { BoundingSphere, Cartesian3, Ellipsoid, Occluder } from '@cesium/engine';

/** Tells which bounding spheres lie wholly behind the Earth. Set its `cameraPosition` before asking. */
export function createEarthOccluder(): Occluder {
  return new Occluder(new BoundingSphere(Cartesian3.ZERO, Ellipsoid.WGS84.minimumRadius), Cartesian3.UNIT_X);
}
