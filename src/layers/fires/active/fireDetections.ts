import type { LatLon } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';

export interface FireDetection extends LatLon {
  /** Its place among the good rows of its snapshot. */
  readonly index: number;
  /** Fire radiative power in MW. */
  readonly frp: number;
  /** From 0 to 1. */
  readonly confidence: number;
  readonly brightness: number;
  readonly night: boolean;
  /** When it was seen; 0 when unknown. */
  readonly acqMs: number;
  readonly sensor: string;
  readonly satellite: string;
}

/** A row without a place is left out; other bad fields count as 0 or empty. */
export function parseFireDetections(rows: readonly unknown[]): FireDetection[] {
  // Several hundred thousand rows share a few texts.
  const confidenceOf = remembered(parseFireConfidence);
  const sensorOf = remembered(normalizeFireSensor);
  const timesOn = remembered((date) => remembered((time) => fireAcquisitionMs(date, time)));
  const fires: FireDetection[] = [];
  for (const row of rows as readonly (Record<string, unknown> | null)[]) {
    const lat = Number(row?.lat ?? Number.NaN);
    const lon = Number(row?.lon ?? Number.NaN);
    if (!row || !(Math.abs(lat) <= 90 && Math.abs(lon) <= 180)) continue;
    fires.push({
      index: fires.length,
      lat,
      lon,
      frp: Number(row.frp) || 0,
      confidence: confidenceOf(row.confidence),
      brightness: Number(row.brightness) || 0,
      night: row.daynight === 'N',
      acqMs: timesOn(row.acqDate)(row.acqTime),
      sensor: sensorOf(row.instrument),
      satellite: typeof row.satellite === 'string' ? row.satellite : '',
    });
  }
  return fires;
}

/** Recognises the same detection in a later snapshot. */
export function fireKey({ lat, lon, acqMs, satellite, sensor }: FireDetection): string {
  return `firms:${lat.toFixed(4)}:${lon.toFixed(4)}:${acqMs}:${normalizeFirmsSatellite(satellite) || sensor || 'x'}`;
}

function fireAcquisitionMs(date: unknown, time: unknown): number {
  if (typeof date !== 'string' || date.length < 10) return 0;
  const clock = String(time ?? '').padStart(4, '0');
  return Date.parse(`${date.slice(0, 10)}T${clock.slice(0, 2)}:${clock.slice(2, 4)}Z`) || 0;
}

const CONFIDENCES = new Map(Object.entries({ low: 0.3, l: 0.3, nominal: 0.6, n: 0.6, high: 0.9, h: 0.9 }));

function parseFireConfidence(value: unknown): number {
  return CONFIDENCES.get(String(value).trim().toLowerCase()) ?? clamp(Number(value) / 100 || 0, 0, 1);
}

function normalizeFireSensor(instrument: unknown): string {
  const text = String(instrument ?? '')
    .trim()
    .toUpperCase();
  return /VIIRS|MODIS/.exec(text)?.[0] ?? text.slice(0, 12);
}

const SATELLITES = new Map(
  Object.entries({ 'NOAA-20': 'N20', 'NOAA-21': 'N21', N: 'SNPP', NPP: 'SNPP', 'SUOMI NPP': 'SNPP' }),
);

export function normalizeFirmsSatellite(satellite: string): string {
  const text = satellite.trim().toUpperCase();
  return SATELLITES.get(text) ?? text.slice(0, 6);
}

function remembered<Result>(compute: (value: unknown) => Result): (value: unknown) => Result {
  const results = new Map<unknown, Result>();
  return (value) => results.get(value) ?? results.set(value, compute(value)).get(value)!;
}
