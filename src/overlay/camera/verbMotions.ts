import { type Cartesian3, Math as CesiumMath, type HeadingPitchRange } from '@cesium/engine';
import { isCameraFlying } from '../../engine/cameraState.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { clamp } from '../../lib/clamp.ts';
import type { CameraMotion, MotionSpeed } from './cameraMotion.ts';
import { lookFromCircle, viewFromCircle } from './circle.ts';
import { keepAboveGround } from './keepAboveGround.ts';

export const ORBIT_RATES_DEG_S: Readonly<Record<MotionSpeed, number>> = { slow: 2, normal: 6, fast: 15 };
const TURN_RATES_DEG_S: Readonly<Record<MotionSpeed, number>> = { slow: 4, normal: 10, fast: 20 };
/** In camera heights a second. */
const PAN_RATES: Readonly<Record<MotionSpeed, number>> = { slow: 0.08, normal: 0.2, fast: 0.45 };
const ONCE_MOTION = { orbitDeg: 30, tiltDeg: 15, rotateDeg: 15, panViewFraction: 0.25, durationS: 0.9 } as const;

/** Straight down, and almost level. */
export const TILT_PITCH_MIN_DEG = -89;
export const TILT_PITCH_MAX_DEG = -5;

const MIN_PAN_HEIGHT_M = 50;
const ORBIT_RANGE_M = { least: 80, most: 5_000_000 } as const;
/** An orbit waits for a flight to end, then so long for the view to settle, and gives up in the end. */
const SETTLE_S = 0.8;
const MAX_WAIT_S = 30;

export interface VerbOptions {
  readonly viewer: GlobeViewer;
  readonly direction: string;
  readonly speed: MotionSpeed;
  readonly mode: CameraMotion['mode'];
}

export function panMotion({ viewer, direction, speed, mode }: VerbOptions): CameraMotion {
  const { camera } = viewer;
  const nextStep = stepper(mode, ONCE_MOTION.panViewFraction, PAN_RATES[speed]);
  const move = {
    left: (metres: number) => camera.moveLeft(metres),
    right: (metres: number) => camera.moveRight(metres),
    up: (metres: number) => camera.moveUp(metres),
    down: (metres: number) => camera.moveDown(metres),
  }[direction as 'left' | 'right' | 'up' | 'down'];
  return {
    kind: 'pan',
    mode,
    speed,
    advance(seconds) {
      const { amount, ending } = nextStep(seconds);
      move(amount * Math.max(MIN_PAN_HEIGHT_M, camera.positionCartographic.height));
      keepAboveGround(viewer);
      return ending;
    },
  };
}

export function tiltMotion({ viewer: { camera }, direction, speed, mode }: VerbOptions): CameraMotion {
  const nextStep = stepper(mode, ONCE_MOTION.tiltDeg, TURN_RATES_DEG_S[speed]);
  const sign = direction === 'up' ? 1 : -1;
  return {
    kind: 'tilt',
    mode,
    speed,
    advance(seconds) {
      const { amount, ending } = nextStep(seconds);
      const nextPitchDeg = CesiumMath.toDegrees(camera.pitch) + sign * amount;
      if (nextPitchDeg < TILT_PITCH_MIN_DEG || nextPitchDeg > TILT_PITCH_MAX_DEG) return 'tilt-clamp';
      camera.lookUp(CesiumMath.toRadians(sign * amount));
      return ending;
    },
  };
}

export function rotateMotion({ viewer: { scene, camera }, direction, speed, mode }: VerbOptions): CameraMotion {
  const nextStep = stepper(mode, ONCE_MOTION.rotateDeg, TURN_RATES_DEG_S[speed]);
  const sign = direction === 'left' ? -1 : 1;
  return {
    kind: 'rotate',
    mode,
    speed,
    advance(seconds) {
      const { amount, ending } = nextStep(seconds);
      // About the camera's own upper edge, a view that looks down would tip over and end in the sky.
      const upright = scene.ellipsoid.geodeticSurfaceNormal(camera.positionWC);
      camera.look(camera.worldToCameraCoordinatesVector(upright, upright), CesiumMath.toRadians(sign * amount));
      return ending;
    },
  };
}

export interface OrbitMotionOptions extends VerbOptions {
  /** The point to circle, once there is one. */
  readonly findTarget: () => Cartesian3 | null | undefined;
}

/** Circles what lies in the middle of the screen. While a flight is under way, or nothing lies there, it waits. */
export function orbitMotion({
  viewer,
  findTarget,
  direction,
  speed,
  mode,
}: OrbitMotionOptions): CameraMotion & { readonly waiting: boolean } {
  const nextStep = stepper(mode, ONCE_MOTION.orbitDeg, ORBIT_RATES_DEG_S[speed]);
  const sign = direction === 'left' ? -1 : 1;
  let circle: { target: Cartesian3; view: HeadingPitchRange } | undefined;
  let waitedS = 0;
  let settledS = 0;

  function aim(): void {
    const target = findTarget();
    if (target) circle = { target, view: viewFromCircle(viewer, target) };
  }

  function wait(seconds: number): string | undefined {
    waitedS += seconds;
    if (waitedS > MAX_WAIT_S) return 'orbit-arm-timeout';
    settledS = isCameraFlying(viewer.scene) ? 0 : settledS + seconds;
    if (settledS >= SETTLE_S) aim();
    return undefined;
  }

  if (!isCameraFlying(viewer.scene)) aim();
  return {
    kind: 'orbit',
    mode,
    speed,
    get waiting() {
      return circle === undefined;
    },
    advance(seconds) {
      if (!circle) return wait(seconds);
      const { amount, ending } = nextStep(seconds);
      circle.view.heading += CesiumMath.toRadians(sign * amount);
      lookFromCircle(viewer, circle.target, circle.view);
      return ending;
    },
    adjustRange(factor) {
      if (!circle) return false;
      circle.view.range = clamp(circle.view.range * factor, ORBIT_RANGE_M.least, ORBIT_RANGE_M.most);
      return true;
    },
  };
}

/** Divides a motion into steps: a fixed amount that eases out, or an even pace without end. */
function stepper(mode: CameraMotion['mode'], onceAmount: number, ratePerS: number) {
  const step: { amount: number; ending: string | undefined } = { amount: 0, ending: undefined };
  let elapsedS = 0;
  let doneShare = 0;
  return (seconds: number): Readonly<typeof step> => {
    if (mode === 'continuous') {
      step.amount = ratePerS * seconds;
      return step;
    }
    elapsedS += seconds;
    const left = Math.max(0, 1 - elapsedS / ONCE_MOTION.durationS);
    const share = 1 - left * left;
    step.amount = onceAmount * (share - doneShare);
    step.ending = left === 0 ? 'once-complete' : undefined;
    doneShare = share;
    return step;
  };
}
