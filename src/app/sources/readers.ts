/** Readers for answers whose form nobody guarantees. What passes them holds no NaN and no untrimmed text. */

const LATEST_DATE_MS = 8.64e15;

/** Takes numbers written as text too. */
export function finiteNumberOrNull(value: unknown): number | null {
  if (value === null || value === undefined || value === '' || typeof value === 'boolean') return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

/** Milliseconds since 1970; the scale is 1000 for values in seconds. */
export function epochMsOrNull(value: unknown, scale = 1): number | null {
  const number = finiteNumberOrNull(value);
  const timeMs = number === null ? 0 : number * scale;
  return timeMs > 0 && timeMs <= LATEST_DATE_MS ? timeMs : null;
}

export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** Numbers only: text is no position. */
export function isValidLatLon(latitude: unknown, longitude: unknown): boolean {
  return (
    typeof latitude === 'number' &&
    typeof longitude === 'number' &&
    Math.abs(latitude) <= 90 &&
    Math.abs(longitude) <= 180
  );
}
