import sharp from 'sharp';
import { pictureOfEarth } from '../drawing/earthPainter.ts';
import { type TileId, xOfLongitude, yOfLatitude } from '../earth/mercator.ts';
import { chance, noiseAt } from '../earth/noise.ts';
import type { WorldService } from '../service.ts';
import { tileAt } from './tileAddress.ts';

const DAY_MS = 86_400_000;
const TILE_PX = 256;
const CLOUD_PX = 64;
const SATELLITES = [
  { name: 'S30', collection: 'C2021957295-LPCLOUD', revisitDays: 5 },
  { name: 'L30', collection: 'C2021957657-LPCLOUD', revisitDays: 8 },
];

const dayOf = (time: string | null | undefined) => Math.floor(Date.parse(time ?? '') / DAY_MS);
/** Every third day is clear. */
const cloudPercent = (day: number) =>
  Math.round(day % 3 === 0 ? 15 * chance(day, 0, 921) : 25 + 50 * chance(day, 0, 921));

/** NASA's search for scenes (CMR), its map tiles (GIBS) and its snapshots (Worldview). */
export const nasaImagery: WorldService = {
  name: 'nasa-imagery',
  settings: { ZLM_CMR_SEARCH_URL: '/search', ZLM_GIBS_TILE_HOST: '', ZLM_GIBS_SNAPSHOT_URL: '/api/v1/snapshot' },

  async handle(request, path, { clock }) {
    const query = new URL(request.url).searchParams;
    if (path === '/search/granules.umm_json') return search(query);
    if (path === '/api/v1/snapshot') return snapshot(query, Math.floor(clock.now() / DAY_MS));
    const tile = tileAt(path, /GoogleMapsCompatible_Level\d+\/(?<z>\d+)\/(?<y>\d+)\/(?<x>\d+)\.(png|jpg)$/, 12);
    if (!tile) return new Response(null, { status: 404 });
    const picture = await tileOfDay(tile, dayOf(/default\/([\d-]+)/.exec(path)?.[1]));
    return new Response(picture, { headers: { 'content-type': 'image/png' } });
  },
};

function search(query: URLSearchParams): Response {
  const satellite = SATELLITES.find(({ collection }) => collection === query.get('collection_concept_id'));
  const [west = 0, south = 0, east = 0, north = 0] = query.get('bounding_box')?.split(',').map(Number) ?? [];
  const [first = 0, today = 0] = query.get('temporal')?.split(',').map(dayOf) ?? [];
  if (!satellite) return Response.json({ errors: ['Unknown collection.'] }, { status: 400 });
  // Scenes take two days to be published.
  const days = Array.from({ length: today - first - 1 }, (_, back) => today - 2 - back);
  const items = days
    .filter((day) => day % satellite.revisitDays === 0)
    .map((day) => {
      const time = new Date((day + 0.43) * DAY_MS).toISOString();
      const [left, right] = [west - 0.3, east + 0.3];
      const ring = [left, right, right, left, left].map((Longitude, corner) => ({
        Longitude,
        Latitude: corner === 2 || corner === 3 ? north + 0.3 : south - 0.3,
      }));
      return {
        meta: { 'concept-id': `G${day}${satellite.revisitDays}-LPCLOUD` },
        umm: {
          TemporalExtent: { RangeDateTime: { BeginningDateTime: time, EndingDateTime: time } },
          AdditionalAttributes: [{ Name: 'CLOUD_COVERAGE', Values: [String(cloudPercent(day))] }],
          SpatialExtent: { HorizontalSpatialDomain: { Geometry: { GPolygons: [{ Boundary: { Points: ring } }] } } },
        },
      };
    });
  // The real service sends the paging header even when nothing follows.
  return Response.json({ hits: items.length, items }, { headers: { 'cmr-search-after': '["lpcloud",1]' } });
}

/** The aerial picture in the light and under the clouds of one day. */
async function tileOfDay(tile: TileId, day: number) {
  const clouds = Buffer.alloc(CLOUD_PX * CLOUD_PX * 4, 245);
  const inWorld = (index: number, pixel: number) => (index + (pixel + 0.5) / CLOUD_PX) / 2 ** tile.z;
  for (let pixel = 0; pixel < CLOUD_PX * CLOUD_PX; pixel++) {
    const [x, y] = [inWorld(tile.x, pixel % CLOUD_PX), inWorld(tile.y, Math.floor(pixel / CLOUD_PX))];
    const noise = noiseAt(x, y, { salt: day, first: 12, last: 16, gain: 0.6 });
    clouds[pixel * 4 + 3] = 255 * Math.max(0, Math.min(1, 2.5 * (noise + cloudPercent(day) / 70 - 0.7)));
  }
  const raw = { width: CLOUD_PX, height: CLOUD_PX, channels: 4 } as const;
  const picture = sharp(await pictureOfEarth('aerial', tile))
    .modulate({ saturation: 1.3 + chance(day, 1, 921), brightness: 0.8 })
    .composite([{ input: await sharp(clouds, { raw }).resize(TILE_PX).png().toBuffer() }]);
  return new Uint8Array(await picture.png().toBuffer());
}

async function snapshot(query: URLSearchParams, today: number): Promise<Response> {
  const day = dayOf(query.get('TIME'));
  const size = { width: Number(query.get('WIDTH')), height: Number(query.get('HEIGHT')) };
  const satellite = SATELLITES.find(({ name }) => query.get('LAYERS')?.includes(name));
  const isPresent = day < today && day % (satellite?.revisitDays ?? 1) === 0;
  const box = query.get('BBOX')?.split(',').map(Number) ?? [];
  const picture = isPresent ? (await mosaic(box, day)).resize({ ...size, fit: 'fill' }) : blank(size);
  return new Response(new Uint8Array(await picture.png().toBuffer()), {
    headers: { 'content-type': 'image/png', 'data-present': String(isPresent) },
  });
}

const blank = (size: { width: number; height: number }) =>
  sharp({ create: { ...size, channels: 3, background: '#000' } });

/** Cut from the four tiles that hold the box. */
async function mosaic([south = 0, west = 0, north = 0, east = 0]: number[], day: number) {
  const [left, top] = [xOfLongitude(west), yOfLatitude(north)];
  const [across, down] = [xOfLongitude(east) - left, yOfLatitude(south) - top];
  const z = Math.min(12, Math.floor(-Math.log2(Math.max(across, down))));
  const [x, y] = [Math.floor(left * 2 ** z), Math.floor(top * 2 ** z)];
  const tiles = await Promise.all(
    [0, 1, 2, 3].map(async (corner) => ({
      input: Buffer.from(await tileOfDay({ z, x: x + (corner & 1), y: y + (corner >> 1) }, day)),
      left: (corner & 1) * TILE_PX,
      top: (corner >> 1) * TILE_PX,
    })),
  );
  const whole = blank({ width: 2 * TILE_PX, height: 2 * TILE_PX }).composite(tiles);
  const pixels = (share: number) => Math.floor(share * 2 ** z * TILE_PX);
  return sharp(await whole.png().toBuffer()).extract({
    left: pixels(left) - x * TILE_PX,
    top: pixels(top) - y * TILE_PX,
    width: pixels(across) || 1,
    height: pixels(down) || 1,
  });
}
