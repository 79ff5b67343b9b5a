import { clamp } from '../../lib/clamp.ts';

/** How many labels the user wants to see of things that aren't chosen. */
export type LabelDensityLevel = 'OFF' | 'SPARSE' | 'BALANCED' | 'DENSE';
export type LabelProfile = Exclude<LabelDensityLevel, 'OFF'>;
export type LabelDensityPct = 0 | 25 | 50 | 75 | 100;
export type LabelScaleBand = 'street' | 'city' | 'metro' | 'regional' | 'global';

export interface LabelDensitySetting {
  enabled: boolean;
  profile: LabelProfile;
  densityPct: LabelDensityPct;
}

const LEVELS: Readonly<Record<string, LabelDensityLevel>> = {
  OFF: 'OFF',
  SPARSE: 'SPARSE',
  SURVEY: 'SPARSE',
  BALANCED: 'BALANCED',
  NORMAL: 'BALANCED',
  DENSE: 'DENSE',
  PANOPTIC: 'DENSE',
  ON: 'DENSE',
};

/** Labels per frame. */
const LABEL_BUDGET_TABLE: Readonly<Record<LabelScaleBand, Readonly<Record<LabelDensityPct, number>>>> = {
  street: { 0: 9, 25: 23, 50: 45, 75: 68, 100: 90 },
  city: { 0: 7, 25: 18, 50: 35, 75: 53, 100: 70 },
  metro: { 0: 6, 25: 14, 50: 28, 75: 41, 100: 55 },
  regional: { 0: 4, 25: 10, 50: 20, 75: 30, 100: 40 },
  global: { 0: 6, 25: 14, 50: 28, 75: 42, 100: 56 },
};

/** Reads a level or one of its older names; null for anything else. */
export function normalizeLabelDensityLevel(text: unknown): LabelDensityLevel | null {
  const name = String(text).trim().toUpperCase();
  return Object.hasOwn(LEVELS, name) ? LEVELS[name]! : null;
}

/** Every percentage that counts as BALANCED becomes 50, so the steps are not the nearest ones. */
export function snapLabelDensityPct(value: unknown, fallback: unknown = 50): LabelDensityPct {
  const pct = readPct(value);
  if (pct === null) return readPct(fallback) === null ? 50 : snapLabelDensityPct(fallback);
  const clamped = clamp(pct, 0, 100);
  if (clamped < 12.5) return 0;
  if (clamped <= 25) return 25;
  if (clamped < 75) return 50;
  return clamped < 87.5 ? 75 : 100;
}

function readPct(value: unknown): number | null {
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return isNumeric && Number.isFinite(Number(value)) ? Number(value) : null;
}

export function labelProfileForDensity(value: unknown): LabelProfile {
  const pct = snapLabelDensityPct(value);
  return pct <= 25 ? 'SPARSE' : pct >= 75 ? 'DENSE' : 'BALANCED';
}

export function labelDensityForProfile(label: unknown): 25 | 50 | 75 {
  const level = normalizeLabelDensityLevel(label);
  return level === 'SPARSE' ? 25 : level === 'DENSE' ? 75 : 50;
}

/** Makes a stored level and percentage agree; the level wins. */
export function resolveLabelDensitySetting(
  label: unknown,
  densityPct: unknown,
  fallbackPct: unknown = 50,
): LabelDensitySetting {
  const level = normalizeLabelDensityLevel(label);
  const pct = readPct(densityPct);
  if (level === null || level === 'OFF') {
    const snapped = snapLabelDensityPct(densityPct, fallbackPct);
    return { enabled: level === null, profile: labelProfileForDensity(snapped), densityPct: snapped };
  }
  return { enabled: true, profile: level, densityPct: densityWithin(level, label, pct) };
}

function densityWithin(profile: LabelProfile, label: unknown, pct: number | null): LabelDensityPct {
  const usual = labelDensityForProfile(profile);
  if (pct === null) return usual;
  if (profile === 'SPARSE') return snapLabelDensityPct(Math.min(25, pct));
  const raised = ['PANOPTIC', 'ON'].includes(String(label).trim().toUpperCase()) ? Math.max(75, pct) : pct;
  const snapped = snapLabelDensityPct(raised);
  return labelProfileForDensity(snapped) === profile ? snapped : usual;
}

/** By the camera's height above the ellipsoid; an unknown height counts as far out. */
export function labelScaleBand(heightM: number): LabelScaleBand {
  if (heightM < 1200) return 'street';
  if (heightM < 4500) return 'city';
  if (heightM < 20_000) return 'metro';
  return heightM < 150_000 ? 'regional' : 'global';
}

export function labelBudgetFor(heightM: number, densityPct: unknown): number {
  return LABEL_BUDGET_TABLE[labelScaleBand(heightM)][snapLabelDensityPct(densityPct)];
}

/** Keeps aircraft outside the keyhole faintly visible, unless the sonar shows them. */
export function airLabelShareFloor(type: unknown, alpha: number, outsideOpacity = 0.01, bypass = false): number {
  const share = clamp(alpha || 0, 0, 1);
  if (bypass || share === 0 || String(type).toUpperCase() !== 'AIR') return share;
  const outside = Number.isFinite(outsideOpacity) ? clamp(outsideOpacity, 0, 1) : 0.01;
  const floor = outside <= 0.01 ? (0.35 * outside) / 0.01 : 0.35 + (0.65 * (outside - 0.01)) / 0.99;
  return Math.max(floor, share);
}

export function screenSideOf(x: number, width: number): 'left' | 'front' | 'right' {
  if (!(width > 0) || !Number.isFinite(x)) return 'front';
  return x < width / 3 ? 'left' : x > (2 * width) / 3 ? 'right' : 'front';
}
