import {
  Credit,
  Event,
  GeographicTilingScheme,
  type ImageryProvider,
  Rectangle,
  UrlTemplateImageryProvider,
} from '@cesium/engine';
import type { Box } from '../../../../contract/geo.ts';
import { MAX_WEATHER_LEVEL, type WeatherManifest, type WeatherProductName } from '../../../../contract/weather.ts';
import { fetchAndRead } from '../../../app/sources/fetchJson.ts';
import { weatherTileUrlTemplate } from './weatherSource.ts';

export const TILE_SIZE = 256;
const MAX_MOSAIC_LEVEL = 3;
/** The engine asks again for those beyond, if they are still in view. */
const MAX_PENDING_TILES = 18;

const CLOUDS_CREDIT = 'NOAA nowCOAST · NESDIS GOES / global satellite partners';
const CREDITS: Readonly<Record<WeatherProductName, string>> = {
  radar: 'NOAA nowCOAST · NWS/OAR MRMS',
  clouds: CLOUDS_CREDIT,
  'clouds-regional': CLOUDS_CREDIT,
  lightning: 'NOAA/NWS lightning density · derived from Vaisala NLDN/GLD360',
};

export function toRectangle({ west, south, east, north }: Box): Rectangle {
  return Rectangle.fromDegrees(west, south, east, north);
}

/** The tiles of one frame, from the server. The signal cancels those that are on their way. */
export function createTileProvider(
  { product, bounds }: WeatherManifest,
  time: string,
  signal: AbortSignal,
): ImageryProvider {
  const template = weatherTileUrlTemplate(product, time, { size: TILE_SIZE });
  const provider = new UrlTemplateImageryProvider({
    url: template,
    tilingScheme: new GeographicTilingScheme(),
    rectangle: toRectangle(bounds),
    maximumLevel: MAX_WEATHER_LEVEL,
    enablePickFeatures: false,
    credit: CREDITS[product],
  });
  let pending = 0;
  // The engine's own requests would go around the page's queue, and take every connection to the server.
  provider.requestImage = (x, y, level) => {
    if (pending >= MAX_PENDING_TILES) return undefined;
    pending++;
    return fetchAndRead(tileUrl(template, level, x, y), { label: 'Weather', signal }, decodeTile).finally(
      () => pending--,
    );
  };
  return provider;
}

export function tileUrl(template: string, z: number, x: number, y: number): string {
  return template.replace('{z}', `${z}`).replace('{x}', `${x}`).replace('{y}', `${y}`);
}

/** The engine takes bitmaps upside down. */
async function decodeTile(response: Response): Promise<ImageBitmap> {
  return createImageBitmap(await response.blob(), { imageOrientation: 'flipY', premultiplyAlpha: 'none' });
}

/** Cuts tiles from one picture that is at hand. */
export function createMosaicImageryProvider(
  { product, bounds }: WeatherManifest,
  texture: HTMLCanvasElement,
): ImageryProvider {
  const rectangle = toRectangle(bounds);
  const tilingScheme = new GeographicTilingScheme({ rectangle });
  const provider: Partial<ImageryProvider> = {
    rectangle,
    tilingScheme,
    tileWidth: TILE_SIZE,
    tileHeight: TILE_SIZE,
    minimumLevel: 0,
    maximumLevel: MAX_MOSAIC_LEVEL,
    hasAlphaChannel: true,
    errorEvent: new Event(),
    credit: new Credit(CREDITS[product]),
    pickFeatures: () => undefined,
    async requestImage(x, y, level) {
      const width = texture.width / tilingScheme.getNumberOfXTilesAtLevel(level);
      const height = texture.height / tilingScheme.getNumberOfYTilesAtLevel(level);
      const tile = Object.assign(document.createElement('canvas'), { width: TILE_SIZE, height: TILE_SIZE });
      tile.getContext('2d')!.drawImage(texture, x * width, y * height, width, height, 0, 0, TILE_SIZE, TILE_SIZE);
      return tile;
    },
  };
  return provider as ImageryProvider;
}
