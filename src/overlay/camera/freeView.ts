import {
  type BoundingSphere,
  type Camera,
  Cartesian2,
  Cartesian3,
  Math as CesiumMath,
  HeadingPitchRange,
  Matrix4,
  type PerspectiveFrustum,
  Transforms,
} from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { LabelRect } from '../labels/labelGrid.ts';
import { measureOccluders } from '../world/occluders.ts';

/** Something followed needs so much room on each side, for its card too. */
const MIN_ROOM_PX = { x: 160, y: 60 };
/** From its middle to the upper edge of its card. */
const CARD_REACH_PX = 134;
/** At least so high above its target's horizon the camera stays when it moves aside. */
const MIN_ELEVATION = CesiumMath.PI_OVER_FOUR;

/** A tray of the dock that isn't pinned closes when one has chosen a place in it, or turns to the globe. */
const CLOSING_TRAY = ':not(.dock-pinned) > .dock-popover-content';

/** Reading the page's layout is dear. */
const MEASURE_INTERVAL_MS = 250;
/** How long the picture takes for most of the way when a panel opens or closes. */
const GLIDE_MS = 150;

/** The part of the globe's canvas that no panel, sheet or bar covers, in CSS pixels from the canvas's corner. */
export function freeView(canvas: HTMLElement, ignored?: string): LabelRect {
  return largestGap({ x: 0, y: 0, w: canvas.clientWidth, h: canvas.clientHeight }, measureOccluders(canvas, ignored));
}

/**
 * The free rectangle in which something round can be shown largest; of two alike, the larger one. All of the view when
 * nothing is free.
 */
export function largestGap(view: LabelRect, covered: readonly LabelRect[]): LabelRect {
  const [right, bottom] = [view.x + view.w, view.y + view.h];
  const edges = [view.y, bottom, ...covered.flatMap(({ y, h }) => [y, y + h])].filter(
    (y) => y >= view.y && y <= bottom,
  );
  const rows = [...new Set(edges)].sort((a, b) => a - b);
  let best = view;
  let bestSize = 0;
  for (const [index, top] of rows.entries()) {
    for (const low of rows.slice(index + 1)) {
      const between = covered.filter(({ y, h }) => y < low && y + h > top).sort((a, b) => a.x - b.x);
      let from = view.x;
      for (const { x, w } of [...between, { x: right, w: 0 }]) {
        const gap = { x: from, y: top, w: Math.min(x, right) - from, h: low - top };
        const size = gap.w > 0 ? gap.w * gap.h * Math.min(gap.w, gap.h) : 0;
        if (size > bestSize) [best, bestSize] = [gap, size];
        from = Math.max(from, x + w);
      }
    }
  }
  return best;
}

type FlightOptions = Omit<NonNullable<Parameters<GlobeViewer['camera']['flyToBoundingSphere']>[1]>, 'offset'>;

export interface FreeViewFlightOptions extends FlightOptions {
  /** From where the target is seen: from this range, or from as far as it takes to fit the sphere into the free part. */
  offset?: HeadingPitchRange;
}

/** As the camera's own `flyToBoundingSphere`, but the sphere comes to lie in the middle of the free part of the view. */
export function flyToFreeView(
  viewer: GlobeViewer,
  { center, radius }: BoundingSphere,
  { offset = new HeadingPitchRange(0, -CesiumMath.PI_OVER_FOUR, 0), ...flight }: FreeViewFlightOptions = {},
): void {
  const { canvas, scene } = viewer;
  const free = freeView(canvas, CLOSING_TRAY);
  const { minimumZoomDistance, maximumZoomDistance } = scene.screenSpaceCameraController;
  const fitted = (2 * radius * focalLengthPx(viewer)) / Math.min(free.w, free.h);
  const range = Math.max(offset.range, CesiumMath.clamp(fitted, minimumZoomDistance, maximumZoomDistance));
  flyBeside(viewer, middleOf(free), center, new HeadingPitchRange(offset.heading, offset.pitch, range), flight);
}

/** Flies to where a target is seen at `point` of the canvas. */
export function flyBeside(
  viewer: GlobeViewer,
  point: Cartesian2,
  target: Cartesian3,
  offset: HeadingPitchRange,
  flight: FlightOptions,
): void {
  const { position, direction, up } = poseBeside(viewer, point, eastNorthUp(offset), Cartesian3.magnitude(target));
  const frame = Transforms.eastNorthUpToFixedFrame(target);
  viewer.camera.flyTo({
    ...flight,
    destination: Matrix4.multiplyByPoint(frame, position, position),
    orientation: {
      direction: Matrix4.multiplyByPointAsVector(frame, direction, direction),
      up: Matrix4.multiplyByPointAsVector(frame, up, up),
    },
  });
}

