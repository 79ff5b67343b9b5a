import type { Box } from '../../contract/geo.ts';
import { xOfLongitude, yOfLatitude } from './mercator.ts';
import { noiseAt } from './noise.ts';
import { type Weather, weatherAt } from './weather.ts';

/** What each kind of observation sees, from 0 to 1. `cells` is the fine structure within a cloud, about -1 to 1. */
const OBSERVATIONS = {
  rain: ({ cloud }: Weather, cells: number) => (cloud - 0.72 + 0.2 * cells) * 1.3,
  clouds: ({ cloud }: Weather, cells: number) => 0.25 + 0.72 * cloud + 0.09 * cells,
  lightning: ({ cloud, temperatureC }: Weather, cells: number) => (temperatureC > 12 ? cloud - 1.08 + 0.35 * cells : 0),
};

export const OBSERVED_MAP_SIZE = { width: 512, height: 256 } as const;

export interface ObservedMapQuery {
  readonly kind: keyof typeof OBSERVATIONS;
  readonly bounds: Box;
  readonly timeMs: number;
  readonly seed: number;
}

/** One byte for each pixel, row by row from the north. */
export function observedMap({ kind, bounds, timeMs, seed }: ObservedMapQuery): Uint8ClampedArray {
  const { width, height } = OBSERVED_MAP_SIZE;
  const drift = (timeMs / (14 * 86_400_000)) % 1;
  return Uint8ClampedArray.from({ length: width * height }, (_, index) => {
    const lon = bounds.west + (((index % width) + 0.5) / width) * (bounds.east - bounds.west);
    const lat = bounds.north - ((Math.floor(index / width) + 0.5) / height) * (bounds.north - bounds.south);
    const cells = noiseAt(xOfLongitude(lon) - drift, yOfLatitude(lat), { salt: 77, first: 8, last: 10, gain: 0.6 });
    return 255 * OBSERVATIONS[kind](weatherAt({ lat, lon }, timeMs, seed), cells);
  });
}

/** One quantity at every whole degree, from 90° N and 0° E. */
export function forecastMap({ quantity, timeMs, seed }: { quantity: keyof Weather; timeMs: number; seed: number }) {
  return Float32Array.from({ length: 360 * 181 }, (_, index) => {
    const lon = ((index + 180) % 360) - 180;
    return weatherAt({ lat: 90 - Math.floor(index / 360), lon }, timeMs, seed)[quantity];
  });
}
