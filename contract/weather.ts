import type { Box } from './geo.ts';

/** Observed weather imagery, as the server offers it under `/api/weather/`. */

const WEATHER_PRODUCTS = Object.freeze(['radar', 'clouds', 'clouds-regional', 'lightning'] as const);
export type WeatherProductName = (typeof WEATHER_PRODUCTS)[number];

export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

/** Of a frame that is cut to a box, whatever the product. */
export const WEATHER_DETAIL_SIZE: ImageSize = { width: 4096, height: 2048 };

export const WEATHER_IMAGE_SIZES: Readonly<Record<WeatherProductName, ImageSize>> = {
  radar: WEATHER_DETAIL_SIZE,
  clouds: { width: 2048, height: 1024 },
  'clouds-regional': WEATHER_DETAIL_SIZE,
  lightning: WEATHER_DETAIL_SIZE,
};

export const WEATHER_TILE_SIZES: readonly number[] = [256, 512, 1024];
export const MAX_WEATHER_FRAMES = 13;
export const MAX_WEATHER_LEVEL = 6;

export interface WeatherManifest {
  readonly schemaVersion: 1;
  readonly product: WeatherProductName;
  readonly unavailable?: false;
  /** Never across the antimeridian. */
  readonly bounds: Box;
  /** Oldest first. */
  readonly times: readonly string[];
  readonly latest: string;
  readonly tileSize: 256;
  readonly maxLevel: 6;
  readonly tilingScheme: 'geographic';
  readonly stale?: boolean;
  readonly title?: string;
  readonly description?: string;
  readonly coverage?: string;
  readonly source?: string;
  readonly attribution?: string;
}

export interface UnavailableWeather {
  readonly schemaVersion: 1;
  readonly product: WeatherProductName;
  readonly unavailable: true;
}

export function isWeatherProduct(name: unknown): name is WeatherProductName {
  return WEATHER_PRODUCTS.includes(name as WeatherProductName);
}

/** Whether an image may be asked for in this size, given its full size. */
export function isWeatherImageSize({ width, height }: ImageSize, full: ImageSize): boolean {
  return [1024, 2048, 4096].includes(width) && height === width / 2 && width <= full.width;
}

export function isBoxOnEarth({ west, south, east, north }: Box): boolean {
  return west >= -180 && west < east && east <= 180 && south >= -90 && south < north && north <= 90;
}

/** Level 0 has two tiles side by side; columns count from 180° W, rows from 90° N. */
export function weatherTileBounds(level: number, x: number, y: number): Box {
  const side = 180 / 2 ** level;
  return { west: x * side - 180, east: (x + 1) * side - 180, north: 90 - y * side, south: 90 - (y + 1) * side };
}

/** Null when the two don't overlap. */
export function overlapOf(a: Box, b: Box): Box | null {
  const [west, east] = [Math.max(a.west, b.west), Math.min(a.east, b.east)];
  const [south, north] = [Math.max(a.south, b.south), Math.min(a.north, b.north)];
  return west < east && south < north ? { west, south, east, north } : null;
}

/** True for exactly the form 2026-01-31T12:00:00.000Z, on a day that exists. */
export function isCanonicalTime(value: unknown): value is string {
  return typeof value === 'string' && value.length === 24 && new Date(value).toJSON() === value;
}