/** Turns a camera in its target's frame, so that the target is seen at `point` of the canvas. */
function turnBeside(viewer: GlobeViewer, point: Cartesian2): void {
  const { camera } = viewer;
  const earthRadiusM = Cartesian3.magnitude(Matrix4.getTranslation(camera.transform, new Cartesian3()));
  const { position, direction, up } = poseBeside(viewer, point, camera.position, earthRadiusM);
  Cartesian3.clone(position, camera.position);
  Cartesian3.clone(direction, camera.direction);
  Cartesian3.clone(up, camera.up);
  Cartesian3.cross(direction, up, camera.right);
}

/**
 * Shows what the camera looks at beside a panel that covers the middle of the view. The returned function runs in every
 * frame, while the camera is in its target's frame.
 */
export function keepFromPanels(viewer: GlobeViewer): () => void {
  const { camera, canvas } = viewer;
  let goal = followPoint(canvas);
  const point = goal.clone();
  let drawnAtMs = performance.now();
  let measuredAtMs = drawnAtMs;
  let wasAside = false;
  /** Where the last frame left the camera, seen by itself. */
  const left = new Cartesian3();
  return () => {
    const nowMs = performance.now();
    if (nowMs - measuredAtMs > MEASURE_INTERVAL_MS) [goal, measuredAtMs] = [followPoint(canvas), nowMs];
    Cartesian2.lerp(goal, point, Math.exp((drawnAtMs - nowMs) / GLIDE_MS), point);
    drawnAtMs = nowMs;
    const isAside = Math.hypot(point.x - canvas.clientWidth / 2, point.y - canvas.clientHeight / 2) > 1;
    // In the middle the target stays there by itself, and the user may look around.
    if ((isAside || wasAside) && !Matrix4.equals(camera.transform, Matrix4.IDENTITY)) {
      if (wasAside) zoomOnTarget(viewer, left);
      turnBeside(viewer, point);
      positionSeenBy(camera, left);
    }
    wasAside = isAside;
  };
}

/**
 * The engine zooms along the middle of the view, by a share of the way to the ground there, and would pass a target beside
 * it. This goes the same share of the way to the target. `left` is the position before.
 */
function zoomOnTarget({ camera, canvas }: GlobeViewer, left: Cartesian3): void {
  const { position, direction } = camera;
  const now = positionSeenBy(camera, new Cartesian3());
  const range = Cartesian3.magnitude(left);
  const zoomedM = now.z - left.z;
  // Turning round the target changes none of the three.
  if (zoomedM === 0 || Math.hypot(now.x - left.x, now.y - left.y) > CesiumMath.EPSILON6 * range) return;
  const ground = camera.pickEllipsoid(new Cartesian2(canvas.clientWidth / 2, canvas.clientHeight / 2));
  const toGroundM = ground ? Cartesian3.distance(camera.positionWC, ground) + zoomedM : 0;
  const share = Math.min(zoomedM / Math.max(range, toGroundM), 0.9);
  Cartesian3.subtract(position, Cartesian3.multiplyByScalar(direction, zoomedM, now), position);
  Cartesian3.multiplyByScalar(position, 1 - share, position);
}

/** The camera's position in its target's frame, along the camera's own axes: right, up and ahead. */
function positionSeenBy({ position, right, up, direction }: Camera, result: Cartesian3): Cartesian3 {
  const { dot } = Cartesian3;
  return Cartesian3.fromElements(dot(position, right), dot(position, up), dot(position, direction), result);
}

/**
 * The point of the canvas where something followed should stand: the middle, as long as that can be seen, else the middle
 * of the free part. If that is low, it stands further down, so that its card fits in above it.
 */
export function followPoint(canvas: HTMLElement): Cartesian2 {
  const free = freeView(canvas);
  const [x, y] = [canvas.clientWidth / 2, canvas.clientHeight / 2];
  const isFree =
    Math.min(x - free.x, free.x + free.w - x) > MIN_ROOM_PX.x &&
    Math.min(y - free.y, free.y + free.h - y) > MIN_ROOM_PX.y;
  if (isFree) return new Cartesian2(x, y);
  const point = middleOf(free);
  point.y = Math.max(point.y, free.y + Math.min(CARD_REACH_PX, free.h - MIN_ROOM_PX.y));
  return point;
}

