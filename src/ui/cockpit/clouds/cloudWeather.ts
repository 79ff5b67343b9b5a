import type { LocalWeather } from '../../../../contract/core.ts';
import { clamp } from '../../../lib/clamp.ts';

/** Whatever the cover says, these WMO codes mean at least so much cloud. */
const CLOUD_FLOORS: readonly (readonly [from: number, to: number, floor: number])[] = [
  [45, 45, 0.55], // fog
  [48, 48, 0.55],
  [51, 57, 0.7], // drizzle
  [61, 67, 0.7], // rain
  [71, 77, 0.7], // snow
  [80, 82, 0.7], // showers
  [85, 86, 0.7],
  [95, Number.POSITIVE_INFINITY, 0.92], // thunderstorm
];

export type CloudWeather = Pick<LocalWeather, 'weatherCode' | 'cloudCoverPct' | 'windKph' | 'windDirectionDeg'>;

export interface CloudEffect {
  /** From 0 to 1, as is the wind. */
  readonly cloud: number;
  readonly wind: number;
  readonly windDirectionDeg: number;
}

export function cloudEffectFromWeather({
  weatherCode,
  cloudCoverPct,
  windKph,
  windDirectionDeg,
}: CloudWeather): CloudEffect {
  if (weatherCode === null) return { cloud: 0, wind: 0, windDirectionDeg: 0 };
  const floor = CLOUD_FLOORS.find(([from, to]) => weatherCode >= from && weatherCode <= to)?.[2] ?? 0;
  return {
    cloud: Math.max(rampUnit(cloudCoverPct, 8, 100), floor),
    wind: rampUnit(windKph, 4, 90),
    windDirectionDeg: windDirectionDeg ?? 0,
  };
}

/** Full clouds up to 14 km, none from 24 km. */
export function altitudeCloudFactor(altitudeM: number): number {
  return 1 - rampUnit(altitudeM, 14_000, 24_000);
}

function rampUnit(value: number | null, from: number, to: number): number {
  return clamp(((value ?? from) - from) / (to - from), 0, 1);
}
