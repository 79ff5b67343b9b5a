import { BoundingSphere, Cartesian3, HeadingPitchRange, Intersect, Matrix4 } from '@cesium/engine';
import { type LonLat, radians } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { clamp } from '../../lib/clamp.ts';
import { freeCamera, mayMoveUnasked } from '../../overlay/camera/takeCamera.ts';
import { Horizon } from '../../overlay/world/horizon.ts';
import type { AnnotationRecord, MarkPoint } from './annotation.ts';
import { meanPoint, unwrapped } from './markGeometry.ts';

const PITCH = radians(-35);
const RADIUS_M = { min: 300, unknown: 600, maxOfViewport: 120_000 } as const;
const RADIUS_PER_DIAGONAL = 0.7;

export function flyToMark(viewer: GlobeViewer, record: AnnotationRecord): void {
  const { anchor, to } = record;
  const middle = to
    ? meanPoint([
        [anchor.lon, anchor.lat],
        [to.lon, to.lat],
      ])
    : anchor;
  const radiusM = framingRadiusM(record);
  flyAround(viewer, new BoundingSphere(toCartesian({ ...middle, height: anchor.height }), radiusM), 2.4 * radiusM, 1.8);
}

/** Brings marks into view when none of them is, unless a contact is followed or a film plays. True when it did. */
export function frameOffScreenMarks(viewer: GlobeViewer, records: readonly AnnotationRecord[]): boolean {
  const points = records.flatMap(({ anchor, to }) => (to ? [anchor, to] : [anchor])).map(toCartesian);
  if (points.length === 0 || !mayMoveUnasked(viewer) || isAnyOnScreen(viewer, points)) return false;
  console.info(`[Annotations] auto-framing ${records.length} off-screen mark(s)`);
  const sphere = BoundingSphere.fromPoints(points);
  if (records.length === 1) flyToMark(viewer, records[0]!);
  else flyAround(viewer, sphere, Math.max(900, 2.6 * sphere.radius), 1.6);
  return true;
}

export function framingRadiusM({ ring, polygons, viewport }: AnnotationRecord): number {
  if (ring) {
    const outline = unwrapped(polygons?.flatMap(([outer = []]) => outer) ?? ring);
    const corner = (pick: (a: number, b: number) => number) =>
      outline.reduce((a, b): LonLat => [pick(a[0], b[0]), pick(a[1], b[1])]);
    return Math.max(RADIUS_M.min, RADIUS_PER_DIAGONAL * chordM(corner(Math.min), corner(Math.max)));
  }
  const diagonalM =
    viewport &&
    chordM([viewport.low.longitude, viewport.low.latitude], [viewport.high.longitude, viewport.high.latitude]);
  return diagonalM ? clamp(RADIUS_PER_DIAGONAL * diagonalM, RADIUS_M.min, RADIUS_M.maxOfViewport) : RADIUS_M.unknown;
}

function isAnyOnScreen({ camera }: GlobeViewer, points: readonly Cartesian3[]): boolean {
  const view = camera.frustum.computeCullingVolume(camera.positionWC, camera.directionWC, camera.upWC);
  const horizon = new Horizon();
  horizon.setCamera(camera.positionWC);
  return points.some(
    (point) =>
      view.computeVisibility(new BoundingSphere(point, 1)) !== Intersect.OUTSIDE && horizon.isPointVisible(point),
  );
}

function flyAround({ camera }: GlobeViewer, sphere: BoundingSphere, rangeM: number, duration: number): void {
  freeCamera();
  const offset = new HeadingPitchRange(camera.heading, PITCH, rangeM);
  camera.flyToBoundingSphere(sphere, { duration, offset, endTransform: Matrix4.IDENTITY });
}

function chordM(from: LonLat, to: LonLat): number {
  return Cartesian3.distance(Cartesian3.fromDegrees(...from), Cartesian3.fromDegrees(...to));
}

export function toCartesian({ lon, lat, height }: MarkPoint): Cartesian3 {
  return Cartesian3.fromDegrees(lon, lat, height);
}
