/** Readers for loosely typed feeds: no record holds NaN, an infinite value or an untrimmed text. */

/** The last moment that a `Date` can hold. */
const LAST_EPOCH_MS = 8.64e15;
const SOURCE_LABEL_LENGTH = 80;

/** Takes numeric text too. */
export function finiteNumberOrNull(value: unknown): number | null {
  if (value == null || value === '' || typeof value === 'boolean') return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

/** A time in milliseconds since 1970; the scale is 1000 for values in seconds. */
export function epochMsOrNull(value: unknown, scale = 1): number | null {
  const number = finiteNumberOrNull(value);
  const epochMs = number === null ? 0 : number * scale;
  return epochMs > 0 && epochMs <= LAST_EPOCH_MS ? epochMs : null;
}

/** Empty for anything but text. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** Numeric text is no coordinate. */
export function isValidLatLon(latitude: unknown, longitude: unknown): boolean {
  return isWithin(latitude, 90) && isWithin(longitude, 180);
}

export interface VesselTrackPoint {
  readonly latitude: number;
  readonly longitude: number;
  readonly observedAtMs: number | null;
  readonly altitudeDatum: 'sea-surface';
}

/** One vessel's history, without the samples that have no place. */
export function vesselTrackPoints(samples: unknown): VesselTrackPoint[] {
  if (!Array.isArray(samples)) return [];
  return samples.flatMap((sample: { lat?: unknown; lon?: unknown; t?: unknown } | null) => {
    const latitude = finiteNumberOrNull(sample?.lat);
    const longitude = finiteNumberOrNull(sample?.lon);
    if (latitude === null || longitude === null || !isValidLatLon(latitude, longitude)) return [];
    return [{ latitude, longitude, observedAtMs: epochMsOrNull(sample?.t, 1000), altitudeDatum: 'sea-surface' }];
  });
}

export function responseHeader(response: Pick<Response, 'headers'>, name: string): string | undefined {
  return response.headers?.get(name) ?? undefined;
}

/** Where the data of this answer came from, as the companion server tells it. */
export function feedSourceLabel(response: Pick<Response, 'headers'>, fallback: string): string {
  return trimmedText(responseHeader(response, 'x-feed-source')).slice(0, SOURCE_LABEL_LENGTH) || fallback;
}

function isWithin(value: unknown, limit: number): boolean {
  return typeof value === 'number' && Math.abs(value) <= limit;
}
