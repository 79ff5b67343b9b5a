import type { Box } from '../../../../contract/geo.ts';
import { type ImageSize, WEATHER_DETAIL_SIZE, WEATHER_IMAGE_SIZES } from '../../../../contract/weather.ts';
import { maxTextureSize } from '../../../engine/textureLimits.ts';
import { fetchWeatherFrameImage, isCloudProduct } from './frameDownload.ts';
import type { FrameId } from './renderer.ts';
import { boundsKey } from './weatherSource.ts';

const MAX_IMAGE_BYTES = 16 * 1024 ** 2;
const CACHE_BYTES = 128 * 1024 ** 2;

export function imageKey({ snapshot, time, infrared }: FrameId, box?: Box | null): string {
  return [
    snapshot.product,
    time,
    isCloudProduct(snapshot.product) ? infrared : 'none',
    boundsKey(box ?? snapshot.bounds),
  ].join('|');
}

/** Halved until the graphics card can take it, but no narrower than the server offers. */
export function fitTextureSize(size: ImageSize, limit = maxTextureSize()): ImageSize {
  const isTooWide = limit > 0 && size.width > limit && size.width > 1024;
  return isTooWide ? fitTextureSize({ width: size.width / 2, height: size.height / 2 }, limit) : size;
}

/** The decoded images that were used last, as many as fit. Those that `inUse` names always stay. */
export function createShellImageCache(inUse: () => readonly unknown[], fetchImpl?: typeof fetch) {
  const images = new Map<string, HTMLCanvasElement>();
  const bytes = () => [...images.values()].reduce((sum, { width, height }) => sum + 4 * width * height, 0);

  return {
    async load(frame: FrameId, box: Box | null, signal: AbortSignal): Promise<HTMLCanvasElement> {
      const { product } = frame.snapshot;
      const key = imageKey(frame, box);
      const size = fitTextureSize(box ? WEATHER_DETAIL_SIZE : WEATHER_IMAGE_SIZES[product]);
      const request = { signal, mode: frame.infrared, size, bbox: box, maxBytes: MAX_IMAGE_BYTES, fetchImpl };
      const image = images.get(key) ?? (await fetchWeatherFrameImage(product, frame.time, request)).texture;
      signal.throwIfAborted();
      images.delete(key);
      images.set(key, image);
      for (const oldest of images.keys()) {
        if (bytes() > CACHE_BYTES && oldest !== key && !inUse().includes(oldest)) images.delete(oldest);
      }
      return image;
    },
    clear: () => images.clear(),
    getDiagnostics: () => ({ mosaics: images.size, bytes: bytes() }),
  };
}
