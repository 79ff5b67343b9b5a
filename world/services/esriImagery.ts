import { pictureOfEarth } from '../drawing/earthPainter.ts';
import type { WorldService } from '../service.ts';
import { tileAt } from './tileAddress.ts';

const LEVELS = 24;
/** Finer tiles don't exist; the real service answers with one grey picture there, which the globe engine knows to skip. */
const FINEST = 19;
const HALF_WORLD_M = 20_037_508.342787;
const MERCATOR = { wkid: 102100, latestWkid: 3857 };
const EXTENT = { xmin: -HALF_WORLD_M, ymin: -HALF_WORLD_M, xmax: HALF_WORLD_M, ymax: HALF_WORLD_M };

const DESCRIPTION = {
  currentVersion: 10.91,
  mapName: 'Layers',
  copyrightText: 'Simulated Earth, drawn over Natural Earth',
  layers: [{ id: 0, name: 'Imagery', parentLayerId: -1, defaultVisibility: true, subLayerIds: null }],
  spatialReference: MERCATOR,
  singleFusedMapCache: true,
  tileInfo: {
    rows: 256,
    cols: 256,
    dpi: 96,
    format: 'JPEG',
    compressionQuality: 75,
    origin: { x: -HALF_WORLD_M, y: HALF_WORLD_M },
    spatialReference: MERCATOR,
    lods: Array.from({ length: LEVELS }, (_, level) => ({
      level,
      resolution: (2 * HALF_WORLD_M) / 256 / 2 ** level,
      scale: (((2 * HALF_WORLD_M) / 256 / 2 ** level) * 96) / 0.0254,
    })),
  },
  initialExtent: { ...EXTENT, spatialReference: MERCATOR },
  fullExtent: { ...EXTENT, spatialReference: MERCATOR },
  units: 'esriMeters',
  capabilities: 'Map,Tilemap',
};

/** Esri's World Imagery map service. */
export const esriImagery: WorldService = {
  name: 'esri-imagery',
  settings: { ZLM_ESRI_IMAGERY_URL: '/ArcGIS/rest/services/World_Imagery/MapServer' },

  async handle(_, path) {
    const [, tile] = path.split('/MapServer');
    if (tile === '' || tile === '/') return Response.json(DESCRIPTION);
    const wanted = tileAt(tile ?? '', /^\/tile\/(?<z>\d+)\/(?<y>\d+)\/(?<x>\d+)$/, LEVELS - 1);
    if (!wanted) return new Response(null, { status: 404 });
    const picture = await pictureOfEarth(wanted.z > FINEST ? 'missing' : 'aerial', wanted);
    return new Response(picture, { headers: { 'content-type': 'image/jpeg', 'cache-control': 'max-age=86400' } });
  },
};
