import { askEarth, pictureOfEarth } from '../drawing/earthPainter.ts';
import type { WorldService } from '../service.ts';

const FINEST = 13;
const MAX_POINTS = 256;
const MESH = '/cesium-mesh/ellipsoid';

/** Re:Earth's terrain host: meshes for the globe, and heights of single points. */
export const reearthTerrain: WorldService = {
  name: 'reearth-terrain',
  settings: { ZLM_TERRAIN_URL: MESH, ZLM_TERRAIN_HEIGHTS_URL: '' },

  async handle(request, path) {
    if (path === '/heights.json') return heights(new URL(request.url).searchParams.get('points') ?? '');
    if (path === `${MESH}/layer.json`) return Response.json(LAYER);
    const [level, x, y] = (/^\/cesium-mesh\/ellipsoid\/(\d+)\/(\d+)\/(\d+)\.terrain$/.exec(path) ?? [])
      .slice(1)
      .map(Number);
    if (level === undefined || level > FINEST || x! >= 2 ** (level + 1) || y! >= 2 ** level) {
      return new Response(null, { status: 404 });
    }
    return new Response(await pictureOfEarth('terrain', { z: level, x: x!, y: y! }), {
      headers: { 'content-type': 'application/vnd.quantized-mesh', 'cache-control': 'max-age=86400' },
    });
  },
};

const LAYER = {
  tilejson: '2.1.0',
  name: 'Simulated terrain',
  version: '1.0.0',
  format: 'quantized-mesh-1.0',
  attribution: 'Simulated terrain',
  scheme: 'tms',
  projection: 'EPSG:4326',
  bounds: [-180, -90, 180, 90],
  minzoom: 0,
  maxzoom: FINEST,
  tiles: ['{z}/{x}/{y}.terrain?v={version}'],
  available: Array.from({ length: FINEST + 1 }, (_, level) => [
    { startX: 0, startY: 0, endX: 2 ** (level + 1) - 1, endY: 2 ** level - 1 },
  ]),
};

async function heights(points: string): Promise<Response> {
  const places = points.split(';').map((point) => {
    const [lon = Number.NaN, lat = Number.NaN] = point.split(',').map(Number);
    return { lon, lat };
  });
  if (places.length > MAX_POINTS || !places.every(({ lon, lat }) => Math.abs(lon) <= 180 && Math.abs(lat) <= 90)) {
    return Response.json({ error: `points must be 1 to ${MAX_POINTS} pairs: lon,lat;lon,lat` }, { status: 400 });
  }
  const ground = await askEarth('heights', places);
  const results = places.map(({ lon, lat }, i) => {
    const { elevationM, geoidM } = ground[i]!;
    return {
      lon,
      lat,
      elevation: elevationM,
      geoid: geoidM,
      ellipsoid: elevationM === null ? null : elevationM + geoidM,
    };
  });
  return Response.json({ tileset: 'simulated', version: '1.0.0', results });
}
