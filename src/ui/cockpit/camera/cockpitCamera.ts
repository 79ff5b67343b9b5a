import { Cartesian3, Cartographic, Ellipsoid, Matrix4 } from '@cesium/engine';
import { degrees, radians } from '../../../../contract/geo.ts';
import type { SurfaceServices } from '../../../app/ground/surfaceServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { localAxes } from '../../../engine/localAxes.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { TrackedAircraftInfo } from '../trackedAircraft.ts';
import { intervalElapsed, MAX_STEP_S, normalizeHeadingDeg, slewHeadingDeg, smoothFollowStep } from './cameraSteps.ts';

const COCKPIT_HEADING_SLEW_DEG_PER_S = 28;
const COCKPIT_EYE_FORWARD_M = 7;
const COCKPIT_EYE_UP_M = 2.6;
const COCKPIT_MIN_CLEARANCE_M = 12;
const COCKPIT_PITCH_DEG = -4;
const COCKPIT_GROUND_PROBE_INTERVAL_MS = 500;
const COCKPIT_SURFACE_WAIT_MS = 5_000;
/** An aircraft slower than this, over unknown ground, is taken to stand on it. */
const MAX_GROUND_SPEED_MPS = 90;

export type GroundServices = SurfaceServices['controlServices'];

/** For an aircraft on the ground among 3D tiles: whether their height is awaited, or was given up on. */
export type SurfaceState = 'known' | 'acquiring' | 'fallback';

const east = new Cartesian3();
const north = new Cartesian3();
const zenith = new Cartesian3();
const course = new Cartesian3();
const offset = new Cartesian3();
const place = new Cartographic();
const view = {
  destination: new Cartesian3(),
  orientation: { direction: new Cartesian3(), up: new Cartesian3() },
  endTransform: Matrix4.IDENTITY,
};

/**
 * The camera in the seat of one aircraft. It rides an anchor that flies the aircraft's course at its speed and is
 * pulled gently towards where the aircraft is shown, so that the feed's corrections don't shake the view.
 */
export class CockpitCamera {
  heading: number;
  surface: SurfaceState = 'known';

  readonly #viewer: Pick<GlobeViewer, 'camera' | 'scene'>;
  readonly #ground: GroundServices;
  /** The aircraft's own entity, which is not ground. */
  readonly #notGround: readonly unknown[];
  readonly #lastTarget = new Cartesian3();
  #anchor: Cartesian3 | null = null;
  #steppedAt: number;
  #probedAt = 0;
  #waitingSince: number | null = null;

  constructor(
    viewer: Pick<GlobeViewer, 'camera' | 'scene'>,
    ground: GroundServices,
    { entity, track, now }: { entity: unknown; track: number | null; now: number },
  ) {
    this.#viewer = viewer;
    this.#ground = ground;
    this.#notGround = [entity];
    this.heading = normalizeHeadingDeg(track);
    this.#steppedAt = now;
  }

