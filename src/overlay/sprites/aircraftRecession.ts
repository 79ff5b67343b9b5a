import { type Billboard, Color, type Model } from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';
import { smoothstep } from '../../lib/smoothstep.ts';

/**
 * Shrinks and fades aircraft towards the horizon, which would otherwise fill up with icons. From far out in space all of
 * them show in full.
 */

export interface RecessionParams {
  /** Share of the way to the horizon at which it begins. */
  readonly startLimbRatio: number;
  /** At the horizon. */
  readonly scaleFloor: number;
  readonly alphaFloor: number;
  /** The least that recession and the dimming around a followed subject leave together. */
  readonly combinedAlphaFloor: number;
  /** Camera heights between which the effect goes. */
  readonly globeViewBlendStartM: number;
  readonly globeViewBlendEndM: number;
  readonly earthRadiusM: number;
  /** Smaller changes aren't worth writing. */
  readonly writeEpsilon: number;
}

export type RecessionOverrides = Partial<RecessionParams> & {
  /** Another name for the height at which the effect has gone. */
  readonly globeViewHeightM?: number;
};

const DEFAULT_AIRCRAFT_RECESSION_PARAMS: RecessionParams = Object.freeze({
  startLimbRatio: 0.5,
  scaleFloor: 0.45,
  alphaFloor: 0.35,
  combinedAlphaFloor: 0.2,
  globeViewBlendStartM: 3_500_000,
  globeViewBlendEndM: 4_500_000,
  earthRadiusM: 6_378_137,
  writeEpsilon: 0.005,
});

export interface RecessionFactors {
  scale: number;
  alpha: number;
  /** How far towards the horizon the aircraft lies; NaN where that plays no part. */
  limbRatio: number;
}

interface Sighting {
  cameraDistanceM: number;
  cameraHeightM: number;
}

let current: RecessionParams = DEFAULT_AIRCRAFT_RECESSION_PARAMS;

/** @public */
export function getAircraftRecessionParams(): RecessionParams {
  return current;
}

export function setAircraftRecessionParams(overrides: RecessionOverrides): RecessionParams {
  current = merge(overrides);
  return { ...current };
}

export function resetAircraftRecessionParams(): void {
  current = DEFAULT_AIRCRAFT_RECESSION_PARAMS;
}

/** How far away the horizon is; NaN unless the camera is above the ground. */
export function cameraLimbDistanceM(heightM: number, radiusM = DEFAULT_AIRCRAFT_RECESSION_PARAMS.earthRadiusM): number {
  return heightM > 0 ? Math.sqrt(heightM * (2 * radiusM + heightM)) : Number.NaN;
}

export function aircraftRecessionFactors(sighting: Sighting, params?: RecessionOverrides): RecessionFactors {
  return measure(sighting.cameraDistanceM, sighting.cameraHeightM, merge(params), {
    scale: 1,
    alpha: 1,
    limbRatio: Number.NaN,
  });
}

export interface BillboardTreatment extends Sighting {
  billboard: Billboard;
  baseScale: number;
  baseAlpha: number;
  baseColor: Color;
  /** From the dimming around a followed subject. */
  focusFactor: number;
  params?: RecessionOverrides;
}

/** Read it before the next call. */
export interface RecessionResult {
  scale: number;
  alpha: number;
  scaleWrites: 0 | 1;
  alphaWrites: 0 | 1;
  readonly factors: RecessionFactors;
}

const result: RecessionResult = {
  scale: 1,
  alpha: 1,
  scaleWrites: 0,
  alphaWrites: 0,
  factors: { scale: 1, alpha: 1, limbRatio: Number.NaN },
};
const colour = new Color();

