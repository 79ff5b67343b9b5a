import { Cartesian2, Cartesian3, Ellipsoid, PerspectiveFrustum, SceneTransforms } from '@cesium/engine';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { clamp } from '../lib/clamp.ts';

/**
 * The keyhole is the circle in the middle of the viewport in which the globe shows at full strength. Whoever paints
 * over the globe reads it here, so that everything fades along the same edge.
 */

/** Radius of the keyhole, in halves of the viewport's height. */
const KEYHOLE_OUTER_RADIUS = 1.05;
/** Width of the fade beyond the edge, in keyhole radii. */
const KEYHOLE_LABEL_FEATHER_RATIO = 0.07;
const KEYHOLE_LABEL_FEATHER_MAX_RATIO = 0.4;
/** How much of a label remains beyond the fade. */
const KEYHOLE_OUTSIDE_OPACITY_DEFAULT = 0.01;
/** Room between globe and keyhole edge from which the whole globe counts as inside, and down to which it stays so. */
export const GLOBE_ENTER_CLEARANCE_PX = 24;
const GLOBE_EXIT_CLEARANCE_PX = 12;
/** A direction closer to the line of sight than this has no angle on screen that could be trusted. */
const CELESTIAL_PLANE_EPSILON = 0.045;
export const CELESTIAL_MAX_FRAME_RATE = 30;
export const CELESTIAL_MAX_BACKING_PIXELS = 2_000_000;
export const CELESTIAL_MAX_BACKING_DIMENSION = 1600;

/** In CSS pixels of the globe's canvas; all zero when there is no viewport. */
export interface KeyholeGeometry {
  centerX: number;
  centerY: number;
  radius: number;
  featherPx: number;
}

export interface KeyholeFadeTuning {
  /** Width of the fade in keyhole radii, 0 to 0.4. */
  fadeRatio: number;
  outsideOpacity: number;
}

/** Where the Earth appears in the viewport, in CSS pixels, beside the keyhole of that viewport. */
export interface EarthDisc {
  earthCenterX: number;
  earthCenterY: number;
  earthRadius: number;
  keyholeCenterX: number;
  keyholeCenterY: number;
  keyholeRadius: number;
}

export interface CelestialScreenAngle {
  /** Radians, clockwise from the right-hand direction. */
  angle: number;
  opacity: number;
  /** False when the direction points along the line of sight, where only the fallback angle makes sense. */
  stable: boolean;
}

const tuning: KeyholeFadeTuning = {
  fadeRatio: KEYHOLE_LABEL_FEATHER_RATIO,
  outsideOpacity: KEYHOLE_OUTSIDE_OPACITY_DEFAULT,
};

let isShaded = false;

/** Whether the globe lies in the dark outside the keyhole. */
export function isKeyholeShaded(): boolean {
  return isShaded;
}

export function setKeyholeShaded(shaded: boolean): void {
  isShaded = shaded;
}

export function getKeyholeFadeTuning(): KeyholeFadeTuning {
  return { ...tuning };
}

/** Changes what is given as a finite number and returns the whole tuning. Every painter sees it at once. */
export function setKeyholeFadeTuning({
  fadeRatio,
  outsideOpacity,
}: Partial<KeyholeFadeTuning> = {}): KeyholeFadeTuning {
  if (Number.isFinite(fadeRatio)) tuning.fadeRatio = clamp(fadeRatio!, 0, KEYHOLE_LABEL_FEATHER_MAX_RATIO);
  if (Number.isFinite(outsideOpacity)) tuning.outsideOpacity = clamp(outsideOpacity!, 0, 1);
  return getKeyholeFadeTuning();
}

/** Painters that draw every frame pass the same `result` each time. */
export function getKeyholeGeometry(
  width: number | string,
  height: number | string,
  result: KeyholeGeometry = { centerX: 0, centerY: 0, radius: 0, featherPx: 0 },
): KeyholeGeometry {
  const w = Number(width);
  const h = Number(height);
  const visible = w > 0 && h > 0;
  result.centerX = visible ? w / 2 : 0;
  result.centerY = visible ? h / 2 : 0;
  result.radius = visible ? (h / 2) * KEYHOLE_OUTER_RADIUS : 0;
  result.featherPx = result.radius * tuning.fadeRatio;
  return result;
}

export function keyholeLabelAlpha(x: number, y: number, width: number, height: number): number {
  return keyholeLabelAlphaFromGeometry(x, y, getKeyholeGeometry(width, height));
}

/** 1 within the keyhole, falling to the outside opacity across the fade. */
export function keyholeLabelAlphaFromGeometry(x: number, y: number, keyhole: KeyholeGeometry | null): number {
  if (!keyhole || !(keyhole.radius > 0)) return 0;
  const dx = x - keyhole.centerX;
  const dy = y - keyhole.centerY;
  // `Math.hypot` leaves garbage with every call, and this runs for every label in every frame.
  const beyond = Math.sqrt(dx * dx + dy * dy) - keyhole.radius;
  if (!Number.isFinite(beyond)) return 0;
  if (beyond <= 0) return 1;
  if (!(beyond < keyhole.featherPx)) return tuning.outsideOpacity;
  return 1 - (1 - tuning.outsideOpacity) * (beyond / keyhole.featherPx);
}

