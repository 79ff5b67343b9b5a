import { Cartesian3, type JulianDate, Matrix4, Transforms } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { keepFromPanels } from '../camera/freeView.ts';
import { cachedTrackedDisplayPosition, type TrackedEntity } from './trackedEntity.ts';

/**
 * Frames the contact that a layer tracks, and keeps the camera from coming too close or passing through it. Moving the
 * camera along with the contact is the engine's work.
 */

const TRACKED_CAMERA_MIN_RANGE_M = 150;
/** A contact may still be waiting for its first position. */
export const TRACKED_CAMERA_MAX_WAIT_FRAMES = 120;

type Camera = GlobeViewer['camera'];
type CameraController = GlobeViewer['scene']['screenSpaceCameraController'];

/** Metres east, north and up of the entity, or a property that gives them. */
export type TrackedCameraOffset =
  Cartesian3 | { getValue(time?: JulianDate, result?: Cartesian3): Cartesian3 | undefined };

/**
 * Call it once the entity is the viewer's tracked entity. Returns a function that ends it, which may be called again.
 */
export function applyTrackedCameraFrame(
  viewer: GlobeViewer | null | undefined,
  entity: TrackedEntity | null | undefined,
  offset: TrackedCameraOffset | null | undefined,
): (() => void) | undefined {
  if (!viewer || !entity || !offset) return undefined;
  const { scene, camera, clock } = viewer;
  const releaseZoom = guardZoom(scene.screenSpaceCameraController);
  const position = new Cartesian3();
  const lastLocal = new Cartesian3();
  const frame = new Matrix4();
  let framed = false;
  let frames = 0;

  /** False ends the tracking. */
  const frameEntity = (): boolean => {
    frames += 1;
    if (!trackedDisplayPositionForCamera(entity, clock.currentTime, position)) {
      return frames < TRACKED_CAMERA_MAX_WAIT_FRAMES;
    }
    const from = 'getValue' in offset ? offset.getValue(clock.currentTime) : offset;
    if (!from || !(Cartesian3.magnitudeSquared(from) >= 1e-12)) return false;
    camera.lookAtTransform(Transforms.eastNorthUpToFixedFrame(position, undefined, frame), from);
    framed = true;
    return true;
  };

  const keepRange = () => {
    // Whoever took the camera out of the entity's frame moves it in the world's.
    if (Matrix4.equals(camera.transform, Matrix4.IDENTITY)) return;
    if (clampTrackedCameraPosition(camera, lastLocal)) {
      camera.lookAtTransform(camera.transform, Cartesian3.clone(camera.position, position));
    }
  };

  const keepInSight = keepFromPanels(viewer);
  const removeListener = listenToScene(scene.preUpdate, 'tracked camera', () => {
    if (viewer.isDestroyed() || viewer.trackedEntity !== entity) return stop();
    if (framed) keepRange();
    else if (!frameEntity()) return stop();
    if (framed) keepInSight();
    if (framed) Cartesian3.clone(camera.position, lastLocal);
  });
  let stopped = false;
  const stop = () => {
    if (stopped) return;
    stopped = true;
    removeListener();
    releaseZoom();
  };
  return stop;
}

/**
 * Holds the camera off the entity, which stands at the origin of the camera's own frame. True when the camera was moved.
 */
export function clampTrackedCameraPosition(
  { position, direction }: Pick<Camera, 'position' | 'direction'>,
  previousLocalPosition: Cartesian3,
  minimumRangeM = TRACKED_CAMERA_MIN_RANGE_M,
): boolean {
  const ahead = -Cartesian3.dot(position, direction);
  // A quick turn round the entity ends on the other side, too, but still looks at it.
  const passedThrough = ahead <= 0 && Cartesian3.dot(position, previousLocalPosition) <= 0;
  if (passedThrough && Cartesian3.magnitudeSquared(previousLocalPosition) > 0) {
    Cartesian3.normalize(previousLocalPosition, position);
    Cartesian3.multiplyByScalar(position, minimumRangeM, position);
    return true;
  }
  if (ahead >= minimumRangeM && Cartesian3.magnitude(position) >= minimumRangeM) return false;
  Cartesian3.multiplyByScalar(direction, -minimumRangeM, position);
  return true;
}

/** Where the layer shows the entity, else where the engine has it. */
function trackedDisplayPositionForCamera(
  entity: TrackedEntity,
  time: JulianDate,
  result: Cartesian3,
): Cartesian3 | undefined {
  if (typeof entity.zlmDisplayPosition === 'function') {
    const shown = cachedTrackedDisplayPosition(entity);
    return shown ? Cartesian3.clone(shown, result) : undefined;
  }
  const place = entity.position?.getValue(time, result);
  return place && Number.isFinite(place.x + place.y + place.z) ? Cartesian3.clone(place, result) : undefined;
}

export interface ModelScaleCap {
  baseScale: number;
  /** Of the unscaled model. */
  nativeRadiusM: number;
  rangeM: number;
  viewportHeightPx: number;
  /** The camera's vertical field of view. */
  fovyRad: number;
  maximumPixelSize: number;
}

/** The scale at which a tracked 3D model is no larger on the screen than allowed. */
export function trackedModelScaleForPixelCap({
  baseScale,
  nativeRadiusM,
  rangeM,
  viewportHeightPx,
  fovyRad,
  maximumPixelSize,
}: ModelScaleCap): number {
  const given = [baseScale, nativeRadiusM, rangeM, viewportHeightPx, fovyRad, maximumPixelSize];
  if (!given.every((value) => Number.isFinite(value) && value > 0)) return baseScale;
  const focalLengthPx = viewportHeightPx / (2 * Math.tan(fovyRad / 2));
  const sizePx = (2 * nativeRadiusM * baseScale * focalLengthPx) / rangeM;
  return sizePx <= maximumPixelSize ? baseScale : (baseScale * maximumPixelSize) / sizePx;
}

interface ZoomGuard {
  readonly inertia: number;
  readonly minimumDistance: number;
  holders: number;
}

const zoomGuards = new WeakMap<CameraController, ZoomGuard>();

/** Without inertia a zoom stops at the entity. The last release restores what was set before the first guard. */
function guardZoom(controller: CameraController): () => void {
  const { inertiaZoom: inertia, minimumZoomDistance: minimumDistance } = controller;
  const guard = zoomGuards.get(controller) ?? { inertia, minimumDistance, holders: 0 };
  zoomGuards.set(controller, guard);
  guard.holders += 1;
  controller.inertiaZoom = 0;
  controller.minimumZoomDistance = Math.max(guard.minimumDistance, TRACKED_CAMERA_MIN_RANGE_M);
  return () => {
    guard.holders -= 1;
    if (guard.holders > 0) return;
    controller.inertiaZoom = guard.inertia;
    controller.minimumZoomDistance = guard.minimumDistance;
    zoomGuards.delete(controller);
  };
}

/** What layers are handed. */
export const trackedCamera = Object.freeze({
  applyTrackedCameraFrame,
  trackedModelScaleForPixelCap,
});

export type TrackedCamera = typeof trackedCamera;
