import sharp from 'sharp';
import { askEarth } from '../drawing/earthPainter.ts';
import { OBSERVED_MAP_SIZE, type ObservedMapQuery } from '../earth/weatherMaps.ts';
import type { World, WorldService } from '../service.ts';

interface MapLayer {
  readonly path: string;
  readonly kind: ObservedMapQuery['kind'];
  readonly everyMin: number;
  readonly lateMin: number;
  readonly frames: number;
  /** West, south, east, north. */
  readonly box: readonly number[];
}

const RADAR = { kind: 'rain', lateMin: 3, frames: 30, box: [-130, 20, -60, 55] } as const;
const SATELLITE = { path: '/satellite/ows', kind: 'clouds' } as const;

/** NOAA's map server for radar, satellite clouds and lightning. */
export const nowCoast = mapServer('nowCoast', 'ZLM_NOWCOAST_URL', {
  conus_base_reflectivity_mosaic: { ...RADAR, path: '/weather_radar/ows', everyMin: 4 },
  goes_longwave_imagery: { ...SATELLITE, everyMin: 5, lateMin: 6, frames: 70, box: [-170, 0, -40, 70] },
  global_longwave_imagery_mosaic: { ...SATELLITE, everyMin: 60, lateMin: 120, frames: 6, box: [-180, -60, 180, 60] },
  ldn_lightning_strike_density: {
    path: '/lightning_detection/ows',
    kind: 'lightning',
    everyMin: 15,
    lateMin: 5,
    frames: 20,
    box: [110, -25, 0, 80],
  },
});

/** The second address for radar. */
export const ncepRadar = mapServer('ncepRadar', 'ZLM_NCEP_RADAR_URL', {
  conus_bref_qcd: { ...RADAR, path: '/conus_bref_qcd/ows', everyMin: 2 },
});

function mapServer(name: string, setting: string, layers: Record<string, MapLayer>): WorldService {
  return {
    name,
    settings: { [setting]: '' },
    async handle(request, path, world) {
      const query = new URL(request.url).searchParams;
      const here = Object.entries(layers).filter(([, layer]) => layer.path === path);
      if (query.get('request') === 'GetCapabilities') {
        const described = here.map(([name, layer]) => describe(name, layer, world.clock.now())).join('');
        return xml(
          `<WMS_Capabilities version="1.3.0"><Capability><Layer>${described}</Layer></Capability></WMS_Capabilities>`,
        );
      }
      const layer = here.find(([name]) => name === query.get('layers'))?.[1];
      // The real one, too, reports errors with status 200.
      if (!layer)
        return xml('<ServiceExceptionReport><ServiceException code="LayerNotDefined"/></ServiceExceptionReport>');
      return new Response(await draw(layer, query, world), { headers: { 'content-type': 'image/png' } });
    },
  };
}

const xml = (body: string) => new Response(`<?xml version="1.0"?>${body}`, { headers: { 'content-type': 'text/xml' } });

function describe(name: string, { everyMin, lateMin, frames, box }: MapLayer, nowMs: number): string {
  const newest = Math.floor((nowMs / 60_000 - lateMin) / everyMin);
  const times = Array.from({ length: frames }, (_, i) =>
    new Date((newest - frames + 1 + i) * everyMin * 60_000).toJSON(),
  );
  const edges = ['westBoundLongitude', 'southBoundLatitude', 'eastBoundLongitude', 'northBoundLatitude']
    .map((tag, index) => `<${tag}>${box[index]}</${tag}>`)
    .join('');
  return `<Layer queryable="1"><Name>${name}</Name><EX_GeographicBoundingBox>${edges}</EX_GeographicBoundingBox>
<Dimension name="time" default="${times.at(-1)}" units="ISO8601" nearestValue="1">${times}</Dimension></Layer>`;
}

const STEPS = {
  rain: ['00ecec', '0000f6', '00c800', 'ffff00', 'ff9000', 'dc0000', 'ff00ff', '05ede0'],
  lightning: ['ffffcc', 'ffa400', 'ff4500', 'ff0000', 'ff00ff', '4000c0', '00c7ff', '00ff00'],
};

/** The weather is worked out on a coarse net and enlarged before it is coloured, which gives smooth outlines. */
async function draw({ kind }: MapLayer, query: URLSearchParams, { seed }: World): Promise<Uint8Array<ArrayBuffer>> {
  const [west = 0, south = 0, east = 0, north = 0] = query.get('bbox')!.split(',').map(Number);
  const [width, height] = [Number(query.get('width')), Number(query.get('height'))];
  const timeMs = Date.parse(query.get('time')!);
  const map = await askEarth('observedMap', { kind, bounds: { west, south, east, north }, timeMs, seed });
  const enlarged = sharp(map, { raw: { ...OBSERVED_MAP_SIZE, channels: 1 } })
    .resize({ width, height, fit: 'fill', kernel: 'cubic' })
    .toColourspace('b-w');
  if (kind === 'clouds') return new Uint8Array(await enlarged.png({ compressionLevel: 1 }).toBuffer());

  const values = await enlarged.raw().toBuffer();
  const colours = Uint32Array.from({ length: 256 }, (_, value) =>
    value < 8 ? 0 : Buffer.from(`${STEPS[kind][value >> 5]}ff`, 'hex').readUInt32LE(),
  );
  const pixels = new Uint32Array(values.length);
  for (let i = 0; i < pixels.length; i++) pixels[i] = colours[values[i]!]!;
  const picture = sharp(new Uint8Array(pixels.buffer), { raw: { width, height, channels: 4 } });
  return new Uint8Array(await picture.png({ compressionLevel: 1 }).toBuffer());
}
