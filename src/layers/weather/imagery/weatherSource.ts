/*
 * Builds the requests for observed weather and checks what comes back. A manifest is read with a
 * size limit and validated before a caller sees it, while images are fetched from addresses whose
 * parts are checked first. Wrong arguments throw before any request is made. The tile template
 * shares the frame check with the image address but is only a string, left for the caller to load.
 */
import * as v from 'valibot';
import type { Box } from '../../../../contract/geo.ts';
import {
  type ImageSize,
  isBoxOnEarth,
  isCanonicalTime,
  isWeatherImageSize,
  isWeatherProduct,
  MAX_WEATHER_FRAMES,
  MAX_WEATHER_LEVEL,
  type UnavailableWeather,
  WEATHER_DETAIL_SIZE,
  WEATHER_IMAGE_SIZES,
  WEATHER_TILE_SIZES,
  type WeatherManifest,
  type WeatherProductName,
} from '../../../../contract/weather.ts';
import { readBoundedJson } from '../../../app/sources/boundedReaders.ts';
import { readImage } from '../../../app/sources/fetchJson.ts';
import { fetchWeather, type WeatherSourceOptions } from '../weatherRequests.ts';

export interface WeatherImageRequest {
  product: WeatherProductName;
  time: string;
  size?: ImageSize;
  bbox?: Box | null;
  signal?: AbortSignal | null;
}

export type WeatherSource = ReturnType<typeof createWeatherSource>;

/** Which frames of observed weather there are, and their images. */
export function createWeatherSource({ fetchImpl, timeoutMs = 15_000 }: WeatherSourceOptions = {}) {
  return {
    async getSnapshot({ product = 'radar', signal }: Partial<Pick<WeatherImageRequest, 'product' | 'signal'>> = {}) {
      // Inside an async method, so the caller gets a rejected promise and not a direct throw.
      if (!isWeatherProduct(product)) throw new Error('Unknown weather product');
      const options = { label: 'Weather', cache: 'no-store', signal, timeoutMs, fetchImpl } as const;
      return fetchWeather(`/api/weather/manifest?product=${product}`, options, async (response, signal) =>
        validateWeatherManifest(await readBoundedJson(response, 16_384, signal), product),
      );
    },
    async getImage({ product, time, size, bbox, signal }: WeatherImageRequest) {
      const options = { label: 'Weather image', signal, fetchImpl };
      return fetchWeather(weatherImageUrl(product, time, size, bbox), options, readImage);
    },
  };
}

/**
 * Checked apart from the frames, because an answer that says the weather is unavailable need not
 * have any.
 */
const Head = v.object({ schemaVersion: v.literal(1), product: v.string(), unavailable: v.optional(v.unknown()) });

/**
 * Times must rise strictly, so duplicates fail as well as a wrong order, and the latest must equal
 * the last one. The layer relies on this order to find the next frame. They are compared as
 * strings, which works only while all share one canonical format.
 */
const Frames = v.pipe(
  v.object({
    bounds: v.object({ west: v.number(), south: v.number(), east: v.number(), north: v.number() }),
    times: v.pipe(v.array(v.custom<string>(isCanonicalTime)), v.minLength(1), v.maxLength(MAX_WEATHER_FRAMES)),
    latest: v.string(),
    tileSize: v.literal(256),
    maxLevel: v.literal(MAX_WEATHER_LEVEL),
    tilingScheme: v.literal('geographic'),
  }),
  v.check(({ bounds }) => isBoxOnEarth(bounds)),
  v.check(({ times, latest }) => latest === times.at(-1) && times.every((time, i) => time > (times[i - 1] ?? ''))),
);

export function validateWeatherManifest(
  value: unknown,
  product: WeatherProductName,
): WeatherManifest | UnavailableWeather {
  // An answer for another product is refused even when it is well formed. Only exactly true
  // excuses missing frames; any other value of the flag still needs them all.
  const isValid = v.is(Head, value) && value.product === product && (value.unavailable === true || v.is(Frames, value));
  if (!isValid) throw new Error('Malformed weather manifest');
  return value as WeatherManifest | UnavailableWeather;
}

export function weatherImageUrl(
  product: WeatherProductName,
  time: string,
  size?: ImageSize,
  bbox?: Box | null,
): string {
  let url = `/api/weather/image?${frameQuery(product, time)}`;
  if (bbox) {
    const { west, south, east, north } = bbox;
    // One NaN or infinite edge makes the whole sum non-finite, so a single test covers all four. A
    // window across the 180° meridian, such as west 170 and east -170, is refused too.
    if (!(Number.isFinite(west + south + east + north) && west < east && south < north))
      throw new Error('Invalid weather window');
    url += `&bbox=${boundsKey(bbox)}`;
  }
  // A window is measured against the detail size, a whole picture against the full size of its
  // product.
  const full = bbox ? WEATHER_DETAIL_SIZE : WEATHER_IMAGE_SIZES[product];
  if (size && !isWeatherImageSize(size, full)) throw new Error('Invalid weather image size');
  // The full size is left out, so asking for it gives the same address as asking for none.
  return size && size.width < full.width ? `${url}&size=${size.width}x${size.height}` : url;
}

export function weatherTileUrlTemplate(
  product: WeatherProductName,
  time: string,
  { size }: { size?: number } = {},
): string {
  // The braces stay as they are: z, x and y are placeholders to be filled in for each tile.
  const url = `/api/weather/tile?${frameQuery(product, time)}&z={z}&x={x}&y={y}`;
  if (size === undefined) return url;
  if (!WEATHER_TILE_SIZES.includes(size)) throw new Error('Invalid weather tile size');
  return `${url}&size=${size}`;
}

export function boundsKey({ west, south, east, north }: Box): string {
  // Joined with commas in a fixed order, for example -130,20,-60,55.
  return [west, south, east, north].join();
}

function frameQuery(product: WeatherProductName, time: string): string {
  if (!isWeatherProduct(product) || Number.isNaN(Date.parse(time))) throw new Error('Invalid weather frame');
  // The time is encoded because of its colons: 12:00 becomes 12%3A00.
  return `product=${product}&time=${encodeURIComponent(time)}`;
}