/** A pass over a fleet hands in the same record again and again, changed, and so leaves no garbage. */
export function applyAircraftBillboardTreatment(treatment: BillboardTreatment): RecessionResult {
  const { billboard, baseColor, focusFactor } = treatment;
  const params = merge(treatment.params);
  const factors = measure(treatment.cameraDistanceM, treatment.cameraHeightM, params, result.factors);
  const scale = treatment.baseScale * factors.scale;
  const alpha = treatment.baseAlpha * Math.max(params.combinedAlphaFloor, clamp(focusFactor, 0, 1) * factors.alpha);

  result.scale = scale;
  result.alpha = alpha;
  result.scaleWrites = 0;
  result.alphaWrites = 0;
  if (!(Math.abs(billboard.scale - scale) <= params.writeEpsilon)) {
    billboard.scale = scale;
    result.scaleWrites = 1;
  }
  if (!(Math.abs(billboard.color.alpha - alpha) <= params.writeEpsilon)) {
    billboard.color = Color.fromAlpha(baseColor, alpha, colour);
    result.alphaWrites = 1;
  }
  return result;
}

/** Gives a 3D model the colour of its aircraft and the alpha of its icon. Returns how many writes that took. */
export function applyAircraftModelTreatment({
  model,
  baseColor,
  alpha,
}: {
  model: Model;
  baseColor: Color;
  alpha: number;
}): 0 | 1 {
  const { red, green, blue, alpha: before } = model.color ?? Color.TRANSPARENT;
  const isSame = red === baseColor.red && green === baseColor.green && blue === baseColor.blue;
  if (isSame && Math.abs(alpha - before) <= current.writeEpsilon) return 0;
  model.color = Color.fromAlpha(baseColor, alpha, colour);
  return 1;
}

/** What one pass finds the same for all aircraft. */
const view = { heightM: Number.NaN, params: current, limbDistanceM: Number.NaN, strength: Number.NaN };

function lookFrom(heightM: number, params: RecessionParams): void {
  const { globeViewBlendStartM, globeViewBlendEndM, earthRadiusM } = params;
  view.heightM = heightM;
  view.params = params;
  view.limbDistanceM = heightM < globeViewBlendEndM ? cameraLimbDistanceM(heightM, earthRadiusM) : Number.NaN;
  view.strength = 1 - easeClamped((heightM - globeViewBlendStartM) / (globeViewBlendEndM - globeViewBlendStartM));
}

function measure(
  distanceM: number,
  heightM: number,
  params: RecessionParams,
  factors: RecessionFactors,
): RecessionFactors {
  if (heightM !== view.heightM || params !== view.params) lookFrom(heightM, params);
  const ratio = distanceM >= 0 ? distanceM / view.limbDistanceM : Number.NaN;
  const { startLimbRatio } = params;
  const receded =
    ratio > startLimbRatio ? view.strength * easeClamped((ratio - startLimbRatio) / (1 - startLimbRatio)) : 0;
  factors.scale = 1 + (params.scaleFloor - 1) * receded;
  factors.alpha = 1 + (params.alphaFloor - 1) * receded;
  factors.limbRatio = ratio;
  return factors;
}

function easeClamped(value: number): number {
  return smoothstep(clamp(value, 0, 1));
}

const RANGES: readonly [keyof RecessionParams, low: number, high: number][] = [
  ['startLimbRatio', 0, 0.99],
  ['scaleFloor', 0.05, 1],
  ['alphaFloor', 0.05, 1],
  ['combinedAlphaFloor', 0.05, 1],
  ['globeViewBlendStartM', 1, Number.POSITIVE_INFINITY],
  ['earthRadiusM', 1, Number.POSITIVE_INFINITY],
  ['writeEpsilon', 0, Number.POSITIVE_INFINITY],
];

function merge(overrides?: RecessionOverrides): RecessionParams {
  if (!overrides || overrides === current) return current;
  const merged = { ...current };
  for (const [name, low, high] of RANGES) {
    const value = overrides[name];
    if (Number.isFinite(value)) merged[name] = clamp(value!, low, high);
  }
  for (const end of [overrides.globeViewBlendEndM, overrides.globeViewHeightM]) {
    if (Number.isFinite(end)) merged.globeViewBlendEndM = Math.max(end!, merged.globeViewBlendStartM + 1);
  }
  if (merged.globeViewBlendStartM >= merged.globeViewBlendEndM) {
    merged.globeViewBlendStartM = Math.max(1, merged.globeViewBlendEndM - 1);
  }
  return merged;
}
