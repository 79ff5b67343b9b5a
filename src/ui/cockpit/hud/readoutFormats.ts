import { FEET_PER_METRE } from '../../../../contract/units.ts';
import { normalizeHeadingDeg } from '../camera/cameraSteps.ts';

const COMPASS_POINTS = ['N', 'NE', 'E', 'SE', 'S', 'SW', 'W', 'NW'];

export interface TapeTick {
  /** Steps above the tape's middle; it moves by fractions, so the tape scrolls smoothly. */
  readonly slot: number;
  readonly value: number;
  readonly major: boolean;
}

export const formatThreeDigits = (value: number | null) => formatDigits(value, 3);
export const formatAltitudeReadout = (feet: number | null) => formatDigits(feet, 5);
export const formatHeading = (degrees: number | null) =>
  formatThreeDigits(Math.round(normalizeHeadingDeg(degrees)) % 360);

export function altitudeFeet(metres: number | null, onGround: boolean): number | null {
  if (onGround) return 0;
  return metres !== null && Number.isFinite(metres) ? metres * FEET_PER_METRE : null;
}

export function speedTapeTicks(knots: number | null): TapeTick[] {
  return knots === null ? [] : tapeTicks(knots, knots < 100 ? 10 : knots < 300 ? 20 : 25);
}

export function altitudeTapeTicks(feet: number | null): TapeTick[] {
  return feet === null ? [] : tapeTicks(feet, feet < 5_000 ? 100 : feet < 15_000 ? 250 : 500);
}

/** How far a tick bends inwards, from 0 to 1. */
export function tapeCurveOffset(slot: number): number {
  return 1 - Math.sqrt(1 - Math.min(0.92, Math.abs(slot) * 0.16) ** 2);
}

export function compassTapeTicks(heading: number): number[] {
  const centre = Math.round(normalizeHeadingDeg(heading) / 30) * 30;
  return [-90, -60, -30, 0, 30, 60, 90].map((offset) => normalizeHeadingDeg(centre + offset));
}

export function compassTickLabel(degrees: number): string {
  return COMPASS_POINTS[degrees / 45] ?? formatThreeDigits(degrees);
}

export function formatUtcTime(epochMs: number | null): string {
  return epochMs === null ? '--:--:--Z' : `${new Date(epochMs).toISOString().slice(11, 19)}Z`;
}

export function formatPosition({ latitude, longitude }: { latitude: number; longitude: number }): string {
  const format = (value: number, positive: string, negative: string) =>
    `${Math.abs(value).toFixed(3)}°${value >= 0 ? positive : negative}`;
  return `${format(latitude, 'N', 'S')} · ${format(longitude, 'E', 'W')}`;
}

export function formatDistance(metres: number): string {
  return `${(metres / 1_000).toFixed(metres < 10_000 ? 1 : 0)} KM`;
}

/** Takes degrees to the right of the course. */
export function formatRelativeBearing(degrees: number | null): string {
  if (degrees === null) return 'BRG —';
  return Math.abs(degrees) < 8 ? 'AHEAD' : `${degrees < 0 ? 'L' : 'R'} ${formatThreeDigits(Math.abs(degrees))}°`;
}

export function formatArticleAge(publishedAt: string, now = Date.now()): string {
  const minutes = Math.max(0, Math.round((now - Date.parse(publishedAt)) / 60_000));
  if (Number.isNaN(minutes)) return 'TIME UNKNOWN';
  if (minutes < 60) return `${minutes}M AGO`;
  const hours = Math.round(minutes / 60);
  return hours < 48 ? `${hours}H AGO` : `${Math.round(hours / 24)}D AGO`;
}

export function formatWindDirection(degrees: number | null | undefined): string {
  if (degrees == null) return 'DIR UNKNOWN';
  const folded = normalizeHeadingDeg(degrees);
  return `${COMPASS_POINTS[Math.round(folded / 45) % 8]} · ${Math.round(folded)}°`;
}

function formatDigits(value: number | null, width: number): string {
  return value === null ? '-'.repeat(width) : String(Math.max(0, Math.round(value))).padStart(width, '0');
}

function tapeTicks(value: number, step: number): TapeTick[] {
  const steps = Math.max(0, value) / step;
  return Array.from({ length: 9 }, (_, index) => {
    const unit = Math.floor(steps) + index - 4;
    return { slot: unit - steps, value: Math.max(0, unit * step), major: unit % 2 === 0 };
  });
}
