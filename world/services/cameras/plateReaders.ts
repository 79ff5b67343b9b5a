import { encode, type Feature } from '../../drawing/vectorTile.ts';
import type { TileId } from '../../earth/mercator.ts';
import { chance } from '../../earth/noise.ts';
import { townDensityNear } from '../../earth/places.ts';
import { isLandAt } from '../../earth/water.ts';
import type { WorldService } from '../../service.ts';
import { tileAt } from '../tileAddress.ts';

const BOUNDS: Readonly<Record<string, number[]>> = { us: [-170, 18, -65, 49], ca: [-141, 49, -52, 70] };
/** At most one camera stands in each tile of this level. */
const CELL_ZOOM = 16;
/** The real tiles of low levels hold points without any property. */
const FIRST_ZOOM_WITH_PROPERTIES = 10;
const FIRST_ZOOM = 8;

/** Vector tiles of the licence plate readers that volunteers have mapped. */
export const plateReaders: WorldService = {
  name: 'plate-readers',
  settings: { ZLM_ALPR_TILES_URL: '' },

  handle(request, path) {
    const country = /^\/cameras-(us|ca)-hourly\.json$/.exec(path)?.[1];
    if (country) {
      const tiles = [`${request.url.replace(/\.json$/, '')}/{z}/{x}/{y}.mvt`];
      return Response.json({ tilejson: '3.0.0', tiles, minzoom: 0, maxzoom: 14, bounds: BOUNDS[country] });
    }
    const tile = tileAt(path, /^\/cameras-\w\w-hourly\/(?<z>\d+)\/(?<x>\d+)\/(?<y>\d+)\.mvt$/, 14);
    if (!tile) return new Response(null, { status: 404 });
    const cameras = tile.z >= FIRST_ZOOM ? camerasIn(tile) : [];
    if (cameras.length === 0) return new Response(null, { status: 204 });
    return new Response(encode({ cameras }), { headers: { 'content-type': 'application/x-protobuf' } });
  },
};

function camerasIn(tile: TileId): Feature[] {
  const cells = 2 ** (CELL_ZOOM - tile.z);
  const densityAt = townDensityNear(tile);
  const cameras: Feature[] = [];
  for (let row = tile.y * cells; row < (tile.y + 1) * cells; row++) {
    for (let column = tile.x * cells; column < (tile.x + 1) * cells; column++) {
      const luck = (salt: number) => chance(column, row, 700 + salt);
      const [x, y] = [(column + luck(1)) / 2 ** CELL_ZOOM, (row + luck(2)) / 2 ** CELL_ZOOM];
      if (luck(0) > 0.6 * densityAt(x, y) || !isLandAt(x, y)) continue;
      const tags: Feature['tags'] = {
        osmId: 11e9 + column * 2 ** CELL_ZOOM + row,
        osmType: luck(3) < 0.02 ? 'way' : 'node',
        brand: 'Plateview',
        ...(luck(4) < 0.9 && { direction: Math.floor(luck(5) * 72) * 5 }),
        ...(luck(6) < 0.3 && { operator: 'City Police', surveillanceZone: 'traffic' }),
      };
      const paths = [[x * 2 ** tile.z - tile.x, y * 2 ** tile.z - tile.y]];
      cameras.push({ kind: 'point', paths, tags: tile.z >= FIRST_ZOOM_WITH_PROPERTIES ? tags : {} });
    }
  }
  return cameras;
}
