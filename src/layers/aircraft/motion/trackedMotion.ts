import { Cartesian3, type PerspectiveFrustum } from '@cesium/engine';
import { frameNumberOf } from '../../../engine/frames.ts';
import { clamp } from '../../../lib/clamp.ts';
import { trackedModelScaleForPixelCap } from '../../../overlay/selection/trackedCamera.ts';
import { clearFocusTarget, publishFocusTargetFromCachedPosition } from '../../../overlay/sprites/focusTarget.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import { type FleetState, trackedAircraft } from '../fleet/fleetState.ts';
import type { FleetMotion } from './fleetMotion.ts';

const MAX_STEP_S = 0.25;
const FOCUS_SIZE_PX = 28;
/** From the middle of an icon to the aircraft's tail, as a share of the icon's size. */
const ICON_TAIL = 0.4;
const MODEL_MIN_SIZE_PX = 40;
const MODEL_MAX_SIZE_PX = 200;

/** The 3D model of the tracked aircraft, while it is what the user sees. */
export interface TrackedModelView {
  readonly baseScale: number;
  /** Unscaled. */
  readonly nativeRadiusM: number;
  /** As drawn. */
  readonly radiusM: number;
  /** Earth-fixed. */
  readonly center: Cartesian3;
  readonly visualCenter: Cartesian3;
  /** Where the trail ends. */
  readonly trailAnchor: Cartesian3;
}

export interface TrackedMotionOptions {
  state: FleetState;
  motion: FleetMotion;
  /** Null while an icon shows the aircraft. */
  getModelView: () => TrackedModelView | null;
  /** Where a model is that flies there; null while it stands on unknown ground. */
  standingPlace: (aircraft: Aircraft, path: Cartesian3) => Cartesian3 | null;
  /** How large the tracked icon is on the screen at a distance. */
  iconSizePx: (distanceM: number) => number;
}

export type TrackedMotion = ReturnType<typeof createTrackedMotion>;

/**
 * Where the tracked aircraft is in this frame, worked out once for camera, icon, model, trail and card. It is also what
 * other icons give way to.
 */
export function createTrackedMotion({ state, motion, getModelView, standingPlace, iconSizePx }: TrackedMotionOptions) {
  const { rules } = state;
  /** Where the aircraft flies, and where it is shown. */
  const path = new Cartesian3();
  const position = new Cartesian3();
  /** Whose position it is; null when there is none. */
  let cachedId: string | null = null;
  let cachedFrame = -1;
  let turnedAtMs: number | null = null;

  function focusSizePx({ scene, camera }: { scene: Scene; camera: Scene['camera'] }): number {
    const distanceM = Cartesian3.distance(camera.positionWC, position);
    const model = getModelView();
    if (!model) return iconSizePx(distanceM) || FOCUS_SIZE_PX;
    const fovyRad = (camera.frustum as PerspectiveFrustum).fovy ?? 1;
    const viewportHeightPx = scene.canvas.clientHeight;
    const { baseScale, nativeRadiusM } = model;
    const scale = trackedModelScaleForPixelCap({
      baseScale,
      nativeRadiusM,
      rangeM: distanceM,
      viewportHeightPx,
      fovyRad,
      maximumPixelSize: MODEL_MAX_SIZE_PX,
    });
    const sizePx = (nativeRadiusM * scale * viewportHeightPx) / (Math.tan(fovyRad / 2) * distanceM);
    return clamp(sizePx, MODEL_MIN_SIZE_PX, MODEL_MAX_SIZE_PX) || FOCUS_SIZE_PX;
  }

  function trackedDisplayPosition(): Cartesian3 | null {
    const aircraft = trackedAircraft(state);
    const scene = state.viewer?.scene;
    if (!aircraft || !scene) return null;
    const frame = frameNumberOf(scene);
    if (frame === cachedFrame && cachedId === aircraft.id) return position;
    cachedFrame = frame;
    if (!motion.displayPosition(aircraft, path)) {
      if (cachedId !== aircraft.id) {
        clearFocusTarget(rules.focusOwner, aircraft.id);
        return null;
      }
      // Not heard again after a long sleep, it waits where it was shown last.
      aircraft.billboard.position = path;
    }
    cachedId = aircraft.id;
    // The camera has to look at the model, which finds the ground for itself.
    const standing = getModelView() && standingPlace(aircraft, path);
    Cartesian3.clone(standing ?? path, position);
    const { camera } = scene;
    const sizePx = focusSizePx({ scene, camera });
    publishFocusTargetFromCachedPosition({
      ownerLayer: rules.focusOwner,
      id: aircraft.id,
      scene,
      camera,
      displayPosition: position,
      widthPx: sizePx,
      heightPx: sizePx,
    });
    return position;
  }

  const trackedDisplayCached = () => (cachedId !== null && cachedId === state.trackedId ? position : null);

  return Object.freeze({
    /** The same object in every frame: copy it to keep it. */
    trackedDisplayPosition,
    /** The same without regard to the ground that is drawn. */
    trackedPath: () => (trackedDisplayPosition() ? path : null),
    /** Without working it out anew. */
    trackedDisplayCached,
    trackedVisualCached: () => getModelView()?.visualCenter ?? trackedDisplayCached(),

    /** How far behind its place the icon reaches, in metres. */
    iconTailM(): number {
      const { camera, canvas } = state.viewer!.scene;
      const distanceM = Cartesian3.distance(camera.positionWC, position);
      const viewHeightM = 2 * distanceM * Math.tan(((camera.frustum as PerspectiveFrustum).fovy ?? 1) / 2);
      return (ICON_TAIL * iconSizePx(distanceM) * viewHeightM) / canvas.clientHeight;
    },

    /** Where the nose points; turns on with every call. */
    trackedDisplayCourse(): number {
      const aircraft = trackedAircraft(state);
      if (!aircraft) return 0;
      const nowMs = state.now();
      const stepS = clamp((nowMs - (turnedAtMs ?? nowMs)) / 1000, 0, MAX_STEP_S);
      turnedAtMs = nowMs;
      return motion.turnDisplayCourse(aircraft, stepS);
    },

    resetTrackedDisplay(): void {
      cachedId = null;
      cachedFrame = -1;
      turnedAtMs = null;
    },
  });
}

type Scene = NonNullable<FleetState['viewer']>['scene'];
