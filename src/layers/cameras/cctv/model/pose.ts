import type { CameraGroundHeights } from '../../../../../contract/cameras.ts';
import { radians, wrapDeg360 } from '../../../../../contract/geo.ts';
import { offsetDegrees } from '../../../../../contract/seedCameras.ts';
import { safeNumber } from '../../../../../contract/values.ts';
import { clamp } from '../../../../lib/clamp.ts';

/** The user's corrections to a camera's base pose. */
export type CctvCalibration = {
  readonly offsetNorthM: number;
  readonly offsetEastM: number;
  readonly headingDeg: number;
  readonly pitchDeg: number;
  readonly fovDeg: number;
  readonly rangeScale: number;
  readonly heightM: number;
};

export interface CctvPose {
  lat: number;
  lon: number;
  /** Clockwise from north. */
  headingDeg: number;
  /** Negative is down. */
  pitchDeg: number;
  /** Horizontal. */
  fovDeg: number;
  rangeM: number;
  /** Above the ground. */
  mountHeightM: number;
}

/** Its own pose fields are the effective pose: `basePose` plus `calibration`. */
export interface CctvCamera extends CctvPose {
  readonly id: string;
  readonly name: string;
  readonly cityId: string;
  readonly city: string;
  readonly provider: string;
  readonly sourceKind: string;
  readonly feedType: string;
  readonly feedConfigured: boolean;
  readonly headingConfidence: string;
  readonly groundElevationM: number;
  /** Of the mount. */
  absoluteHeightM: number;
  readonly license: string;
  readonly credit: string;
  readonly code: string;
  readonly groundHeights: CameraGroundHeights | null;
  readonly poseSource: 'curated' | null;
  readonly basePose: Readonly<CctvPose>;
  calibration: CctvCalibration;
  /** "manual" once the user has saved a calibration. */
  calSource: 'manual' | null;
}

/** Nearer than this no picture stands. */
export const MIN_RANGE_M = 12;

export type CalBadge = 'calibrated' | 'curated' | 'raw-prior';

export const DEFAULT_CALIBRATION: CctvCalibration = Object.freeze({
  offsetNorthM: 0,
  offsetEastM: 0,
  headingDeg: 0,
  pitchDeg: 0,
  fovDeg: 0,
  rangeScale: 1,
  heightM: 0,
});

/** Anything that is no number becomes the default; the rest is clamped and rounded. */
export function normalizeCalibration(values: Partial<Record<keyof CctvCalibration, unknown>>): CctvCalibration {
  const field = (name: keyof CctvCalibration, low: number, high: number, perUnit = 10) =>
    Math.round(clamp(safeNumber(values[name]) ?? DEFAULT_CALIBRATION[name], low, high) * perUnit) / perUnit + 0;
  return {
    offsetNorthM: field('offsetNorthM', -900, 900),
    offsetEastM: field('offsetEastM', -900, 900),
    headingDeg: field('headingDeg', -180, 180),
    pitchDeg: field('pitchDeg', -45, 45),
    fovDeg: field('fovDeg', -50, 50),
    rangeScale: field('rangeScale', 0.01, 3, 100),
    heightM: field('heightM', -120, 240),
  };
}

export function isDefaultCalibration(values: CctvCalibration): boolean {
  return Object.entries(DEFAULT_CALIBRATION).every(([name, value]) => values[name as keyof CctvCalibration] === value);
}

/** Derives the effective pose, always from the base pose: calibrating twice never adds up. */
export function ensureCameraPose(camera: CctvCamera): void {
  const { basePose: base, calibration } = camera;
  const { latOffset, lonOffset } = offsetDegrees(base.lat, calibration.offsetNorthM, calibration.offsetEastM);
  camera.lat = base.lat + latOffset;
  camera.lon = base.lon + lonOffset;
  camera.headingDeg = wrapDeg360(base.headingDeg + calibration.headingDeg);
  camera.pitchDeg = clamp(base.pitchDeg + calibration.pitchDeg, -70, 10);
  camera.fovDeg = clamp(base.fovDeg + calibration.fovDeg, 20, 130);
  // As near as an obstacle may end the view: a drag starts from there.
  camera.rangeM = clamp(base.rangeM * calibration.rangeScale, MIN_RANGE_M, 5000);
  camera.mountHeightM = clamp(base.mountHeightM + calibration.heightM, 2, 240);
}

/** A turn by the shorter way, from -180 up to 180. */
export const wrapHeadingDelta = (degrees: number) => wrapDeg360(degrees + 180) - 180;

/** One of the 16 compass points, always the same for an id. */
export function headingFromId(id: string): number {
  let hash = 0;
  for (let index = 0; index < id.length; index++) hash = (hash * 33 + id.charCodeAt(index)) >>> 0;
  return (hash % 16) * 22.5;
}

export function normalizeFeedType(value: string): string {
  const type = value.trim().toLowerCase();
  if (['', 'jpeg', 'jpg', 'png', 'gif'].includes(type)) return 'image';
  return type === 'mjpg' ? 'mjpeg' : type === 'video' ? 'mp4' : type === 'stream' ? 'hls' : type;
}

export const isVideoFeedType = (type: string) => type === 'hls' || type === 'mp4' || type === 'webm';

export function isHeadingEstimated(camera: CctvCamera): boolean {
  return deriveCalBadge(camera) === 'raw-prior' && camera.headingConfidence === 'low';
}

export function headingText(camera: CctvCamera): string {
  return `HDG ${Math.round(camera.headingDeg)}°${isHeadingEstimated(camera) ? ' (ESTIMATED)' : ''}`;
}

export const CAL_BADGE_LABELS: Readonly<Record<CalBadge, string>> = {
  calibrated: 'CALIBRATED',
  curated: 'CURATED',
  'raw-prior': 'RAW PRIOR',
};

/** Where the camera's pose comes from. */
export function deriveCalBadge({ calSource, poseSource }: CctvCamera): CalBadge {
  return calSource === 'manual' ? 'calibrated' : poseSource === 'curated' ? 'curated' : 'raw-prior';
}

export function sectorAreaKm2(rangeM: number, fovDeg: number): number {
  return (0.5 * rangeM ** 2 * radians(clamp(fovDeg, 12, 170))) / 1e6;
}

const VIEW_TIERS = [
  { tier: 'street', belowM: 1500, cellDeg: 0.045 },
  { tier: 'city', belowM: 12_000, cellDeg: 0.24 },
  { tier: 'regional', belowM: 75_000, cellDeg: 1 },
  { tier: 'global', belowM: Number.POSITIVE_INFINITY, cellDeg: 4.5 },
];

/** Changes when the user has moved to another area, such as "city:126:-408". */
export function viewContextKey({ lat, lon, heightM }: { lat: number; lon: number; heightM: number }): string {
  const { tier, cellDeg } = VIEW_TIERS.find(({ belowM }) => heightM < belowM) ?? VIEW_TIERS.at(-1)!;
  return `${tier}:${Math.floor(lat / cellDeg)}:${Math.floor(lon / cellDeg)}`;
}
