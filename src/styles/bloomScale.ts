import { clamp } from '../lib/clamp.ts';

/** Bloom runs from 0 to 200. Version 1, which old links carry, ran backwards from 100 to 0. */
export const BLOOM_SCALE_VERSION = 2;
const BLOOM_SCALE_MAX = 200;
export const DEFAULT_BLOOM_INTENSITY = 0;
const LEGACY_BLOOM_SCALE_MAX = 100;

export function clampBloomIntensity(value: number): number {
  return Number.isFinite(value) ? clamp(Math.round(value), 0, BLOOM_SCALE_MAX) : 0;
}

function legacyBloomToScale(value: number): number {
  const legacy = clamp(Math.round(value || 0), 0, LEGACY_BLOOM_SCALE_MAX);
  return clampBloomIntensity((LEGACY_BLOOM_SCALE_MAX - legacy) * 2);
}

export function normalizeBloomIntensity(value: number, version = 1): number {
  if (!Number.isFinite(value)) return 0;
  const isCurrent = version >= BLOOM_SCALE_VERSION || value > LEGACY_BLOOM_SCALE_MAX;
  return isCurrent ? clampBloomIntensity(value) : legacyBloomToScale(value);
}

export function bloomFraction(value: number): number {
  return clampBloomIntensity(value) / BLOOM_SCALE_MAX;
}
