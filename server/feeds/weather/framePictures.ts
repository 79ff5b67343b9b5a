import sharp from 'sharp';
import type { Box } from '../../../contract/geo.ts';
import { type ImageSize, overlapOf, WEATHER_DETAIL_SIZE } from '../../../contract/weather.ts';

/** Every frame is fetched once in this size. Tiles asked one by one would each get their own contrast. */
export const FRAME_SIZE = WEATHER_DETAIL_SIZE;

const RAW_FRAME = { raw: { ...FRAME_SIZE, channels: 4 } } as const;
const TRANSPARENT = { r: 0, g: 0, b: 0, alpha: 0 };

/** Throws for what is no picture: map servers send their errors as XML, sometimes with status 200. */
export async function checkPicture(bytes: Uint8Array): Promise<Uint8Array> {
  if (bytes[0] !== 0x89 && bytes[0] !== 0xff) throw new Error('Neither PNG nor JPEG');
  await sharp(bytes).metadata();
  return bytes;
}

/** RGBA pixels in `FRAME_SIZE`. Like all work of `sharp`, it runs beside the main thread. */
export function decodeFrame(picture: Uint8Array): Promise<Buffer> {
  return sharp(picture, { limitInputPixels: 4 * FRAME_SIZE.width * FRAME_SIZE.height })
    .resize({ ...FRAME_SIZE, fit: 'fill' })
    .toColourspace('srgb')
    .ensureAlpha()
    .raw()
    .toBuffer();
}

export interface Cut {
  readonly box: Box;
  readonly size: ImageSize;
  readonly isSmooth: boolean;
}

/** A PNG of exactly the box; what lies outside the frame's bounds is transparent. */
export function cutFrame(pixels: Uint8Array, bounds: Box, { box, size, isSmooth }: Cut): Promise<Buffer> {
  const shared = overlapOf(bounds, box);
  if (!shared)
    return sharp({ create: { ...size, channels: 4, background: TRANSPARENT } })
      .png()
      .toBuffer();
  const { left, top, width, height } = pixelsOf(shared, box, size);
  return sharp(pixels, RAW_FRAME)
    .extract(pixelsOf(shared, bounds, FRAME_SIZE))
    .resize({ width, height, fit: 'fill', kernel: isSmooth ? 'linear' : 'nearest' })
    .extend({
      left,
      top,
      right: size.width - left - width,
      bottom: size.height - top - height,
      background: TRANSPARENT,
    })
    .png({ compressionLevel: 3, adaptiveFiltering: isSmooth })
    .toBuffer();
}

/** Where `part` lies in a picture of `whole`: at least one pixel. */
function pixelsOf(part: Box, whole: Box, { width, height }: ImageSize) {
  const column = (lon: number) => Math.round(((lon - whole.west) / (whole.east - whole.west)) * width);
  const row = (lat: number) => Math.round(((whole.north - lat) / (whole.north - whole.south)) * height);
  const [left, top] = [Math.min(column(part.west), width - 1), Math.min(row(part.north), height - 1)];
  return { left, top, width: Math.max(1, column(part.east) - left), height: Math.max(1, row(part.south) - top) };
}
