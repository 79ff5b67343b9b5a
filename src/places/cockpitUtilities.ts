import { haversineKm } from '../../contract/geo.ts';
import type { LatitudeLongitude } from '../../contract/places.ts';

const WEATHER_CODES: readonly (readonly [from: number, to: number, label: string])[] = [
  [0, 0, 'CLEAR'],
  [1, 2, 'PARTLY CLOUDY'],
  [3, 3, 'OVERCAST'],
  [45, 45, 'FOG'],
  [48, 48, 'FOG'],
  [51, 57, 'DRIZZLE'],
  [61, 67, 'RAIN'],
  [71, 77, 'SNOW'],
  [80, 82, 'RAIN SHOWERS'],
  [85, 86, 'SNOW SHOWERS'],
  [95, Number.POSITIVE_INFINITY, 'THUNDERSTORM'],
];

/** The cockpit's words for a WMO weather code. */
export function weatherCodeLabel(given: number | string | null | undefined): string {
  const code = Number.parseFloat(String(given));
  if (!Number.isFinite(code)) return 'CONDITIONS UNKNOWN';
  return WEATHER_CODES.find(([from, to]) => code >= from && code <= to)?.[2] ?? 'MIXED CONDITIONS';
}

/** Infinite when an end is missing, so that the first regional brief is always fetched. */
export function regionalDistanceM(
  from: LatitudeLongitude | null | undefined,
  to: LatitudeLongitude | null | undefined,
): number {
  const km = from && to ? haversineKm(from.latitude, from.longitude, to.latitude, to.longitude) : Number.NaN;
  return Number.isNaN(km) ? Number.POSITIVE_INFINITY : km * 1000;
}
