import { Cartesian3, Matrix4, Transforms } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { keepAboveGround } from './keepAboveGround.ts';
import { MAX_STEP_S, takeCamera } from './takeCamera.ts';

/** A thing that jumps from report to report is caught up with gently: most of the way in this time. */
const CATCH_UP_S = 0.6;
/** Too little to see; the camera comes to rest. */
const MIN_GAP_M = 0.5;
const MAX_DRIFT_M = 0.01;
const MAX_TURN = 1e-6;

/**
 * Lets the view move along with `position`, which changes in place, until anybody else moves the camera. The thing stays
 * where it is in the picture. `from` is where it was when the camera was aimed at it. Returns the end.
 */
export function moveAlong(
  viewer: GlobeViewer,
  position: Cartesian3,
  { from = position, now = () => performance.now() }: { from?: Cartesian3; now?: () => number } = {},
): () => void {
  const { camera, scene } = viewer;
  const target = from.clone();
  const frame = Transforms.eastNorthUpToFixedFrame(target);
  const toFrame = Matrix4.inverseTransformation(frame, new Matrix4());
  const offset = Matrix4.multiplyByPoint(toFrame, camera.positionWC, new Cartesian3());
  const ahead = Matrix4.multiplyByPointAsVector(toFrame, camera.directionWC, new Cartesian3());
  const up = Matrix4.multiplyByPointAsVector(toFrame, camera.upWC, new Cartesian3());
  const left = { position: camera.positionWC.clone(), direction: camera.directionWC.clone() };
  let lastMs = now();

  const isAsLeft = () =>
    Cartesian3.equalsEpsilon(camera.positionWC, left.position, 0, MAX_DRIFT_M) &&
    Cartesian3.equalsEpsilon(camera.directionWC, left.direction, 0, MAX_TURN);

  function follow(): void {
    if (!isAsLeft()) {
      stop();
      return;
    }
    const nowMs = now();
    const seconds = Math.min(MAX_STEP_S, (nowMs - lastMs) / 1000);
    lastMs = nowMs;
    if (Cartesian3.distance(target, position) < MIN_GAP_M) return;
    Cartesian3.lerp(target, position, 1 - Math.exp(-seconds / CATCH_UP_S), target);
    Transforms.eastNorthUpToFixedFrame(target, undefined, frame);
    camera.setView({
      destination: Matrix4.multiplyByPoint(frame, offset, new Cartesian3()),
      orientation: {
        direction: Matrix4.multiplyByPointAsVector(frame, ahead, new Cartesian3()),
        up: Matrix4.multiplyByPointAsVector(frame, up, new Cartesian3()),
      },
    });
    keepAboveGround(viewer);
    Cartesian3.clone(camera.positionWC, left.position);
    Cartesian3.clone(camera.directionWC, left.direction);
  }

  const lifetime = new Lifetime();
  const stop = () => lifetime.destroy();
  lifetime.add(takeCamera(viewer, stop));
  lifetime.add(listenToScene(scene.preRender, 'The view of a moving contact', follow));
  return stop;
}
