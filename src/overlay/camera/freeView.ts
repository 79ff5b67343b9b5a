import {
  type BoundingSphere,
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

/** The part of the globe's canvas that no panel, sheet or bar covers, in CSS pixels from the canvas's corner. */
export function freeView(canvas: HTMLElement): LabelRect {
  return largestGap({ x: 0, y: 0, w: canvas.clientWidth, h: canvas.clientHeight }, measureOccluders(canvas));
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
  /** From where the target is seen. Range 0 fits the whole sphere into the free part. */
  offset?: HeadingPitchRange;
}

/** As the camera's own `flyToBoundingSphere`, but the sphere comes to lie in the middle of the free part of the view. */
export function flyToFreeView(
  viewer: GlobeViewer,
  { center, radius }: BoundingSphere,
  { offset = new HeadingPitchRange(0, -CesiumMath.PI_OVER_FOUR, 0), ...flight }: FreeViewFlightOptions = {},
): void {
  const { camera, canvas, scene } = viewer;
  const free = freeView(canvas);
  const { minimumZoomDistance, maximumZoomDistance } = scene.screenSpaceCameraController;
  const fitted = (2 * radius * focalLengthPx(viewer)) / Math.min(free.w, free.h);
  const range = offset.range || CesiumMath.clamp(fitted, minimumZoomDistance, maximumZoomDistance);
  const { position, direction, up } = poseBeside(viewer, free, { ...offset, range });
  const frame = Transforms.eastNorthUpToFixedFrame(center);
  camera.flyTo({
    ...flight,
    destination: Matrix4.multiplyByPoint(frame, position, position),
    orientation: {
      direction: Matrix4.multiplyByPointAsVector(frame, direction, direction),
      up: Matrix4.multiplyByPointAsVector(frame, up, up),
    },
  });
}

/**
 * The camera's pose in the target's east-north-up frame that shows the target in the middle of `free`. The camera stands
 * where `from` says and turns away from the target, but keeps the horizon level and never tips over backwards: where it
 * would, it moves sideways.
 */
export function poseBeside(
  viewer: GlobeViewer,
  free: LabelRect,
  { heading, pitch, range }: Pick<HeadingPitchRange, 'heading' | 'pitch' | 'range'>,
): { position: Cartesian3; direction: Cartesian3; up: Cartesian3 } {
  const { clientWidth, clientHeight } = viewer.canvas;
  const focalPx = focalLengthPx(viewer);
  const toRight = (free.x + free.w / 2 - clientWidth / 2) / focalPx;
  const upwards = (clientHeight / 2 - free.y - free.h / 2) / focalPx;
  const tilt = Math.max(-CesiumMath.PI_OVER_TWO, pitch - Math.atan(upwards));
  const [sin, cos] = [Math.sin(heading), Math.cos(heading)];
  const direction = new Cartesian3(sin * Math.cos(tilt), cos * Math.cos(tilt), Math.sin(tilt));
  const up = new Cartesian3(-sin * Math.sin(tilt), -cos * Math.sin(tilt), Math.cos(tilt));
  // From the camera to the target, where the camera's forward part is 1.
  const sight = new Cartesian3(
    direction.x + upwards * up.x + toRight * cos,
    direction.y + upwards * up.y - toRight * sin,
    direction.z + upwards * up.z,
  );
  const position = Cartesian3.multiplyByScalar(sight, -range / Cartesian3.magnitude(sight), sight);
  return { position, direction, up };
}

/** How many pixels wide something appears that is as wide as it is far away. */
function focalLengthPx({ camera, canvas }: GlobeViewer): number {
  const { fovy = CesiumMath.PI_OVER_THREE } = camera.frustum as PerspectiveFrustum;
  return canvas.clientHeight / 2 / Math.tan(fovy / 2);
}
