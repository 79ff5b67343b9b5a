/** Readers for arguments that nobody has checked. */

import { safeNumber } from '../../../contract/values.ts';
import { clamp } from '../../lib/clamp.ts';

export function textOf(value: unknown): string {
  return String(value ?? '').trim();
}

export function wordOf(value: unknown): string {
  return textOf(value).toLowerCase();
}

/** An argument as an error message names it. */
export function asGiven(value: unknown): string {
  return textOf(value) || 'missing';
}

export function clampedOf(value: unknown, min: number, max: number): number | undefined {
  const number = safeNumber(value);
  return number === undefined ? undefined : clamp(number, min, max);
}

export function flagOf(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}

/** Nothing unless both are numbers on the Earth. */
export function pointOf(latitude: unknown, longitude: unknown): { lat: number; lon: number } | undefined {
  const lat = safeNumber(latitude);
  const lon = safeNumber(longitude);
  return lat === undefined || lon === undefined || Math.abs(lat) > 90 ? undefined : { lat, lon };
}

export function rounded(value: number, decimals: number): number {
  return Number(value.toFixed(decimals));
}
