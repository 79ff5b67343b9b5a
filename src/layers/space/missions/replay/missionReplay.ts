import { type BoundingSphere, EasingFunction, HeadingPitchRange, Matrix4 } from '@cesium/engine';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { listenToScene } from '../../../../engine/sceneEvents.ts';
import { Lifetime } from '../../../../lib/lifetime.ts';
import { flyBeside, followPoint, keepFromPanels } from '../../../../overlay/camera/freeView.ts';
import { protectFlight } from '../../../../overlay/camera/globeGesture.ts';
import { keepLinkedPose, takeCamera } from '../../../../overlay/camera/takeCamera.ts';
import type { ContactSonar } from '../../../../overlay/world/overlayStage.ts';
import { samplePath } from '../geometry/paths.ts';
import type { LaunchRecord } from '../launchRecord.ts';
import type { MissionFlight } from '../mission.ts';
import { flyNorthUp } from '../missionCamera.ts';
import {
  ascentCameraView,
  nextChaseHeading,
  PAD_VIEW,
  replayInitialCameraHeading,
  replayOrbitCameraPose,
  replayOrbitFrameSphere,
} from './replayCamera.ts';
import { type MissionReplayState, ReplayClock } from './replayClock.ts';
import { createReplayVehicle } from './replayVehicle.ts';

const WHOLE_EARTH_HEIGHT_M = 1_000_000;

export interface MissionReplayOptions {
  viewer: GlobeViewer;
  launch: LaunchRecord;
  flight: MissionFlight;
  speed: number;
  now: () => number;
  sonar?: ContactSonar;
  /** However it ended. */
  onStop(): void;
}

/** One run of a mission's film: the flight to the pad, countdown, ascent and one orbit. It holds the camera until it stops. */
export class MissionReplay {
  readonly clock: ReplayClock;
  /** Of this frame. */
  state: MissionReplayState;

  readonly #options: MissionReplayOptions;
  readonly #lifetime = new Lifetime();
  readonly #orbitFrame: BoundingSphere;
  readonly #keepInSight: () => void;
  #heading: number;
  #hasArrived = false;
  #lastFrameMs: number;

  constructor(options: MissionReplayOptions) {
    const { viewer, launch, flight, speed, now, sonar } = options;
    this.#options = options;
    this.clock = new ReplayClock(flight, Date.parse(launch.launchTime), speed, now);
    this.state = this.clock.read();
    this.#orbitFrame = replayOrbitFrameSphere(flight.animatedOrbitPath);
    this.#heading = replayInitialCameraHeading(flight.ascentPath);
    this.#lastFrameMs = now();

    const vehicle = createReplayVehicle(viewer, launch, sonar);
    const showVehicle = () => vehicle.show(this.#path, this.state, this.clock.isPaused);
    this.#lifetime.add(vehicle.destroy);
    this.#lifetime.add(takeCamera(viewer, () => this.stop()));
    this.#lifetime.add(protectFlight());
    this.#lifetime.add(keepLinkedPose(viewer));
    this.#lifetime.add(listenToScene(viewer.scene.preUpdate, 'mission replay', () => this.#chase()));
    this.#lifetime.add(listenToScene(viewer.scene.postRender, 'mission vehicle', showVehicle));
    this.#keepInSight = keepFromPanels(viewer);
    const padView = new HeadingPitchRange(this.#heading, PAD_VIEW.pitch, PAD_VIEW.rangeM);
    flyBeside(viewer, followPoint(viewer.canvas), flight.ascentPath[0]!, padView, {
      duration: 1.4,
      easingFunction: EasingFunction.CUBIC_IN_OUT,
      complete: () => {
        this.#hasArrived = true;
      },
      cancel: () => this.#end(),
    });
  }

  stop(): void {
    if (this.#lifetime.destroyed) return;
    const { camera } = this.#options.viewer;
    // Once at the pad, a flight under way is somebody else's.
    if (this.#hasArrived) camera.lookAtTransform(Matrix4.IDENTITY);
    else camera.cancelFlight();
    this.#end();
  }

  /** For its own end and the user's, after which nobody else moves the camera. */
  finish(): void {
    const { viewer } = this.#options;
    this.stop();
    // The chase may have turned the Earth upside down, which shows from far away.
    if (viewer.camera.positionCartographic.height > WHOLE_EARTH_HEIGHT_M) flyNorthUp(viewer);
  }

  #end(): void {
    if (this.#lifetime.destroyed) return;
    this.#lifetime.destroy();
    this.#options.onStop();
  }

  get #path() {
    const { ascentPath, animatedOrbitPath } = this.#options.flight;
    return this.state.phase === 'orbit' ? animatedOrbitPath : ascentPath;
  }

  #chase(): void {
    const { viewer, now } = this.#options;
    const { camera } = viewer;
    const frameMs = now() - this.#lastFrameMs;
    this.#lastFrameMs += frameMs;
    this.state = this.clock.read();
    if (!this.#hasArrived) return;
    const { phase, progress, isOver } = this.state;
    if (phase === 'orbit') {
      const pose = replayOrbitCameraPose(this.#path, progress, this.#orbitFrame);
      if (pose) camera.setView({ ...pose, endTransform: Matrix4.IDENTITY });
    } else {
      const position = samplePath(this.#path, progress);
      const { pitch, rangeM } = ascentCameraView(position);
      this.#heading = nextChaseHeading(this.#heading, this.#path, progress, frameMs);
      camera.lookAt(position, new HeadingPitchRange(this.#heading, pitch, rangeM));
      this.#keepInSight();
    }
    if (isOver) this.finish();
  }
}
