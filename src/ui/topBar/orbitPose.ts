import {
  Cartesian2,
  Cartesian3,
  Math as EngineMath,
  type Entity,
  HeadingPitchRange,
  Matrix4,
  Transforms,
} from '@cesium/engine';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { pickDrawnPosition } from '../../engine/scenePicks.ts';
import { attempt } from '../../lib/attempt.ts';
import { clamp } from '../../lib/clamp.ts';

/** The camera as it circles a point; angles in radians. */
export interface OrbitPose {
  readonly target: Cartesian3;
  /** Metres from the camera to the target. */
  readonly range: number;
  /** Clockwise from north, 0 to 2π: where the camera looks. */
  readonly heading: number;
  /** Negative when it looks down. */
  readonly pitch: number;
}

export interface OrbitPoseAnimator {
  /** Where a running turn leads; null while the camera rests. */
  readonly destination: OrbitPose | null;
  animate(from: OrbitPose, to: Pick<OrbitPose, 'heading' | 'pitch'>): void;
  cancel(): void;
}

/** Below this the camera stands over its target, and the way between them has no direction. */
const NEARLY_VERTICAL = EngineMath.toRadians(-88.5);

/** Turns the camera about what it looks at, and about an aircraft even while that flies. */
export function createOrbitPoseAnimator(
  viewer: GlobeViewer,
  { now = () => performance.now(), durationMs = 650 } = {},
): OrbitPoseAnimator {
  let destination: OrbitPose | null = null;
  let stop = () => {};

  function cancel(): void {
    stop();
    stop = () => {};
    destination = null;
  }

  return {
    get destination() {
      return destination;
    },
    cancel,
    animate(from, to) {
      cancel();
      const tracked = viewer.trackedEntity;
      const turn = EngineMath.negativePiToPi(to.heading - from.heading);
      const startedAt = now();
      destination = { ...from, ...to };
      stop = listenToScene(viewer.scene.preUpdate, 'Camera turn', () => {
        const progress = clamp((now() - startedAt) / durationMs, 0, 1);
        const eased = progress < 0.5 ? 4 * progress ** 3 : 1 - 4 * (1 - progress) ** 3;
        const target = tracked ? trackedEntityPosition(viewer) : from.target;
        const isPlaced =
          viewer.trackedEntity === tracked &&
          target !== undefined &&
          applyOrbitPose(viewer, {
            target,
            range: from.range,
            heading: from.heading + turn * eased,
            pitch: from.pitch + (to.pitch - from.pitch) * eased,
          });
        if (!isPlaced || progress === 1) cancel();
      });
      governorRequestRender('camera-orientation');
    },
  };
}

/** Null when the camera looks past the Earth. */
export function readOrbitPose(viewer: GlobeViewer): OrbitPose | null {
  const { camera, trackedEntity } = viewer;
  const target = trackedEntity ? trackedEntityPosition(viewer) : screenCenterGroundPoint(viewer);
  if (!target) return null;
  const toLocal = Matrix4.inverseTransformation(Transforms.eastNorthUpToFixedFrame(target), new Matrix4());
  const { x: east, y: north, z: up } = Matrix4.multiplyByPoint(toLocal, camera.positionWC, new Cartesian3());
  const range = Math.hypot(east, north, up);
  if (!Number.isFinite(range) || range < 1) return null;
  const pitch = -Math.asin(clamp(up / range, -1, 1));
  const heading = pitch < NEARLY_VERTICAL ? camera.heading : Math.atan2(-east, -north);
  return { target, range, pitch, heading: EngineMath.zeroToTwoPi(heading) };
}

function applyOrbitPose({ camera, trackedEntity }: GlobeViewer, { target, heading, pitch, range }: OrbitPose): boolean {
  if (!Number.isFinite(heading + pitch + range)) return false;
  const frame = Matrix4.clone(camera.transform);
  camera.lookAt(target, new HeadingPitchRange(heading, pitch, range));
  // The camera goes back to its own frame, or it would stay tied to the target.
  camera.lookAtTransform(trackedEntity ? frame : Matrix4.IDENTITY);
  governorRequestRender('camera-orientation');
  return true;
}

function trackedEntityPosition({ trackedEntity, clock }: GlobeViewer): Cartesian3 | undefined {
  // An aircraft is drawn a little behind its data.
  const drawn = trackedEntity as (Entity & { zlmDisplayPosition?(): Cartesian3 | undefined }) | undefined;
  return drawn?.zlmDisplayPosition?.() ?? trackedEntity?.position?.getValue(clock.currentTime);
}

function screenCenterGroundPoint({ canvas, scene, camera }: GlobeViewer): Cartesian3 | undefined {
  const { clientWidth: width, clientHeight: height } = canvas;
  if (!width || !height) return undefined;
  const center = new Cartesian2(width / 2, height / 2);
  const picks = [
    () => pickDrawnPosition(scene, center),
    () => {
      const ray = camera.getPickRay(center);
      return ray && scene.globe.pick(ray, scene);
    },
    () => camera.pickEllipsoid(center),
  ];
  for (const pick of picks) {
    const point = attempt(pick);
    if (point) return point;
  }
  return undefined;
}
