import { pictureOfEarth } from '../drawing/earthPainter.ts';
import type { WorldService } from '../service.ts';
import { tileAt } from './tileAddress.ts';

const FINEST = 14;
const VERSION = '20260101_000000_pt';

/** OpenFreeMap's vector tiles of the whole planet, in the OpenMapTiles schema. */
export const openFreeMap: WorldService = {
  name: 'openfreemap',
  settings: { ZLM_VECTOR_TILES_URL: '/planet' },

  async handle(request, path) {
    if (path === '/planet') {
      const root = new URL(request.url);
      return Response.json({
        tilejson: '3.0.0',
        name: 'OpenFreeMap Planet',
        tiles: [`${root.origin}${root.pathname}/${VERSION}/{z}/{x}/{y}.pbf`],
        minzoom: 0,
        maxzoom: FINEST,
        bounds: [-180, -85.05113, 180, 85.05113],
        attribution: 'Simulated Earth',
        vector_layers: ['water', 'waterway', 'landuse', 'transportation', 'building', 'place'].map((id) => ({
          id,
          fields: {},
        })),
      });
    }
    const tile = tileAt(path, /^\/planet\/\w+\/(?<z>\d+)\/(?<x>\d+)\/(?<y>\d+)\.pbf$/, FINEST);
    if (!tile) return new Response(null, { status: 404 });
    return new Response(await pictureOfEarth('vector', tile), {
      headers: { 'content-type': 'application/x-protobuf', 'cache-control': 'max-age=86400' },
    });
  },
};
