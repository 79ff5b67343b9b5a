import { isValidPoint } from '../../../contract/places.ts';

const BEFORE_SECOND_PART = /\s+(?=(?:[NSEW]\s*)?[+-]?[\d.])/i;
const PART =
  /^([NSEW])?\s*([+-])?(\d+(?:\.\d*)?|\.\d+)\s*(?:°\s*(?:([0-5]?\d(?:\.\d*)?)\s*['′]\s*)?(?:([0-5]?\d(?:\.\d*)?)\s*["″]\s*)?)?([NSEW])?$/i;

/** Reads "40.7, -74", "74 W, 40.7 N" or 40°42'0"N 74°0'0"W. Without letters the latitude comes first. */
export function parseCoordinateText(text: string): { lat: number; lon: number; label: string } | null {
  const parts = text
    .trim()
    .split(/[,;]/.test(text) ? /[,;]/ : BEFORE_SECOND_PART)
    .map((part) => part.trim())
    .filter(Boolean);
  if (parts.length !== 2) return null;
  const [first, second] = parts.map(readPart);
  if (!first || !second || (first.axis && first.axis === second.axis)) return null;
  const isSwapped = first.axis === 'lon' || second.axis === 'lat';
  const [lat, lon] = isSwapped ? [second.value, first.value] : [first.value, second.value];
  return isValidPoint(lat, lon) ? { lat, lon, label: formatCoordinateLabel(lat, lon) } : null;
}

function formatCoordinateLabel(lat: number, lon: number): string {
  return `${Math.abs(lat).toFixed(4)}° ${lat >= 0 ? 'N' : 'S'}, ${Math.abs(lon).toFixed(4)}° ${lon >= 0 ? 'E' : 'W'}`;
}

function readPart(part: string): { value: number; axis?: 'lat' | 'lon' } | null {
  const [, before, sign, digits, minutes = 0, seconds = 0, after] = PART.exec(part.toUpperCase()) ?? [];
  const letter = before ?? after;
  if (!digits || (before && after) || (letter && sign)) return null;
  const size = Number(digits) + Number(minutes) / 60 + Number(seconds) / 3600;
  const value = size * (sign === '-' || letter === 'S' || letter === 'W' ? -1 : 1);
  return letter ? { value, axis: 'NS'.includes(letter) ? 'lat' : 'lon' } : { value };
}
