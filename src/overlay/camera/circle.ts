import { Cartesian3, Math as CesiumMath, HeadingPitchRange, Matrix4, Transforms } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { clamp } from '../../lib/clamp.ts';
import { keepAboveGround } from './keepAboveGround.ts';

/** Exactly straight down, the engine forgets the heading, and the view would not turn. */
const STEEPEST_PITCH = CesiumMath.toRadians(-89.99);
/** Nearer to straight down than this (as a share of the range), the picture's upper edge tells the heading. */
const OVERHEAD = 0.01;

const toTarget = new Matrix4();
const offset = new Cartesian3();
const ahead = new Cartesian3();

/** Looks at the target from where `view` says, in the target's own frame, but never from inside the ground. */
export function lookFromCircle(viewer: GlobeViewer, target: Cartesian3, view: HeadingPitchRange): void {
  view.pitch = Math.max(view.pitch, STEEPEST_PITCH);
  viewer.camera.lookAt(target, view);
  keepAboveGround(viewer);
}

/**
 * Where the camera stands as seen from the target. Headings are the target's: near a pole, or from far away, the
 * camera's own heading may point elsewhere, and the view would jump.
 */
export function viewFromCircle({ camera }: GlobeViewer, target: Cartesian3): HeadingPitchRange {
  Matrix4.inverseTransformation(Transforms.eastNorthUpToFixedFrame(target, undefined, toTarget), toTarget);
  Matrix4.multiplyByPoint(toTarget, camera.positionWC, offset);
  const range = Math.max(1, Cartesian3.magnitude(offset));
  if (Math.hypot(offset.x, offset.y) > OVERHEAD * range) Cartesian3.negate(offset, ahead);
  else Matrix4.multiplyByPointAsVector(toTarget, camera.upWC, ahead);
  return new HeadingPitchRange(
    CesiumMath.zeroToTwoPi(Math.atan2(ahead.x, ahead.y)),
    -Math.asin(clamp(offset.z / range, -1, 1)),
    range,
  );
}
