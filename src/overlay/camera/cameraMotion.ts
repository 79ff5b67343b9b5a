import { type Cartesian3, Math as CesiumMath, Matrix4 } from '@cesium/engine';
import type { MoveOptions } from '../../app/navigation.ts';
import { holdContinuousRender, releaseContinuousRender } from '../../app/renderGovernor.ts';
import { isCameraFlying } from '../../engine/cameraState.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { clamp } from '../../lib/clamp.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import type { RouteProgress } from './routeFlight.ts';
import { MAX_STEP_S, takeCamera } from './takeCamera.ts';

const RENDER_HOLD = 'camera-verb';
const MIN_STEP_S = 0.001;

export type MotionSpeed = 'slow' | 'normal' | 'fast';

/** Something that moves the camera frame by frame. There is at most one at any time. */
export interface CameraMotion {
  readonly kind: 'orbit' | 'pan' | 'tilt' | 'rotate' | 'route';
  /** A fixed amount, or on and on until it is stopped. */
  readonly mode: 'once' | 'continuous';
  readonly speed: MotionSpeed;
  /** True while it lets a flight finish before it begins. */
  readonly waiting?: boolean;
  /** Moves the camera on. Answers why the motion is over, as soon as it is. */
  advance(seconds: number): string | undefined;
  /** Brings the camera nearer or farther; false when that can't be done now. */
  adjustRange?(factor: number): boolean;
  getProgress?(): RouteProgress;
}

export interface ActiveCameraMotion extends Pick<CameraMotion, 'kind' | 'mode' | 'speed'>, Partial<RouteProgress> {
  readonly motionId: number;
}

export interface MotionEnd {
  readonly wasActive: boolean;
  readonly reason: string;
  /** Whether the horizon had to be put straight. */
  readonly leveled: boolean;
}

/**
 * The caller's navigation policy. It frees the camera and starts the motion, or refuses with an answer of its own.
 */
export type MotionRunner<Result, Refusal> = (start: () => Result, options?: MoveOptions) => Result | Refusal;

export type OrbitTargetResolver = (viewer: GlobeViewer) => Cartesian3 | null | undefined;

let viewer: GlobeViewer | null = null;
let resolveOrbitTarget: OrbitTargetResolver = () => undefined;
let monotonicMs = () => performance.now();
let lifetime = new Lifetime();

let active: { motion: CameraMotion; motionId: number; lastMs: number | null; release: () => void } | null = null;
let motionCounter = 0;

/** Lets motions drive this viewer's camera. The resolver tells which point lies in the middle of the screen. */
export function initCameraVerbs(
  nextViewer: GlobeViewer,
  resolver?: OrbitTargetResolver | null,
  { now = () => performance.now() }: { /** Milliseconds. */ now?: () => number } = {},
): void {
  if (nextViewer === viewer) {
    resolveOrbitTarget = resolver ?? resolveOrbitTarget;
    return;
  }
  interruptCameraMotion('replaced');
  lifetime.destroy();
  lifetime = new Lifetime();
  viewer = nextViewer;
  resolveOrbitTarget = resolver ?? (() => undefined);
  monotonicMs = now;

  const takeOver = () => void interruptCameraMotion('manual-input');
  for (const type of ['pointerdown', 'wheel']) {
    lifetime.listen(nextViewer.canvas, type, takeOver, { passive: true });
  }
  lifetime.add(listenToScene(nextViewer.clock.onTick, 'The camera motion', () => cameraMotionTick(nextViewer)));
}

/** The viewer whose camera the motions drive, and the point in the middle of its screen. */
export function getCameraStage(): { viewer: GlobeViewer; findTarget: () => Cartesian3 | null | undefined } | null {
  const stage = viewer;
  if (!stage || stage.isDestroyed()) return null;
  return { viewer: stage, findTarget: () => resolveOrbitTarget(stage) };
}

/** Puts a motion in the place of whatever moves the camera now. Returns its id, which never repeats. */
export function startCameraMotion(stage: GlobeViewer, motion: CameraMotion): number {
  const release = takeCamera(stage, () => interruptCameraMotion('replaced'));
  if (!motion.waiting) stage.camera.cancelFlight();
  motionCounter += 1;
  active = { motion, motionId: motionCounter, lastMs: null, release };
  holdContinuousRender(RENDER_HOLD);
  return motionCounter;
}

/** Ends the motion, if there is one, and leaves the camera free and level. */
export function interruptCameraMotion(reason = 'interrupt'): MotionEnd {
  const ended = active;
  active = null;
  ended?.release();
  releaseContinuousRender(RENDER_HOLD);
  const leveled = ended !== null && viewer !== null && freeFromMotion(viewer, ended.motion);
  return { wasActive: ended !== null, reason, leveled };
}

/** The same for the owner of a motion, who may not know that somebody else's has taken its place. */
export function interruptCameraMotionIfActive(motionId: number, reason = 'owner-cancel'): MotionEnd {
  if (motionId && motionId === activeCameraMotionId()) return interruptCameraMotion(reason);
  return { wasActive: false, reason, leveled: false };
}

/** 0 while nothing moves. */
export function activeCameraMotionId(): number {
  return active?.motionId ?? 0;
}

export function getActiveCameraMotion(): ActiveCameraMotion | null {
  if (!active) return null;
  const { motion, motionId } = active;
  return { kind: motion.kind, mode: motion.mode, speed: motion.speed, motionId, ...motion.getProgress?.() };
}

/** Widens or narrows the circle of an orbit; false when none is under way. */
export function adjustOrbitRange(factor: number): boolean {
  return active?.motion.adjustRange?.(factor) ?? false;
}

function cameraMotionTick({ scene }: GlobeViewer): void {
  if (!active) return;
  const { motion, lastMs } = active;
  const nowMs = monotonicMs();
  const seconds = clamp((nowMs - (lastMs ?? nowMs)) / 1000, MIN_STEP_S, MAX_STEP_S);
  active.lastMs = nowMs;
  let ending: string | undefined;
  try {
    // A flight that began after the motion is newer.
    ending = !motion.waiting && isCameraFlying(scene) ? 'replaced' : motion.advance(seconds);
  } catch (error) {
    console.error(`[Camera] The ${motion.kind} motion failed:`, error);
    ending = 'tick-error';
  }
  if (ending) interruptCameraMotion(ending);
}

/** Answers whether the horizon had to be put straight. Whoever follows something keeps the camera as it is. */
function freeFromMotion(stage: GlobeViewer, { kind }: CameraMotion): boolean {
  if (stage.isDestroyed() || stage.trackedEntity || (kind !== 'orbit' && kind !== 'route')) return false;
  try {
    stage.camera.lookAtTransform(Matrix4.IDENTITY);
    return kind === 'route' && levelCameraRoll(stage);
  } catch {
    return false;
  }
}

function levelCameraRoll({ camera }: GlobeViewer): boolean {
  const { heading, pitch, roll } = camera;
  if (Math.abs(CesiumMath.negativePiToPi(roll)) < 1e-5) return false;
  camera.setView({ orientation: { heading, pitch, roll: 0 } });
  return true;
}
