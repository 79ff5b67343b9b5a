import { Cartesian3, Matrix4 } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { prefersReducedMotion } from '../../lib/reducedMotion.ts';
import { getCameraStage, type MotionRunner, type MotionSpeed, startCameraMotion } from './cameraMotion.ts';
import { keepAboveGround } from './keepAboveGround.ts';
import { ROUTE_SPEEDS_MPS } from './routeCinema.ts';
import { advanceRouteFlight, createRouteFlight, type RouteFlight, routeProgress } from './routeFlight.ts';
import { probeMeshFloorM, type RouteFloorSources } from './routeFloor.ts';
import { measureRoute } from './routePath.ts';

const action = 'fly_route';

interface RouteWaypoint {
  /** Degrees. */
  readonly lat: number;
  readonly lon: number;
  /** Metres above the ellipsoid. */
  readonly height?: number | null;
}

/** What is drawn on the map; only routes can be flown. */
export interface RouteAnnotation {
  readonly type: string;
  readonly label?: string | null;
  readonly path?: readonly RouteWaypoint[] | null;
}

export interface FlyRouteParams {
  /** "slow", "normal" or "fast". */
  speed?: unknown;
  /** Part of a route's label; without it the newest route is flown. */
  label?: unknown;
}

export type FlyRouteResult =
  | {
      ok: true;
      action: typeof action;
      label: string | undefined;
      speed: MotionSpeed;
      distanceM: number;
      durationS: number;
      waypoints: number;
      motionId: number;
    }
  | { ok: false; action: typeof action; error: string };

/** Flies the camera low along a drawn route. `floorFn` and `warmFn` tell and fetch the ground's heights. */
export function flyRoute<Refusal = never>(
  annotations: readonly RouteAnnotation[],
  params: FlyRouteParams = {},
  floorFn?: RouteFloorSources['floorFn'],
  runner?: MotionRunner<FlyRouteResult, Refusal> | null,
  warmFn?: RouteFloorSources['warmFn'],
): FlyRouteResult | Refusal {
  const refuse = (error: string) => ({ ok: false, action, error }) as const;
  const speedWord = String(params.speed ?? '').toLowerCase();
  const speed = isSpeed(speedWord) ? speedWord : 'normal';

  const routes = annotations.filter(isRoute);
  if (routes.length === 0) {
    return refuse('No route is drawn — draw a route first (e.g. "route from A to B"), then fly it.');
  }
  const wanted = String(params.label ?? '').toLowerCase();
  const route = routes.findLast(({ label }) => (label ?? '').toLowerCase().includes(wanted));
  if (!route) {
    return refuse(`No route matches "${params.label}" — say fly the route without a name for the newest one.`);
  }
  if (!route.path.every(isWaypoint)) return refuse('The selected route has an invalid waypoint.');
  const path = measureRoute(route.path.map(({ lat, lon, height }) => Cartesian3.fromDegrees(lon, lat, height ?? 0)));
  if (!Number.isFinite(path.totalM) || path.totalM <= 0) {
    return refuse('The selected route has no flyable distance.');
  }
  const viewer = getCameraStage()?.viewer;
  if (!viewer) return refuse('The globe is not ready yet.');

  const start = (): FlyRouteResult => {
    const flight = createRouteFlight({
      path,
      speed,
      floorFn,
      warmFn,
      probeFn: (cells) => probeMeshFloorM(viewer.scene, cells),
      cameraHeightM: viewer.camera.positionCartographic.height,
      reducedMotion: prefersReducedMotion(),
    });
    const motionId = startCameraMotion(viewer, {
      kind: 'route',
      mode: 'continuous',
      speed,
      advance: (seconds) => flyOn(viewer, flight, seconds),
      getProgress: () => routeProgress(flight),
    });
    return {
      ok: true,
      action,
      label: route.label ?? undefined,
      speed,
      distanceM: Math.round(path.totalM),
      durationS: Math.round(flight.durationS),
      waypoints: path.pts.length,
      motionId,
    };
  };
  return runner ? runner(start) : start();
}

function flyOn(viewer: GlobeViewer, flight: RouteFlight, seconds: number): string | undefined {
  const pose = advanceRouteFlight(flight, seconds);
  if (pose.arming) return undefined;
  const { camera } = viewer;
  if (!Matrix4.equals(camera.transform, Matrix4.IDENTITY)) camera.lookAtTransform(Matrix4.IDENTITY);
  // Set as they are: headings would break down over a pole.
  Cartesian3.clone(pose.eye, camera.position);
  Cartesian3.clone(pose.direction, camera.direction);
  Cartesian3.clone(pose.up, camera.up);
  Cartesian3.cross(pose.direction, pose.up, camera.right);
  keepAboveGround(viewer);
  return pose.finished ? 'route-complete' : undefined;
}

function isRoute(annotation: RouteAnnotation): annotation is RouteAnnotation & { path: readonly RouteWaypoint[] } {
  return annotation.type === 'route' && Array.isArray(annotation.path) && annotation.path.length >= 2;
}

function isWaypoint({ lat, lon, height }: RouteWaypoint): boolean {
  const isPlace = Number.isFinite(lat) && Number.isFinite(lon) && Math.abs(lat) <= 90 && Math.abs(lon) <= 180;
  return isPlace && (height == null || Number.isFinite(height));
}

function isSpeed(word: string): word is MotionSpeed {
  return Object.hasOwn(ROUTE_SPEEDS_MPS, word);
}
