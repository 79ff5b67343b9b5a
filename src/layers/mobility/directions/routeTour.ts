import type { RouteStep } from '../../../../contract/places.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import {
  getActiveCameraMotion,
  initCameraVerbs,
  interruptCameraMotionIfActive,
} from '../../../overlay/camera/cameraMotion.ts';
import { flyRoute } from '../../../overlay/camera/flyRoute.ts';
import type { RouteRecord } from './routeSource.ts';

const ROUTE_FLY_POLL_MS = 250;

export interface RouteTourOptions extends Pick<LayerServices, 'surface' | 'navigation'> {
  /** Hears of the step that the camera has reached, and null at the end. */
  onStep(step: number | null): void;
}

/** Flies the camera along a route. Returns a function that stops the flight, or null when it was refused. */
export function flyDirectionsRoute(
  viewer: GlobeViewer,
  { geometry, steps }: RouteRecord,
  { surface: { groundFloor }, navigation, onStep }: RouteTourOptions,
): ((reason: string) => void) | null {
  initCameraVerbs(viewer);
  const result = flyRoute(
    [{ type: 'route', label: 'Directions', path: geometry.map(([lon, lat]) => ({ lon, lat, height: 0 })) }],
    { speed: 'normal' },
    groundFloor.cachedGroundFloor,
    (start) => navigation.order('route', start),
    groundFloor.warmGroundFloor,
  );
  if (result === false || !result.ok) {
    console.warn('[Data:Directions] fly refused:', result ? result.error : 'the camera is not free');
    return null;
  }
  const poll = setInterval(() => {
    const motion = getActiveCameraMotion();
    if (motion?.motionId === result.motionId) onStep(stepAtDistance(steps, motion.traveledM ?? 0));
    else stop('ended');
  }, ROUTE_FLY_POLL_MS);
  const stop = (reason: string) => {
    clearInterval(poll);
    interruptCameraMotionIfActive(result.motionId, reason);
    onStep(null);
  };
  onStep(0);
  return stop;
}

function stepAtDistance(steps: readonly RouteStep[], travelledM: number): number {
  let endM = 0;
  for (const [index, { distanceM }] of steps.entries()) {
    endM += distanceM;
    if (endM > travelledM) return index;
  }
  return Math.max(0, steps.length - 1);
}
