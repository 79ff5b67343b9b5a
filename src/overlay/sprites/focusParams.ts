import { clamp } from '../../lib/clamp.ts';

/** How sprites give way to the followed subject. */
export interface FocusParams {
  /** Margin around the subject's box on the screen. */
  readonly paddingPx: number;
  /** The factor of a sprite that is dimmed as far as it goes. */
  readonly dimFloor: number;
  /** What happens to sprites in front of the subject: nothing, half the dimming, or all of it. */
  readonly nearerBehavior: 'allow' | 'partial' | 'dim';
  /** How much further out a dimmed sprite has to move to be freed. */
  readonly hysteresisPx: number;
  /** The same for nearer and farther, as a share of the subject's distance. */
  readonly distanceHysteresisRatio: number;
  readonly attackMs: number;
  readonly releaseMs: number;
  /** Smaller changes aren't worth writing. */
  readonly writeEpsilon: number;
}

const DEFAULT_FOCUS_DEEMPHASIS_PARAMS: FocusParams = Object.freeze({
  paddingPx: 18,
  dimFloor: 0.25,
  nearerBehavior: 'allow',
  hysteresisPx: 6,
  distanceHysteresisRatio: 0.08,
  attackMs: 300,
  releaseMs: 600,
  writeEpsilon: 0.005,
});

const RANGES: readonly [Exclude<keyof FocusParams, 'nearerBehavior'>, low: number, high: number][] = [
  ['paddingPx', 0, Number.POSITIVE_INFINITY],
  ['dimFloor', 0.01, 1],
  ['hysteresisPx', 0, Number.POSITIVE_INFINITY],
  ['distanceHysteresisRatio', 0, 0.5],
  ['attackMs', 0, Number.POSITIVE_INFINITY],
  ['releaseMs', 0, Number.POSITIVE_INFINITY],
  ['writeEpsilon', 0, Number.POSITIVE_INFINITY],
];

let current: FocusParams = DEFAULT_FOCUS_DEEMPHASIS_PARAMS;

/** @public */
export function getFocusDeemphasisParams(): FocusParams {
  return current;
}

export function setFocusDeemphasisParams(overrides: Partial<FocusParams>): FocusParams {
  current = mergeFocusParams(overrides);
  return { ...current };
}

export function resetFocusDeemphasisParams(): void {
  current = DEFAULT_FOCUS_DEEMPHASIS_PARAMS;
}

/** The current parameters, with those given for one call laid over them; values out of range are pulled in. */
export function mergeFocusParams(overrides?: Partial<FocusParams>): FocusParams {
  if (!overrides || overrides === current) return current;
  const merged = { ...current };
  for (const [name, low, high] of RANGES) {
    const value = overrides[name];
    if (Number.isFinite(value)) merged[name] = clamp(value!, low, high);
  }
  const { nearerBehavior } = overrides;
  if (nearerBehavior === 'allow' || nearerBehavior === 'dim' || nearerBehavior === 'partial') {
    merged.nearerBehavior = nearerBehavior;
  }
  return merged;
}
