import { Cartesian3, Matrix4, Transforms } from '@cesium/engine';
import { destinationOf, type LatLon, radians } from '../../../../../contract/geo.ts';
import { FNV_OFFSET_BASIS, fnvStep } from '../../../../lib/fnv1a.ts';
import { type CctvPose, MIN_RANGE_M } from './pose.ts';

const FRUSTUM_ASPECT = 16 / 9;
const CAP_CLEARANCE_M = 2;
/** Measured ground raises the cap by at most this much beyond what flat ground asks. */
const MAX_EXTRA_LIFT_M = 60;
const LABEL_LIFT_M = 1.2;

/** Nine points under the cap: its bottom, middle and top row, each from the left. */
export const FOOTPRINT_SUPPORT_KEYS = ['bl', 'bm', 'br', 'ml', 'mc', 'mr', 'tl', 'tm', 'tr'] as const;
/** Ground heights above the ellipsoid, by support key. */
export type Supports = Readonly<Partial<Record<string, number>>>;

type FrustumDimensions = ReturnType<typeof frustumDimensions>;

interface Spot extends LatLon {
  /** Above the ellipsoid. */
  readonly alt: number;
}

/** The cap is the far rectangle, on which the picture stands. */
export interface FrustumGeometry {
  readonly rangeM: number;
  readonly halfW: number;
  readonly halfH: number;
  readonly groundAltM: number;
  readonly mount: Spot;
  readonly capCenter: Spot;
  readonly corners: Readonly<Record<'tl' | 'tr' | 'br' | 'bl', Spot>>;
  readonly topCenter: Spot;
}

export type FrustumPositions = Readonly<
  Record<'mount' | 'capCenter' | 'tl' | 'tr' | 'br' | 'bl' | 'label', Cartesian3>
>;

function frustumDimensions({ rangeM, pitchDeg, fovDeg }: Pick<CctvPose, 'rangeM' | 'pitchDeg' | 'fovDeg'>) {
  const pitch = radians(pitchDeg);
  const halfW = rangeM * Math.tan(radians(fovDeg) / 2);
  const halfH = halfW / FRUSTUM_ASPECT;
  return {
    halfW,
    halfH,
    /** From the mount to the cap's centre. */
    horiz: rangeM * Math.cos(pitch),
    vert: rangeM * Math.sin(pitch),
    /** From the cap's centre to its top edge. */
    upVert: Math.cos(pitch) * halfH,
    upHoriz: -Math.sin(pitch) * halfH,
  };
}

/** The frustum of a pose on this ground, its cap lifted until it is clear of the ground. */
export function computeFrustumGeometry(pose: CctvPose, groundAltM: number, supports?: Supports): FrustumGeometry {
  const size = frustumDimensions(pose);
  const mountAltM = groundAltM + pose.mountHeightM;
  const unliftedM = mountAltM + size.vert;
  const flatM = liftAboveSupports(unliftedM, size, undefined, groundAltM, CAP_CLEARANCE_M);
  const measuredM = liftAboveSupports(unliftedM, size, supports, groundAltM, CAP_CLEARANCE_M);
  const capAltM = unliftedM + flatM + Math.min(MAX_EXTRA_LIFT_M, Math.max(0, measuredM - flatM));
  const spot = (row: number, column: number) => ({
    ...underCap(pose, size, row, column),
    alt: capAltM + row * size.upVert,
  });
  return {
    rangeM: pose.rangeM,
    halfW: size.halfW,
    halfH: size.halfH,
    groundAltM,
    mount: { lat: pose.lat, lon: pose.lon, alt: mountAltM },
    capCenter: spot(0, 0),
    corners: { tl: spot(1, -1), tr: spot(1, 1), br: spot(-1, 1), bl: spot(-1, -1) },
    topCenter: spot(1, 0),
  };
}

export function frustumCartesians({ mount, capCenter, corners, topCenter }: FrustumGeometry): FrustumPositions {
  const world = ({ lat, lon, alt }: Spot, liftM = 0) => Cartesian3.fromDegrees(lon, lat, alt + liftM);
  return {
    mount: world(mount),
    capCenter: world(capCenter),
    tl: world(corners.tl),
    tr: world(corners.tr),
    br: world(corners.br),
    bl: world(corners.bl),
    label: world(topCenter, LABEL_LIFT_M),
  };
}

