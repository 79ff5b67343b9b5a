import {
  Cartesian3,
  EasingFunction,
  Math as EngineMath,
  HeadingPitchRange,
  Matrix4,
  type PerspectiveFrustum,
} from '@cesium/engine';
import { radians } from '../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { clamp } from '../../../lib/clamp.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { flyBeside, followPoint, keepFromPanels, maxRangeBeside } from '../../../overlay/camera/freeView.ts';
import { takeCamera } from '../../../overlay/camera/takeCamera.ts';
import { getKeyholeGeometry } from '../../../overlay/keyhole.ts';
import { EQUATOR_RADIUS_M } from './geometry/paths.ts';
import type { Mission } from './mission.ts';

const MISSION_RANGE_M = 18_000_000;
const SITE_RANGE_M = 12_000;
const NEAR_RANGE_M = 180_000;
const FAR_RANGE_M = 5_000_000;
const STRAIGHT_DOWN = -Math.PI / 2;
const MAX_UPRIGHT_LATITUDE = radians(45);

/** Slanted from close by, straight down from far away. */
function missionZoomPitch(rangeM: number): number {
  const farness = clamp(Math.log(rangeM / NEAR_RANGE_M) / Math.log(FAR_RANGE_M / NEAR_RANGE_M), 0, 1);
  return EngineMath.lerp(radians(-42), STRAIGHT_DOWN, farness);
}

/** Looks straight down. It stays over its place, except near a pole, round which half of the Earth is upside down. */
export function flyNorthUp({ camera }: GlobeViewer, heightM = camera.positionCartographic.height): void {
  const { longitude, latitude } = camera.positionCartographic;
  camera.flyTo({
    destination: Cartesian3.fromRadians(
      longitude,
      clamp(latitude, -MAX_UPRIGHT_LATITUDE, MAX_UPRIGHT_LATITUDE),
      heightM,
    ),
    orientation: { heading: 0, pitch: STRAIGHT_DOWN, roll: 0 },
    duration: 1.4,
    easingFunction: EasingFunction.CUBIC_IN_OUT,
  });
}

/** The layer's flights. After one to a mission the camera stays anchored, so that the user's moves circle the pad. */
export class MissionCamera {
  readonly #viewer: GlobeViewer;
  /** The frame in which we left the camera. */
  #anchor: Matrix4 | null = null;
  #anchored = new Lifetime();
  /** Counts up when a flight may no longer anchor. */
  #generation = 0;

  constructor(viewer: GlobeViewer) {
    this.#viewer = viewer;
  }

  focusFullGlobe({ isNorthUp = false } = {}): void {
    const { camera, canvas } = this.#viewer;
    const { radius, centerY } = getKeyholeGeometry(canvas.clientWidth, canvas.clientHeight);
    if (radius === 0) return;
    const halfAngle = Math.atan(((0.61 * radius) / centerY) * Math.tan(this.#fieldOfView().vertical / 2));
    const heightM = Math.max(1.55, 1 / Math.sin(halfAngle) - 1) * EQUATOR_RADIUS_M;
    if (isNorthUp) {
      flyNorthUp(this.#viewer, heightM);
      return;
    }
    const { longitude, latitude } = camera.positionCartographic;
    camera.flyTo({
      destination: Cartesian3.fromRadians(longitude, latitude, heightM),
      orientation: { heading: camera.heading, pitch: STRAIGHT_DOWN, roll: 0 },
      duration: 2.4,
      easingFunction: EasingFunction.CUBIC_IN_OUT,
    });
  }

  /**
   * From above the pad, far enough for all of a projected orbit, if the user can zoom out so far, and if that doesn't take
   * the Earth behind a phone's sheet.
   */
  focusMission({ site, flight }: Mission): void {
    const { canvas, scene } = this.#viewer;
    const { maximumZoomDistance } = scene.screenSpaceCameraController;
    const { vertical, horizontal } = this.#fieldOfView();
    const projected = flight && !flight.track ? flight.orbitPath : [];
    const reachM = Math.max(0, ...projected.map((point) => Cartesian3.distance(site, point)));
    const wholeM = reachM / Math.max(Math.sin(0.31 * Math.min(vertical, horizontal)), 0.1);
    const maxRangeM = Math.min(maximumZoomDistance, maxRangeBeside(this.#viewer, site, followPoint(canvas)));
    const rangeM = Math.max(MISSION_RANGE_M, Math.min(wholeM, maxRangeM));
    this.#flyTo(site, STRAIGHT_DOWN, rangeM, { duration: 1.1 });
  }

  focusLaunchSite({ site }: Mission): void {
    this.#flyTo(site, missionZoomPitch(SITE_RANGE_M), SITE_RANGE_M, {
      duration: 1.4,
      easingFunction: EasingFunction.CUBIC_IN_OUT,
    });
  }

  /** Moves over the pad at the present height. */
  preview({ site }: Mission): void {
    const rangeM = Math.max(NEAR_RANGE_M, this.#viewer.camera.positionCartographic.height);
    flyBeside(this.#viewer, followPoint(this.#viewer.canvas), site, new HeadingPitchRange(0, STRAIGHT_DOWN, rangeM), {
      duration: 0.8,
      easingFunction: EasingFunction.CUBIC_IN_OUT,
    });
  }

  /** Leaves the camera alone when somebody else has anchored it since. */
  release(): void {
    const { camera } = this.#viewer;
    this.#generation += 1;
    this.#anchored.destroy();
    if (this.#anchor?.equals(camera.transform)) camera.lookAtTransform(Matrix4.IDENTITY);
    this.#anchor = null;
  }

  /** Shows the site clear of the panel that tells about the mission. */
  #flyTo(
    site: Cartesian3,
    pitch: number,
    rangeM: number,
    flight: { duration: number; easingFunction?: EasingFunction.Callback },
  ): void {
    flyBeside(this.#viewer, followPoint(this.#viewer.canvas), site, new HeadingPitchRange(0, pitch, rangeM), {
      ...flight,
      complete: this.#anchorOnArrival(site, rangeM),
    });
  }

  #anchorOnArrival(site: Cartesian3, rangeM: number): () => void {
    const { camera, scene } = this.#viewer;
    const generation = this.#generation;
    return () => {
      if (generation !== this.#generation) return;
      const letGo = takeCamera(this.#viewer, () => this.release());
      this.#anchored = new Lifetime();
      this.#anchored.add(letGo);
      camera.lookAt(site, new HeadingPitchRange(0, missionZoomPitch(rangeM), rangeM));
      this.#anchor = camera.transform.clone();
      const keepInSight = keepFromPanels(this.#viewer);
      keepInSight();
      this.#anchored.add(listenToScene(scene.preUpdate, 'mission site', keepInSight));
    };
  }

  #fieldOfView() {
    const { fovy: vertical = radians(60), aspectRatio = 1 } = this.#viewer.camera.frustum as PerspectiveFrustum;
    return { vertical, horizontal: 2 * Math.atan(Math.tan(vertical / 2) * Math.max(0.1, aspectRatio)) };
  }
}
