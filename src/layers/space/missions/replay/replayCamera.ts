import { BoundingSphere, Cartesian3, Math as EngineMath } from '@cesium/engine';
import { radians } from '../../../../../contract/geo.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { smoothstep } from '../../../../lib/smoothstep.ts';
import {
  atHeight,
  cross,
  difference,
  EQUATOR_RADIUS_M,
  geodesicBetween,
  heightOf,
  type Path,
  samplePath,
  unit,
  weightedSum,
} from '../geometry/paths.ts';

/** Where the chase camera stands: beside the vehicle while it climbs, then far enough away for the whole orbit. */

export const PAD_VIEW = { rangeM: 3_500, pitch: radians(-20) };
const MAX_TURN_PER_MS = radians(120) / 1000;
const HORIZON_BELOW_CENTER = radians(10);
/** The camera pulls back during this share of the orbit. */
const PULL_BACK_SHARE = 0.2;

const { lerp } = EngineMath;

/** The way the vehicle goes over the ground. While it climbs straight up, that is read further ahead. */
function cameraHeadingForPath(path: Path, progress: number, fallback = Math.PI): number {
  const here = samplePath(path, progress);
  for (const step of [0.01, 0.025, 0.05, 0.1, 0.2]) {
    const { surfaceDistance, startHeading } = geodesicBetween(here, samplePath(path, progress + step));
    if (surfaceDistance > 10) return EngineMath.zeroToTwoPi(startHeading);
  }
  return fallback;
}

/** Across the direction of flight. */
export function replayInitialCameraHeading(path: Path): number {
  return EngineMath.zeroToTwoPi(cameraHeadingForPath(path, 0) + Math.PI / 2);
}

/** Turns towards 30° off the direction of flight. */
export function nextChaseHeading(heading: number, path: Path, progress: number, frameMs: number): number {
  const turn = EngineMath.negativePiToPi(cameraHeadingForPath(path, progress, heading) + radians(30) - heading);
  const maxTurn = MAX_TURN_PER_MS * clamp(frameMs, 4, 50);
  return EngineMath.zeroToTwoPi(heading + clamp(turn, -maxTurn, maxTurn));
}

export function ascentCameraView(position: Cartesian3): { rangeM: number; pitch: number } {
  const heightM = Math.max(0, heightOf(position));
  const farness = smoothstep(clamp((heightM - 20_000) / 400_000, 0, 1));
  const nearM = Math.min(PAD_VIEW.rangeM + 0.7 * heightM, 900_000);
  const farM = Math.min(180_000 + 3.8 * heightM, 2_400_000);
  const pitch = lerp(PAD_VIEW.pitch, radians(-34), farness);
  // On the way to a high orbit it looks further down, or the Earth would leave the picture.
  const horizon = -Math.acos(EQUATOR_RADIUS_M / (EQUATOR_RADIUS_M + heightM));
  return { rangeM: lerp(nearM, farM, farness), pitch: Math.min(pitch, horizon + HORIZON_BELOW_CENTER) };
}

/** Holds the Earth and the orbit. */
export function replayOrbitFrameSphere(path: Path): BoundingSphere {
  return BoundingSphere.union(
    new BoundingSphere(Cartesian3.ZERO, EQUATOR_RADIUS_M),
    BoundingSphere.fromPoints([...path]),
  );
}

/** A short stretch of the path in the direction of flight, which begins here unless the path ends here. */
export function stretchAt(path: Path, progress: number): [from: Cartesian3, to: Cartesian3] {
  const step = Math.max(0.002, 0.8 / Math.max(2, path.length - 1));
  const from = Math.min(progress, 1 - step);
  return [samplePath(path, from), samplePath(path, from + step)];
}

/** To the left of the vehicle, looking between it and the Earth. Null where the path shows no direction. */
export function replayOrbitCameraPose(path: Path, progress: number, frame: BoundingSphere) {
  const position = samplePath(path, progress);
  const [from, to] = stretchAt(path, progress);
  const up = unit(position);
  const left = cross(up, difference(to, from));
  if (Cartesian3.magnitude(left) < 1) return null;

  const blend = Math.min(1, progress / PULL_BACK_SHARE);
  const heightM = Math.max(0, heightOf(position));
  const view = ascentCameraView(position);
  const pulledM = lerp(view.rangeM, 18_000_000, smoothstep(blend));
  const rangeM = lerp(pulledM, Math.max(pulledM, heightM + 2.4 * EQUATOR_RADIUS_M, 3 * frame.radius), blend);
  const elevation = -lerp(view.pitch, radians(-45), smoothstep(blend));
  const anchor = atHeight(position, lerp(heightM, 0.1 * heightM, blend));
  const target = Cartesian3.lerp(anchor, frame.center, 0.45 * blend, new Cartesian3());
  const direction = weightedSum([unit(left), -Math.cos(elevation)], [up, -Math.sin(elevation)]);
  return {
    destination: weightedSum([target, 1], [direction, -rangeM]),
    orientation: { direction, up: unit(weightedSum([up, 1], [direction, Math.sin(elevation)])) },
  };
}
