import { Cartesian3, PerspectiveFrustum, type Scene } from '@cesium/engine';

/** A ball that lies inside the Earth everywhere, also at the poles and below the lowest land. */
const INNER_RADIUS_M = 6_350_000;

interface SkyPart {
  update?(...args: unknown[]): unknown;
}

/**
 * The engine draws the air, a shell of 130,000 triangles, in every frame, also where the globe then covers all of it.
 * Without a graphics card that is two thirds of a frame. And before its first frame it loads the stars, which holds up
 * the first map. Here the sky is left out while none of it is in view.
 */
export function skipHiddenSky(scene: Scene): void {
  for (const part of [scene.skyAtmosphere, scene.skyBox, scene.sun, scene.moon] as (SkyPart | undefined)[]) {
    const update = part?.update?.bind(part);
    if (!part || !update) continue;
    // 3D tiles have gaps while they load, so only the globe is sure to cover the sky.
    part.update = (...args) => (scene.globe.show && seesOnlyGround(scene.camera) ? undefined : update(...args));
  }
}

/** Whether the Earth fills all four corners of the view, and so all that lies between them. */
function seesOnlyGround({ frustum, positionWC, directionWC: ahead, rightWC: right, upWC: up }: Scene['camera']) {
  if (!(frustum instanceof PerspectiveFrustum)) return false;
  const toHorizonM = Math.sqrt(Cartesian3.magnitudeSquared(positionWC) - INNER_RADIUS_M ** 2);
  const halfHeight = Math.tan(frustum.fovy! / 2);
  const halfWidth = halfHeight * frustum.aspectRatio!;
  // Of the ray to the corner that points farthest away from the Earth's centre.
  const downwardM =
    -Cartesian3.dot(positionWC, ahead) -
    halfWidth * Math.abs(Cartesian3.dot(positionWC, right)) -
    halfHeight * Math.abs(Cartesian3.dot(positionWC, up));
  return downwardM / Math.hypot(1, halfWidth, halfHeight) > toHorizonM;
}
