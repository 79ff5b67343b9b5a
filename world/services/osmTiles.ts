import { pictureOfEarth } from '../drawing/earthPainter.ts';
import type { WorldService } from '../service.ts';
import { tileAt } from './tileAddress.ts';

/** OpenStreetMap's own raster tiles. */
export const osmTiles: WorldService = {
  name: 'osm-tiles',
  settings: { ZLM_OSM_TILES_URL: '' },

  async handle(_, path) {
    const tile = tileAt(path, /^\/(?<z>\d+)\/(?<x>\d+)\/(?<y>\d+)\.png$/, 19);
    if (!tile) return new Response(null, { status: 404 });
    return new Response(await pictureOfEarth('streetMap', tile), {
      headers: { 'content-type': 'image/png', 'cache-control': 'max-age=86400' },
    });
  },
};