  /** `target` is where the aircraft is shown. */
  step(target: Cartesian3, info: TrackedAircraftInfo, now: number): void {
    const elapsedS = (now - this.#steppedAt) / 1000;
    const dt = clamp(elapsedS, 0, MAX_STEP_S);
    const speed = Math.max(0, info.velocityMps ?? 0);
    this.#steppedAt = now;
    if (info.track !== null)
      this.heading = slewHeadingDeg(this.heading, info.track, COCKPIT_HEADING_SLEW_DEG_PER_S * dt);

    const anchor = this.#anchor ?? target.clone();
    if (info.stale) target.clone(anchor);
    else if (this.#anchor) {
      // A step covers 0.1 s at most. For the rest of a slow frame, or of a hidden tab, the anchor moves as the aircraft did.
      if (elapsedS > dt) moveBy(anchor, Cartesian3.subtract(target, this.#lastTarget, offset), 1 - dt / elapsedS);
      moveBy(anchor, this.#courseAt(anchor), speed * dt);
      const gap = Cartesian3.magnitude(Cartesian3.subtract(target, anchor, offset));
      if (gap > 0) moveBy(anchor, offset, smoothFollowStep(gap, speed, dt) / gap);
    }
    this.#anchor = anchor;
    target.clone(this.#lastTarget);

    let floor = this.#findFloor(info, now);
    if (this.surface === 'acquiring') return;
    if (floor === null && speed < MAX_GROUND_SPEED_MPS && locate(target))
      floor = place.height - this.#ground.GROUND_FLOOR_LIFT_M;
    if (floor !== null && locate(anchor)) liftTo(anchor, floor + COCKPIT_MIN_CLEARANCE_M - COCKPIT_EYE_UP_M);
    this.#look(anchor, floor ?? Number.NEGATIVE_INFINITY);
  }

  #findFloor({ latitude: lat, longitude: lon, onGround }: TrackedAircraftInfo, now: number): number | null {
    const ground = this.#ground;
    if (onGround) ground.warmGroundFloor([{ lat, lon }]);
    const lacksMesh = () => onGround && ground.meshFloorPreferred() && ground.cachedMeshFloor(lat, lon) === null;
    if (lacksMesh() && intervalElapsed(now, this.#probedAt, COCKPIT_GROUND_PROBE_INTERVAL_MS)) {
      const { scene, camera } = this.#viewer;
      const { latitude, longitude } = camera.positionCartographic;
      this.#probedAt = now;
      ground.sampleMeshFloorCells(scene, [{ lat, lon }], {
        excludeObjects: this.#notGround,
        viewerLat: degrees(latitude),
        viewerLon: degrees(longitude),
      });
    }
    if (lacksMesh()) {
      this.#waitingSince ??= now;
      this.surface = now - this.#waitingSince < COCKPIT_SURFACE_WAIT_MS ? 'acquiring' : 'fallback';
      return null;
    }
    this.#waitingSince = null;
    this.surface = 'known';
    return ground.cachedGroundFloor(lat, lon);
  }

  #look(anchor: Cartesian3, floor: number): void {
    const { destination: eye, orientation } = view;
    const pitch = radians(COCKPIT_PITCH_DEG);
    this.#courseAt(anchor);
    Cartesian3.cross(east, north, zenith);
    moveBy(Cartesian3.multiplyByScalar(course, Math.cos(pitch), orientation.direction), zenith, Math.sin(pitch));
    moveBy(Cartesian3.multiplyByScalar(zenith, Math.cos(pitch), orientation.up), course, -Math.sin(pitch));
    moveBy(anchor.clone(eye), course, COCKPIT_EYE_FORWARD_M);
    moveBy(eye, Cartesian3.normalize(anchor, offset), COCKPIT_EYE_UP_M);
    if (locate(eye)) {
      const floorUnderEye = this.#ground.cachedGroundFloor(degrees(place.latitude), degrees(place.longitude));
      liftTo(eye, Math.max(floor, floorUnderEye ?? floor) + COCKPIT_MIN_CLEARANCE_M);
    }
    this.#viewer.camera.setView(view);
  }

  /** The level direction of the heading. Also leaves `east` and `north` of that position. */
  #courseAt(position: Cartesian3): Cartesian3 {
    const heading = radians(this.heading);
    localAxes(position, east, north);
    moveBy(Cartesian3.multiplyByScalar(east, Math.sin(heading), course), north, Math.cos(heading));
    return course;
  }
}

function moveBy(point: Cartesian3, direction: Cartesian3, scale: number): void {
  point.x += direction.x * scale;
  point.y += direction.y * scale;
  point.z += direction.z * scale;
}

/** Writes the geodetic position into `place`; false when there is none. */
function locate(point: Cartesian3): boolean {
  return Ellipsoid.WGS84.cartesianToCartographic(point, place) !== undefined;
}

/** For the point that was located last. */
function liftTo(point: Cartesian3, minHeightM: number): void {
  if (place.height >= minHeightM) return;
  place.height = minHeightM;
  Ellipsoid.WGS84.cartographicToCartesian(place, point);
}