/** Folds an angle into [0, 2π). */
function normalizeAngle(radians: number): number {
  const remainder = radians % (2 * Math.PI);
  return remainder < 0 ? remainder + 2 * Math.PI : remainder;
}

export function circularAngleDistance(a: number, b: number): number {
  const distance = Math.abs(normalizeAngle(a) - normalizeAngle(b));
  return Math.min(distance, 2 * Math.PI - distance);
}

export function isCelestialRingStyleSupported(styleId: string): boolean {
  return styleId === 'normal';
}

/** The screen angle of a unit direction, given by its parts along the camera's right and up axes. */
export function celestialScreenAngle(x: number, y: number, fallbackAngle = 0): CelestialScreenAngle {
  const length = Math.hypot(x, y);
  if (!(length >= CELESTIAL_PLANE_EPSILON) || length === Infinity) {
    return {
      angle: Number.isFinite(fallbackAngle) ? normalizeAngle(fallbackAngle) : 0,
      opacity: Number.isFinite(length) ? clamp(length / CELESTIAL_PLANE_EPSILON, 0, 1) : 0,
      stable: false,
    };
  }
  return {
    angle: normalizeAngle(Math.atan2(-y, x)),
    opacity: clamp((length - CELESTIAL_PLANE_EPSILON) / 0.16, 0.28, 1),
    stable: true,
  };
}

/** Takes less room to stay inside than to enter, so that the answer doesn't flicker at the edge. */
export function isFullGlobeInsideKeyhole(disc: EarthDisc | null, wasInside = false): boolean {
  if (!disc || !(disc.earthRadius > 0) || !(disc.keyholeRadius > 0)) return false;
  const offset = Math.hypot(disc.earthCenterX - disc.keyholeCenterX, disc.earthCenterY - disc.keyholeCenterY);
  const clearance = disc.keyholeRadius - (offset + disc.earthRadius);
  return Number.isFinite(clearance) && clearance >= (wasInside ? GLOBE_EXIT_CLEARANCE_PX : GLOBE_ENTER_CLEARANCE_PX);
}

/** The whole globe must fit into the page's shorter side; labels fade by the page's height alone. */
export function ringKeyholeRadius(width: number, height: number): number {
  return getKeyholeGeometry(width, Math.min(width, height)).radius;
}

/** Apparent radius of the Earth in pixels; null from inside it or without a sensible camera. */
export function earthDiscScreenRadius(distanceM: number, viewportHeight: number, fovyRad: number): number | null {
  const radiusM = Ellipsoid.WGS84.maximumRadius;
  if (!(distanceM > radiusM) || !(viewportHeight > 0) || !(fovyRad > 0 && fovyRad < Math.PI)) return null;
  const radius = ((viewportHeight / 2) * Math.tan(Math.asin(radiusM / distanceM))) / Math.tan(fovyRad / 2);
  return Number.isFinite(radius) && radius > 0 ? radius : null;
}

const windowScratch = new Cartesian2();
const directionScratch = new Cartesian3();

/** Null when the camera is too close to the Earth's centre, or looks away from it. */
export function projectEarthDiscToViewport(
  viewer: Pick<GlobeViewer, 'camera' | 'scene'> | null,
  width: number,
  height: number,
  windowResult: Cartesian2 = windowScratch,
  directionResult: Cartesian3 = directionScratch,
): EarthDisc | null {
  if (!viewer?.camera || !viewer.scene || !(width > 0) || !(height > 0)) return null;
  const { positionWC, directionWC, frustum } = viewer.camera;
  const distanceM = Cartesian3.magnitude(positionWC);
  const fovyRad = frustum instanceof PerspectiveFrustum ? (frustum.fovy ?? Number.NaN) : Number.NaN;
  const earthRadius = earthDiscScreenRadius(distanceM, height, fovyRad);
  if (earthRadius === null) return null;
  const towardsCenter = Cartesian3.negate(positionWC, directionResult);
  if (!(Cartesian3.dot(directionWC, towardsCenter) > 0)) return null;
  const center = SceneTransforms.worldToWindowCoordinates(viewer.scene, Cartesian3.ZERO, windowResult);
  if (!center || !Number.isFinite(center.x) || !Number.isFinite(center.y)) return null;
  const keyhole = getKeyholeGeometry(width, height);
  return {
    earthCenterX: center.x,
    earthCenterY: center.y,
    earthRadius,
    keyholeCenterX: keyhole.centerX,
    keyholeCenterY: keyhole.centerY,
    keyholeRadius: ringKeyholeRadius(width, height),
  };
}
