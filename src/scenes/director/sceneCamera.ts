import { EasingFunction } from '@cesium/engine';
import { navigation } from '../../app/navigation.ts';
import { type CameraPose, engineViewOf } from '../../engine/cameraPose.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { cancelClearanceLift } from '../../overlay/camera/clearanceLift.ts';
import { protectFlight } from '../../overlay/camera/globeGesture.ts';
import { MIN_FLIGHT_SEC, type SceneRecord, type SceneShot } from '../document/sceneProject.ts';
import { createCameraMovePlayer, resolveShotCamera, shotCameraMove } from './cameraMove.ts';
import type { SceneShell } from './sceneShell.ts';

/** A flight that the engine never ends, as in a hidden tab, counts as over so long after its time. */
const FLIGHT_GRACE_SEC = 0.6;

export interface SceneCameraOptions {
  viewer: GlobeViewer;
  shell: SceneShell;
  setStatus(text: string): void;
  stop(reason: string): void;
  /** A press on the globe then picks a feature, and does not take the camera. */
  hasInteractions(): boolean;
}

/** Takes the camera for a scene and moves it. An authored move stops when somebody else takes the camera. */
export class SceneCamera {
  usesAuthoredCamera = false;
  readonly #options: SceneCameraOptions;
  readonly #lifetime = new Lifetime();
  readonly #player = createCameraMovePlayer({ applyPose: (pose) => this.setView(pose) });
  #claiming = false;

  constructor(options: SceneCameraOptions) {
    this.#options = options;
    const { viewer, shell, stop, hasInteractions } = options;
    const guard = () => {
      if (this.usesAuthoredCamera && !this.#claiming) stop('Camera ownership changed');
    };
    this.#lifetime.add(shell.subscribeCameraHandoff(guard));
    this.#lifetime.listen(viewer.canvas, 'pointerdown', () => hasInteractions() || guard(), { passive: true });
    this.#lifetime.listen(viewer.canvas, 'wheel', guard, { passive: true });
  }

  get isMoving(): boolean {
    return this.#player.active;
  }

  claim(): boolean {
    const { viewer, setStatus } = this.#options;
    cancelClearanceLift(viewer);
    this.#claiming = true;
    try {
      const isOurs = navigation.order('scene', () => true);
      if (!isOurs) setStatus('Camera unavailable — exit cockpit first');
      return isOurs;
    } finally {
      this.#claiming = false;
    }
  }

  setView(pose: CameraPose): void {
    const { viewer, shell } = this.#options;
    shell.clearSearchedLocation();
    viewer.camera.cancelFlight();
    viewer.camera.setView(engineViewOf(pose));
  }

  /** Resolves when the camera has arrived or stopped. */
  async flyToShot(scene: SceneRecord, shot: SceneShot, durationSec: number, signal: AbortSignal): Promise<void> {
    // A contact that was clicked during the last shot would pull the camera along.
    if (this.#options.viewer.trackedEntity && !signal.aborted) this.claim();
    const move = shotCameraMove(scene, shot);
    if (!move) return this.#fly(resolveShotCamera(scene, shot.camera), Math.max(MIN_FLIGHT_SEC, durationSec), signal);
    const hasArrived = await this.#player.play({ ...move, durationSec }, signal);
    if (!hasArrived && !signal.aborted && !this.#lifetime.destroyed) this.#options.stop('Camera move interrupted');
  }

  cancelMove(): void {
    this.#player.cancel();
    this.usesAuthoredCamera = false;
  }

  cancelFlight(): void {
    this.#options.viewer.camera.cancelFlight();
  }

  destroy(): void {
    this.#lifetime.destroy();
    this.#player.destroy();
  }

  async #fly(pose: CameraPose, duration: number, signal: AbortSignal): Promise<void> {
    if (signal.aborted) return;
    const { viewer, shell } = this.#options;
    shell.clearSearchedLocation();
    const flight = new Lifetime();
    flight.add(protectFlight());
    await new Promise<void>((end) => {
      flight.timeout(end, (duration + FLIGHT_GRACE_SEC) * 1000);
      viewer.camera.flyTo({
        ...engineViewOf(pose),
        duration,
        easingFunction: EasingFunction.CUBIC_IN_OUT,
        complete: end,
        cancel: end,
      });
    }).finally(() => flight.destroy());
  }
}
