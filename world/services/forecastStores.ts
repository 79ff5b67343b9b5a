import { askEarth } from '../drawing/earthPainter.ts';
import { type GribGrid, gribLength, writeGrib } from '../drawing/grib.ts';
import type { WorldService } from '../service.ts';

const HOUR_MS = 3_600_000;
const WIND = { min: -200, decimals: 2, factor: 1, offset: 0 };

/** The messages of each file, in order, with their names in both indexes and their way from our units to theirs. */
const FIELDS = [
  {
    quantity: 'pressureHpa',
    gfs: 'PRMSL:mean sea level',
    ifs: 'msl',
    min: 80_000,
    decimals: 0,
    factor: 100,
    offset: 0,
  },
  {
    quantity: 'temperatureC',
    gfs: 'TMP:2 m above ground',
    ifs: '2t',
    min: 150,
    decimals: 2,
    factor: 1,
    offset: 273.15,
  },
  { quantity: 'eastMps', gfs: 'UGRD:10 m above ground', ifs: '10u', ...WIND },
  { quantity: 'northMps', gfs: 'VGRD:10 m above ground', ifs: '10v', ...WIND },
] as const;

interface Store {
  readonly name: string;
  /** Finds date, run hour, forecast hour, and the ending of an index. */
  readonly path: RegExp;
  readonly delayHours: number;
  readonly grid: GribGrid;
  indexLine(field: (typeof FIELDS)[number], number: number, length: number): string;
}

export const gfs = forecastStore({
  name: 'gfs',
  path: /^\/gfs\.(\d{8})\/(\d\d)\/atmos\/gfs\.t\2z\.pgrb2\.1p00\.f(\d{3})(\.idx)?$/,
  delayHours: 4,
  grid: { step: 1, firstLongitude: 0 },
  indexLine: (field, number, length) => `${number + 1}:${number * length}:d=0:${field.gfs}:fcst:`,
});

export const ifs = forecastStore({
  name: 'ifs',
  path: /^\/(\d{8})\/(\d\d)z\/ifs\/0p25\/oper\/\1\2\d{4}-(\d+)h-oper-fc(?:(\.index)|\.grib2)$/,
  delayHours: 8,
  grid: { step: 0.25, firstLongitude: 180 },
  indexLine: (field, number, length) =>
    JSON.stringify({ levtype: 'sfc', param: field.ifs, _offset: number * length, _length: length }),
});

/** A store of forecast files in GRIB2, which gives one message for each byte range. */
function forecastStore({ name, path: pattern, delayHours, grid, indexLine }: Store): WorldService {
  return {
    name,
    settings: { [`ZLM_${name.toUpperCase()}_URL`]: '' },
    async handle(request, path, { clock, seed }) {
      const [, date = '', hour, ahead, isIndex] = pattern.exec(path) ?? [];
      const runMs = Date.parse(`${date.replace(/(....)(..)/, '$1-$2-')}T${hour}:00Z`);
      if (!(runMs + delayHours * HOUR_MS <= clock.now())) return new Response(null, { status: 404 });
      const length = gribLength(grid);
      if (isIndex) return new Response(FIELDS.map((field, number) => `${indexLine(field, number, length)}\n`).join(''));

      const field = FIELDS[Number(/^bytes=(\d+)-/.exec(request.headers.get('range') ?? '')?.[1]) / length];
      if (!field) return new Response(null, { status: 416 });
      const map = await askEarth('forecastMap', {
        quantity: field.quantity,
        timeMs: runMs + Number(ahead) * HOUR_MS,
        seed,
      });
      const valueAt = (lon: number, lat: number) =>
        map[Math.round(90 - lat) * 360 + (Math.round(lon) % 360)]! * field.factor + field.offset;
      return new Response(writeGrib(grid, field, valueAt), { status: 206 });
    },
  };
}
