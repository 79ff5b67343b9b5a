import type { WindModel, WindScalarKind } from '../../../contract/wind.ts';
import { HOUR_MS } from '../../upstream/upstream.ts';

export type FieldName = 'u' | 'v' | WindScalarKind;

/** One file of a model: a run, and how many hours it looks ahead. */
export interface Forecast {
  readonly model: WindModel;
  readonly runMs: number;
  readonly forecastHour: number;
}

/** Where each field lies in the file, as the value of a `Range` header. */
type FieldRanges = Partial<Record<FieldName, string>>;

interface ForecastModel {
  /** No run is published sooner than this after its nominal time. */
  readonly minDelayMs: number;
  paths(forecast: Forecast): { file: string; index: string };
  readIndex(text: string): FieldRanges;
}

const GFS_FIELDS = new Map<string, FieldName>([
  ['UGRD:10 m above ground', 'u'],
  ['VGRD:10 m above ground', 'v'],
  ['TMP:2 m above ground', 'temperature'],
  ['PRMSL:mean sea level', 'pressure'],
]);

const IFS_FIELDS = new Map<string, FieldName>([
  ['10u', 'u'],
  ['10v', 'v'],
  ['2t', 'temperature'],
  ['msl', 'pressure'],
]);

export const FORECAST_MODELS: Readonly<Record<WindModel, ForecastModel>> = {
  gfs: {
    minDelayMs: 3.5 * HOUR_MS,
    paths({ runMs, forecastHour }) {
      const { date, hour } = runName(runMs);
      const file = `/gfs.${date}/${hour}/atmos/gfs.t${hour}z.pgrb2.1p00.f${String(forecastHour).padStart(3, '0')}`;
      return { file, index: `${file}.idx` };
    },
    // 588:35412345:d=2026112006:UGRD:10 m above ground:3 hour fcst:
    readIndex(text) {
      const lines = text.split('\n').map((line) => line.split(':'));
      const ranges: FieldRanges = {};
      lines.forEach(([, offset, , variable, level], index) => {
        const name = GFS_FIELDS.get(`${variable}:${level}`);
        const next = Number(lines[index + 1]?.[1]);
        if (name) ranges[name] ??= `bytes=${Number(offset)}-${next ? next - 1 : ''}`;
      });
      return ranges;
    },
  },
  ifs: {
    minDelayMs: 6.5 * HOUR_MS,
    paths({ runMs, forecastHour }) {
      const { date, hour } = runName(runMs);
      const name = `/${date}/${hour}z/ifs/0p25/oper/${date}${hour}0000-${forecastHour}h-oper-fc`;
      return { file: `${name}.grib2`, index: `${name}.index` };
    },
    // One JSON object to a line.
    readIndex(text) {
      const ranges: FieldRanges = {};
      for (const line of text.split('\n').filter((line) => line.trim())) {
        const { param, levtype, _offset: offset, _length: length } = JSON.parse(line);
        const name = levtype === 'sfc' && IFS_FIELDS.get(param);
        if (name) ranges[name] ??= `bytes=${Number(offset)}-${Number(offset) + Number(length) - 1}`;
      }
      return ranges;
    },
  },
};

const RUN_EVERY_MS = 6 * HOUR_MS;
const STEP_HOURS = 3;

/** The files that would show this moment, from the newest run that may be out back to the run of a day before. */
export function forecastsFor(model: WindModel, nowMs: number): Forecast[] {
  const newest = Math.floor((nowMs - FORECAST_MODELS[model].minDelayMs) / RUN_EVERY_MS) * RUN_EVERY_MS;
  return [0, 1, 2, 3, 4].map((age) => {
    const runMs = newest - age * RUN_EVERY_MS;
    return { model, runMs, forecastHour: STEP_HOURS * Math.round((nowMs - runMs) / HOUR_MS / STEP_HOURS) };
  });
}

/** Such as 20261120 and 06. */
export function runName(runMs: number): { date: string; hour: string } {
  const iso = new Date(runMs).toISOString();
  return { date: iso.slice(0, 10).replaceAll('-', ''), hour: iso.slice(11, 13) };
}
