import { Cartesian3, Matrix4 } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { lookFromCircle, viewFromCircle } from './circle.ts';
import { MAX_STEP_S, takeCamera } from './takeCamera.ts';

/** A thing that jumps from report to report is caught up with gently: most of the way in this time. */
const CATCH_UP_S = 0.6;
/** Too little to see; the camera comes to rest. */
const MIN_GAP_M = 0.5;
const MAX_DRIFT_M = 0.01;
const MAX_TURN = 1e-6;

/**
 * Lets the view move along with `position`, which changes in place, until anybody else moves the camera. At the start
 * the camera looks at `from`, where the thing was before. Returns the end.
 */
export function moveAlong(
  viewer: GlobeViewer,
  position: Cartesian3,
  { from = position, now = () => performance.now() }: { from?: Cartesian3; now?: () => number } = {},
): () => void {
  const { camera, scene } = viewer;
  const target = from.clone();
  const view = viewFromCircle(viewer, target);
  const eye = camera.positionWC.clone();
  const direction = camera.directionWC.clone();
  let lastMs = now();

  function follow(): void {
    const isUntouched =
      Cartesian3.equalsEpsilon(camera.positionWC, eye, 0, MAX_DRIFT_M) &&
      Cartesian3.equalsEpsilon(camera.directionWC, direction, 0, MAX_TURN);
    if (!isUntouched) {
      stop();
      return;
    }
    const nowMs = now();
    const seconds = Math.min(MAX_STEP_S, (nowMs - lastMs) / 1000);
    lastMs = nowMs;
    if (Cartesian3.distance(target, position) < MIN_GAP_M) return;
    Cartesian3.lerp(target, position, 1 - Math.exp(-seconds / CATCH_UP_S), target);
    lookFromCircle(viewer, target, view);
    camera.lookAtTransform(Matrix4.IDENTITY);
    Cartesian3.clone(camera.positionWC, eye);
    Cartesian3.clone(camera.directionWC, direction);
  }

  const lifetime = new Lifetime();
  const stop = () => lifetime.destroy();
  lifetime.add(takeCamera(viewer, stop));
  lifetime.add(listenToScene(scene.preRender, 'The view of a moving contact', follow));
  return stop;
}
