import { type Cartesian3, Math as CesiumMath, HeadingPitchRange, Matrix4 } from '@cesium/engine';
import { holdContinuousRender, releaseContinuousRender } from '../../app/renderGovernor.ts';
import { isCameraFlying } from '../../engine/cameraState.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { lookFromCircle } from './circle.ts';
import { onGlobeGesture } from './globeGesture.ts';
import { MAX_STEP_S, takeCamera } from './takeCamera.ts';

const RENDER_HOLD = 'camera-orbit';
const USUAL_SPEED_DEG_S = 6;

export interface OrbitOptions {
  /** Metres from the target. */
  radius?: number;
  /** Degrees; negative looks down. */
  pitch?: number;
  /** Degrees a second. */
  speed?: number;
}

export interface OrbitControllerOptions {
  /** Called when an orbit ends, also when the user's hand or a newer move of the camera ended it. */
  onStop?: () => void;
  /** Milliseconds. */
  now?: () => number;
}

/** Circles the camera around a landmark until it is stopped, the user drags the globe, or something else moves it. */
export class OrbitController {
  active = false;
  target: Cartesian3 | null = null;
  /** Metres. Kept from orbit to orbit, as is the pitch. */
  radius = 500;
  /** Degrees. */
  pitch = -30;
  /** Radians a second. */
  speed = CesiumMath.toRadians(USUAL_SPEED_DEG_S);
  /** The camera's heading, in radians. */
  angle = 0;

  readonly #viewer: GlobeViewer;
  readonly #onStop: () => void;
  readonly #now: () => number;
  readonly #view = new HeadingPitchRange();
  #cleanups: (() => void)[] = [];
  #lastMs = 0;

  constructor(viewer: GlobeViewer, { onStop = () => {}, now = () => performance.now() }: OrbitControllerOptions = {}) {
    this.#viewer = viewer;
    this.#onStop = onStop;
    this.#now = now;
  }

  start(target: Cartesian3 | null | undefined, { radius, pitch, speed }: OrbitOptions = {}): void {
    if (!target) return;
    const { scene, camera, canvas } = this.#viewer;
    const stop = () => this.stop();
    const release = takeCamera(this.#viewer, stop);
    camera.cancelFlight();

    this.target = target;
    this.radius = radius || this.radius;
    this.pitch = pitch || this.pitch;
    this.speed = CesiumMath.toRadians(speed || USUAL_SPEED_DEG_S);
    this.angle = camera.heading;
    this.active = true;
    this.#lastMs = this.#now();
    holdContinuousRender(RENDER_HOLD);
    this.#cleanups = [
      release,
      onGlobeGesture(canvas, stop),
      listenToScene(scene.preRender, 'The orbit', () => this.#turn(target)),
    ];
  }

  /** Frees the camera, also when no orbit runs. */
  stop(): void {
    const wasActive = this.active;
    this.active = false;
    releaseContinuousRender(RENDER_HOLD);
    for (const cleanUp of this.#cleanups.splice(0)) cleanUp();
    if (!this.#viewer.isDestroyed()) this.#viewer.camera.lookAtTransform(Matrix4.IDENTITY);
    if (wasActive) this.#onStop();
  }

  /** Answers whether it orbits now. */
  toggle(target: Cartesian3 | null | undefined, options?: OrbitOptions): boolean {
    if (this.active) this.stop();
    else this.start(target, options);
    return this.active;
  }

  #turn(target: Cartesian3): void {
    if (!this.active) return;
    // A flight that began after the orbit is newer.
    if (isCameraFlying(this.#viewer.scene)) {
      this.stop();
      return;
    }
    const nowMs = this.#now();
    const seconds = Math.min(MAX_STEP_S, (nowMs - this.#lastMs) / 1000);
    this.angle = CesiumMath.zeroToTwoPi(this.angle + this.speed * seconds);
    this.#lastMs = nowMs;
    this.#view.heading = this.angle;
    this.#view.pitch = CesiumMath.toRadians(this.pitch);
    this.#view.range = this.radius;
    lookFromCircle(this.#viewer, target, this.#view);
  }
}