/** How far a point of the canvas lies to the right of the middle and above it, as shares of the distance straight ahead. */
export function besideMiddle(viewer: GlobeViewer, { x, y }: Cartesian2): readonly [toRight: number, upwards: number] {
  const { clientWidth, clientHeight } = viewer.canvas;
  const focalPx = focalLengthPx(viewer);
  return [(x - clientWidth / 2) / focalPx, (clientHeight / 2 - y) / focalPx];
}

/** From how far straight above it a target can still be shown at `point`. Farther away, the Earth stays in the middle. */
export function maxRangeBeside(viewer: GlobeViewer, target: Cartesian3, point: Cartesian2): number {
  const aside = Math.hypot(...besideMiddle(viewer, point));
  return Cartesian3.magnitude(target) * (Math.cos(MIN_ELEVATION) / aside - Math.sin(MIN_ELEVATION));
}

/**
 * The camera's pose that shows a target at `point` of the canvas, in the target's east-north-up frame. The camera stays at
 * `from` and turns away from the target with a level horizon. It never looks past straight down, where north and south
 * change places: it moves aside instead, as long as the target is seen from well above.
 */
function poseBeside(
  viewer: GlobeViewer,
  point: Cartesian2,
  from: Cartesian3,
  earthRadiusM: number,
): { position: Cartesian3; direction: Cartesian3; up: Cartesian3 } {
  const [toRight, upwards] = besideMiddle(viewer, point);
  const range = Cartesian3.magnitude(from);
  const ratio = range / earthRadiusM;
  /** From the camera to the target, over the ground. */
  let azimuth = Math.atan2(-from.x, -from.y);
  let elevation = Math.asin(CesiumMath.clamp(from.z / range, -1, 1));
  /** How far round the Earth the camera stands from the target. */
  let arc = Math.atan2(ratio * Math.cos(elevation), 1 + ratio * Math.sin(elevation));

  // The way from the camera to the target is as long as this when its forward part is 1.
  const length = Math.hypot(1, toRight, upwards);
  const steepness = (-Math.sin(elevation + arc) * length) / Math.hypot(1, upwards);
  let pitch = Math.asin(CesiumMath.clamp(steepness, -1, 1)) - Math.atan(upwards);
  let turn = Math.atan2(toRight, Math.cos(pitch) - upwards * Math.sin(pitch));
  if (pitch < -CesiumMath.PI_OVER_TWO || steepness < -1 - CesiumMath.EPSILON9) {
    pitch = -CesiumMath.PI_OVER_TWO;
    turn = Math.atan2(toRight, upwards);
    // Straight above the target, the way to it has no direction yet.
    if (Math.hypot(from.x, from.y) < CesiumMath.EPSILON6 * range) azimuth += turn;
    const offCenter = Math.min(
      Math.atan(Math.hypot(toRight, upwards)),
      Math.atan2(Math.cos(MIN_ELEVATION), ratio + Math.sin(MIN_ELEVATION)),
    );
    arc = Math.asin(ratio * Math.sin(offCenter));
    elevation = CesiumMath.PI_OVER_TWO - offCenter - arc;
  }

  /** From the camera's own frame, which leans towards the target, to the target's. */
  const toTargetFrame = (ahead: number, right: number, up: number) => {
    const level = ahead * Math.cos(arc) - up * Math.sin(arc);
    return new Cartesian3(
      level * Math.sin(azimuth) + right * Math.cos(azimuth),
      level * Math.cos(azimuth) - right * Math.sin(azimuth),
      ahead * Math.sin(arc) + up * Math.cos(arc),
    );
  };
  const [sin, cos] = [Math.sin(pitch), Math.cos(pitch)];
  return {
    position: eastNorthUp(new HeadingPitchRange(azimuth, -elevation, range)),
    direction: toTargetFrame(cos * Math.cos(turn), -cos * Math.sin(turn), sin),
    up: toTargetFrame(-sin * Math.cos(turn), sin * Math.sin(turn), cos),
  };
}

/** Where the camera stands, seen from its target. */
function eastNorthUp({ heading, pitch, range }: HeadingPitchRange): Cartesian3 {
  return new Cartesian3(
    -range * Math.sin(heading) * Math.cos(pitch),
    -range * Math.cos(heading) * Math.cos(pitch),
    -range * Math.sin(pitch),
  );
}

function middleOf({ x, y, w, h }: LabelRect): Cartesian2 {
  return new Cartesian2(x + w / 2, y + h / 2);
}

/** How many pixels wide something appears that is as wide as it is far away. */
function focalLengthPx({ camera, canvas }: GlobeViewer): number {
  const { fovy = CesiumMath.PI_OVER_THREE } = camera.frustum as PerspectiveFrustum;
  return canvas.clientHeight / 2 / Math.tan(fovy / 2);
}
