import { Cartesian3, Matrix4 } from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { adjustOrbitRange, interruptCameraMotion } from '../../../overlay/camera/cameraMotion.ts';
import { flyRoute } from '../../../overlay/camera/flyRoute.ts';
import { moveCamera } from '../../../overlay/camera/moveCamera.ts';
import { freeCamera } from '../../../overlay/camera/takeCamera.ts';
import { pickScreenCenter } from '../../../places/view/screenPicks.ts';
import { wordOf } from '../args.ts';
import { refusal, type ToolHandler } from '../toolContext.ts';
import { NAVIGATION_REFUSED, orderMove } from './navigation.ts';
import { stopAllTracking } from './tracking.ts';

const ORBIT_ZOOM_FACTORS = new Map(Object.entries({ little: 1.25, medium: 1.6, lot: 2.4 }));
/** Of the distance to the middle of the screen. */
const ZOOM_STEP_FRACTIONS = new Map(Object.entries({ little: 0.25, medium: 0.55, lot: 1 }));
/** The whole way in would end on the ground. */
const MAX_STEP_FRACTION = { in: 0.8, out: 1 };
const MIN_STEP_M = { in: 20, out: 50 };
const MIN_TARGET_DISTANCE_M = 25;
const MIN_MOVEMENT_M = 0.5;

export const adjustCameraZoom: ToolHandler = (args, { viewer, controls }) => {
  const direction = wordOf(args.direction);
  if (direction !== 'in' && direction !== 'out') throw new Error('adjust_camera_zoom direction must be "in" or "out"');

  const orbitAmount = wordOf(args.amount) || 'medium';
  const factor = ORBIT_ZOOM_FACTORS.get(orbitAmount) ?? 1.6;
  if (adjustOrbitRange(direction === 'out' ? factor : 1 / factor)) {
    return { ok: true, direction, amount: orbitAmount, orbitRadiusAdjusted: true };
  }

  const amount = wordOf(args.amount) || 'little';
  const fraction = ZOOM_STEP_FRACTIONS.get(amount);
  if (!fraction) throw new Error(`Unknown zoom amount: ${amount}`);
  // The cockpit would put the camera back in its next frame.
  if (controls.cockpitView.active) return refusal(NAVIGATION_REFUSED, { direction, amount });

  freeCamera();
  const { camera, scene } = viewer;
  const before = camera.positionWC.clone();
  const beforeHeightM = camera.positionCartographic.height;
  const { way, distanceM } = findTarget(viewer);
  const stepM = Math.max(MIN_STEP_M[direction], distanceM * Math.min(fraction, MAX_STEP_FRACTION[direction]));
  const { minimumZoomDistance, maximumZoomDistance } = scene.screenSpaceCameraController;
  const nearestM = Math.max(MIN_TARGET_DISTANCE_M, minimumZoomDistance);
  const roomM = direction === 'in' ? distanceM - nearestM : maximumZoomDistance - beforeHeightM;
  camera.cancelFlight();
  if (roomM <= 0) {
    const end = direction === 'in' ? 'minimum target' : 'maximum';
    return refusal(`Camera is already at the ${end} distance`, { direction, amount });
  }
  camera.move(way, direction === 'in' ? Math.min(stepM, roomM) : -Math.min(stepM, roomM));
  scene.requestRender();

  const movedM = Cartesian3.distance(before, camera.positionWC);
  const ok = movedM >= MIN_MOVEMENT_M;
  return {
    ok,
    direction,
    amount,
    movementRequestedM: Math.round(stepM),
    movementActualM: Math.round(movedM),
    beforeHeightM: Math.round(beforeHeightM),
    afterHeightM: Math.round(camera.positionCartographic.height),
    error: ok ? null : 'Cesium camera position did not change',
  };
};

/** In the camera's own frame. A contact that it follows is the origin there, often far in front of the ground. */
function findTarget(viewer: GlobeViewer): { way: Cartesian3; distanceM: number } {
  const { position, positionWC, positionCartographic, direction, transform } = viewer.camera;
  if (!Matrix4.equals(transform, Matrix4.IDENTITY)) {
    const distanceM = Cartesian3.magnitude(position);
    return { way: Cartesian3.divideByScalar(position, -distanceM, new Cartesian3()), distanceM };
  }
  const target = pickScreenCenter(viewer);
  const distanceM = target ? Cartesian3.distance(positionWC, target) : Math.max(100, positionCartographic.height);
  return { way: direction, distanceM };
}

export const zoomToGlobe: ToolHandler = async (_args, context) => {
  interruptCameraMotion('nav:zoom_to_globe');
  if (context.viewer.trackedEntity) stopAllTracking(context);
  return { ...(await context.controls.resetToGlobeView()) };
};

export const handleMoveCamera: ToolHandler = (args) =>
  moveCamera(args, (start, options) => orderMove('camera', start, options));

export const handleFlyRoute: ToolHandler = (args, context) => {
  const { annotations, floorServices } = context;
  return flyRoute(
    annotations?.list() ?? [],
    args,
    floorServices.cachedGroundFloor,
    (start, options) => orderMove('route', start, options),
    floorServices.warmGroundFloor,
  );
};
