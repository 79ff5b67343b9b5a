import type { Box } from '../../../../contract/geo.ts';
import type { ImageSize, WeatherProductName } from '../../../../contract/weather.ts';
import { readBoundedBody } from '../../../app/sources/boundedReaders.ts';
import { clamp } from '../../../lib/clamp.ts';
import { smoothstep } from '../../../lib/smoothstep.ts';
import { fetchWeather } from '../weatherRequests.ts';
import { weatherImageUrl } from './weatherSource.ts';

/** Cloud pictures are shown whole, or with all but the cold cloud tops faded. */
export type InfraredMode = 'filtered' | 'full';

export interface FrameImageOptions {
  signal: AbortSignal;
  mode: InfraredMode;
  size: ImageSize;
  bbox?: Box | null;
  maxBytes: number;
  fetchImpl?: typeof fetch;
}

export interface FrameImage {
  readonly texture: HTMLCanvasElement;
  readonly decodeMs: number;
}

export const isCloudProduct = (product: WeatherProductName) => product.startsWith('clouds');

/** A whole frame, or a box of it, decoded and ready to draw. */
export async function fetchWeatherFrameImage(
  product: WeatherProductName,
  time: string,
  { signal, mode, size, bbox, maxBytes, fetchImpl }: FrameImageOptions,
): Promise<FrameImage> {
  const bytes = await fetchWeather(
    weatherImageUrl(product, time, size, bbox),
    { label: 'Weather', signal, fetchImpl },
    (response) => readBoundedBody(response, maxBytes, signal),
  );
  const startedAt = performance.now();
  const image = await createImageBitmap(new Blob([bytes], { type: 'image/png' }));
  try {
    signal.throwIfAborted();
    if (image.width !== size.width || image.height !== size.height) throw new Error('Invalid weather image dimensions');
    const texture = applyCloudFilter(image, isCloudProduct(product) ? mode : 'full');
    return { texture, decodeMs: performance.now() - startedAt };
  } finally {
    image.close();
  }
}

/** Draws the image on a new canvas, filtered as the mode says. */
export function applyCloudFilter(
  image: CanvasImageSource & ImageSize,
  mode: InfraredMode,
  { flipY = false } = {},
): HTMLCanvasElement {
  const { width, height } = image;
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d', { willReadFrequently: mode === 'filtered' })!;
  if (flipY) context.setTransform(1, 0, 0, -1, 0, height);
  context.drawImage(image, 0, 0);
  if (mode === 'full') return canvas;
  const pixels = context.getImageData(0, 0, width, height);
  cloudBrightnessFilter(pixels.data);
  context.putImageData(pixels, 0, 0);
  return canvas;
}

/** How much of its alpha a pixel keeps, by its brightest channel. */
const KEPT_ALPHA = Float64Array.from({ length: 256 }, (_, brightest) => {
  const rise = clamp(((brightest / 255) ** 2.2 - 0.4) / 0.3, 0, 1);
  return smoothstep(rise);
});

/** Keeps bright, cold cloud tops and fades the rest, in place: a frame has 32 MiB. */
export function cloudBrightnessFilter(pixels: Uint8ClampedArray): void {
  for (let i = 0; i < pixels.length; i += 4)
    pixels[i + 3]! *= KEPT_ALPHA[Math.max(pixels[i]!, pixels[i + 1]!, pixels[i + 2]!)]!;
}