/** The directions at a place and those of a camera there, as earth-fixed unit vectors. */
export function poseAxes({ headingDeg, pitchDeg }: Pick<CctvPose, 'headingDeg' | 'pitchDeg'>, position: Cartesian3) {
  const frame = Transforms.eastNorthUpToFixedFrame(position);
  const world = (east: number, north: number, up: number) =>
    Matrix4.multiplyByPointAsVector(frame, new Cartesian3(east, north, up), new Cartesian3());
  const [sinH, cosH] = [Math.sin(radians(headingDeg)), Math.cos(radians(headingDeg))];
  const [sinP, cosP] = [Math.sin(radians(pitchDeg)), Math.cos(radians(pitchDeg))];
  return {
    east: world(1, 0, 0),
    north: world(0, 1, 0),
    up: world(0, 0, 1),
    /** The heading, level. */
    forward: world(sinH, cosH, 0),
    right: world(cosH, -sinH, 0),
    view: world(sinH * cosP, cosH * cosP, sinP),
    /** Towards the top of the picture. */
    pictureUp: world(-sinP * sinH, -sinP * cosH, cosP),
  };
}

/** Lays a unit square into the cap, its front towards the mount. */
export function planeMatrixFor(pose: CctvPose, { halfW, halfH }: FrustumGeometry, capCenter: Cartesian3): Matrix4 {
  const { right, pictureUp, view } = poseAxes(pose, capCenter);
  const column = ({ x, y, z }: Cartesian3, scale: number, w = 0) => [x * scale, y * scale, z * scale, w];
  return Matrix4.fromColumnMajorArray([
    ...column(right, 2 * halfW),
    ...column(pictureUp, 2 * halfH),
    ...column(view, -1),
    ...column(capCenter, 1, 1),
  ]);
}

/** In the order of `FOOTPRINT_SUPPORT_KEYS`. */
export function footprintSupports(pose: CctvPose): LatLon[] {
  const size = frustumDimensions(pose);
  return FOOTPRINT_SUPPORT_KEYS.map((_, index) => underCap(pose, size, rowOf(index), (index % 3) - 1));
}

/** How far the cap must rise for every row to clear the ground below it. */
function liftAboveSupports(
  capAltM: number,
  { upVert }: FrustumDimensions,
  supports: Supports | undefined,
  fallbackGroundM: number,
  clearanceM: number,
): number {
  const needs = FOOTPRINT_SUPPORT_KEYS.map((key, index) => {
    const groundM = Number.isFinite(supports?.[key]) ? supports![key]! : fallbackGroundM;
    return groundM + clearanceM - (capAltM + rowOf(index) * upVert);
  });
  return Math.max(0, ...needs);
}

/** Tells whether measured supports still belong to a pose. */
export function footprintPoseHash({ lat, lon, headingDeg, pitchDeg, fovDeg, rangeM, mountHeightM }: CctvPose): string {
  const rest = [headingDeg, pitchDeg, fovDeg, rangeM, mountHeightM].map((value) => value.toFixed(1));
  const text = [lat.toFixed(6), lon.toFixed(6), ...rest].join('|');
  return `p1-${[...text].reduce((hash, letter) => fnvStep(hash, letter.charCodeAt(0)), FNV_OFFSET_BASIS).toString(36)}`;
}

/** The range that ends just before an obstacle; null when the obstacle lies beyond it. */
export function activationProbeClampRange(rangeM: number, hitDistanceM: number): number | null {
  return hitDistanceM > 0 && hitDistanceM < rangeM ? Math.max(MIN_RANGE_M, hitDistanceM - 4) : null;
}

/** Steps of the golden angle: neighbours in the list get hues far apart. */
export const viewshedHueForIndex = (index: number) => (index * 137.50776405003785) % 360;

const rowOf = (supportIndex: number) => Math.floor(supportIndex / 3) - 1;

function underCap({ lat, lon, headingDeg }: CctvPose, size: FrustumDimensions, row: number, column: number): LatLon {
  const centre = destinationOf(lat, lon, headingDeg, size.horiz);
  const side = destinationOf(centre.lat, centre.lon, headingDeg + 90, column * size.halfW);
  return destinationOf(side.lat, side.lon, headingDeg, row * size.upHoriz);
}
