import type { Box } from '../../../contract/geo.ts';
import {
  isBoxOnEarth,
  isWeatherImageSize,
  isWeatherProduct,
  MAX_WEATHER_LEVEL,
  type UnavailableWeather,
  WEATHER_DETAIL_SIZE,
  WEATHER_IMAGE_SIZES,
  WEATHER_TILE_SIZES,
  type WeatherManifest,
  type WeatherProductName,
  weatherTileBounds,
} from '../../../contract/weather.ts';
import { HttpError } from '../../http/httpError.ts';
import { readNumber } from '../../http/query.ts';
import { SECOND_MS } from '../../upstream/upstream.ts';
import type { Feed } from '../feed.ts';
import { createImageryFrames } from './imageryFrames.ts';
import { IMAGERY_PRODUCTS } from './imageryProducts.ts';

const FRAME_TIME_LIMIT_MS = 25 * SECOND_MS;

/** Radar, clouds and lightning from NOAA's map servers: the times on offer, and images and tiles of each frame. */
export const weatherImagery: Feed = (services) => {
  const frames = createImageryFrames(services);
  return [
    {
      method: 'GET',
      path: '/api/weather/manifest',
      timeLimitMs: 14 * SECOND_MS,
      async handle(request) {
        const { product } = readFrameQuery(request);
        const kept = await frames.list(product);
        if (!kept) return Response.json({ schemaVersion: 1, product, unavailable: true } satisfies UnavailableWeather);
        const { bounds, times, origin } = kept.value;
        return Response.json({
          schemaVersion: 1,
          product,
          bounds,
          times,
          latest: times.at(-1)!,
          tileSize: 256,
          maxLevel: MAX_WEATHER_LEVEL,
          tilingScheme: 'geographic',
          stale: kept.stale,
          source: origin.service === 'nowCoast' ? 'NOAA nowCOAST' : 'NOAA NCEP',
          ...IMAGERY_PRODUCTS[product].texts,
        } satisfies WeatherManifest);
      },
    },
    {
      method: 'GET',
      path: '/api/weather/image',
      timeLimitMs: FRAME_TIME_LIMIT_MS,
      async handle(request) {
        const { query, product, time } = readFrameQuery(request);
        const box = query.has('bbox') ? readBox(query.get('bbox')!) : undefined;
        const full = box ? WEATHER_DETAIL_SIZE : WEATHER_IMAGE_SIZES[product];
        const [width = full.width, height = full.height] = query.get('size')?.split('x').map(Number) ?? [];
        if (!isWeatherImageSize({ width, height }, full)) throw new HttpError(400, 'There is no image of that size.');
        return pngResponse(await frames.cut(product, time, { width, height }, box));
      },
    },
    {
      method: 'GET',
      path: '/api/weather/tile',
      timeLimitMs: FRAME_TIME_LIMIT_MS,
      async handle(request) {
        const { query, product, time } = readFrameQuery(request);
        const z = readNumber(query, 'z', 0, MAX_WEATHER_LEVEL);
        const [x, y] = [readNumber(query, 'x', 0, 2 ** (z + 1) - 1), readNumber(query, 'y', 0, 2 ** z - 1)];
        const side = Number(query.get('size') ?? 256);
        if (product === 'clouds' || ![z, x, y].every(Number.isInteger) || !WEATHER_TILE_SIZES.includes(side)) {
          throw new HttpError(400, 'There is no such tile.');
        }
        return pngResponse(await frames.cut(product, time, { width: side, height: side }, weatherTileBounds(z, x, y)));
      },
    },
  ];
};

function readFrameQuery(request: Request): { query: URLSearchParams; product: WeatherProductName; time: string } {
  const query = new URL(request.url).searchParams;
  const product = query.get('product');
  if (!isWeatherProduct(product)) throw new HttpError(400, 'There is no such weather product.');
  return { query, product, time: new Date(query.get('time') ?? '').toJSON() ?? '' };
}

function readBox(text: string): Box {
  const edges = text.split(',').map(Number.parseFloat);
  const box = { west: edges[0]!, south: edges[1]!, east: edges[2]!, north: edges[3]! };
  if (edges.length === 4 && isBoxOnEarth(box)) return box;
  throw new HttpError(400, '"bbox" must be west,south,east,north in degrees.');
}

/** A frame never changes, and playback loops over the same ones. */
function pngResponse(bytes: Uint8Array): Response {
  const headers = { 'content-type': 'image/png', 'cache-control': 'private, max-age=3600, immutable' };
  return new Response(bytes as Uint8Array<ArrayBuffer>, { headers });
}
