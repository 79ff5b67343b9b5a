import { compassName, degrees } from '../../../../contract/geo.ts';
import type { WindGrid, WindManifest, WindScalarKind } from '../../../../contract/wind.ts';
import { clamp } from '../../../lib/clamp.ts';

/** In m/s: u towards the east, v towards the north. */
export interface WindVector {
  u: number;
  v: number;
}

export interface WindField extends WindGrid {
  readonly u: Float32Array;
  readonly v: Float32Array;
}

export interface WindSnapshot extends WindManifest, Pick<WindField, 'u' | 'v'> {
  readonly scalar?: WindManifest['scalar'] & { readonly values: Float32Array };
}

export type WindFieldKind = 'speed' | WindScalarKind;
export type WindOverlay = 'none' | WindFieldKind;

/** Each with its factor from m/s. */
export const WIND_SPEED_UNITS = Object.freeze({ 'km/h': 3.6, 'm/s': 1, mph: 2.2369362921 });
export type WindSpeedUnits = keyof typeof WIND_SPEED_UNITS;

export function toWindField({ grid: { nx, ny, lo1, la1, dx, dy }, u, v }: WindSnapshot): WindField {
  return { nx, ny, lo1, la1, dx, dy, u, v };
}

export function sampleWindAt(field: WindField, lon: number, lat: number, out: WindVector = { u: 0, v: 0 }): WindVector {
  const isPlace = Number.isFinite(lon + lat);
  out.u = isPlace ? blend(field, field.u, lon, lat) : 0;
  out.v = isPlace ? blend(field, field.v, lon, lat) : 0;
  return out;
}

/** Null when the snapshot has no field of that kind. */
export function sampleWindScalar(
  snapshot: WindSnapshot,
  lon: number,
  lat: number,
  kind: WindFieldKind = snapshot.scalar?.kind ?? 'speed',
): number | null {
  const { grid, u, v, scalar } = snapshot;
  if (!Number.isFinite(lon + lat)) return null;
  if (kind === 'speed') return windSpeed(blend(grid, u, lon, lat), blend(grid, v, lon, lat));
  return scalar?.kind === kind ? blend(grid, scalar.values, lon, lat) : null;
}

export function windSpeed(u: number, v: number): number {
  return Math.sqrt(u * u + v * v);
}

/** Where the wind comes from. */
export function windDirectionName(u: number, v: number): string {
  if (windSpeed(u, v) < 0.2) return 'Calm';
  return compassName(degrees(Math.atan2(-u, -v)));
}

export function isWindSpeedUnits(units: unknown): units is WindSpeedUnits {
  return typeof units === 'string' && Object.hasOwn(WIND_SPEED_UNITS, units);
}

export function formatWindSpeed(speedMps: number, units?: string): string {
  const known = isWindSpeedUnits(units) ? units : 'km/h';
  return `${(speedMps * WIND_SPEED_UNITS[known]).toFixed(1)} ${known}`;
}

/** Most refreshes bring the same forecast again, perhaps with another scalar. */
export function isSameWindField(a: WindSnapshot | null, b: WindSnapshot): boolean {
  const describe = ({ model, level, units, cycle, grid }: WindSnapshot) =>
    JSON.stringify([model, level, units, cycle, grid]);
  if (!a || describe(a) !== describe(b)) return false;
  return a.u.every((value, index) => value === b.u[index]) && a.v.every((value, index) => value === b.v[index]);
}

/** Bilinear; the last column blends with the first, and beyond the first and last row these hold. */
function blend({ nx, ny, lo1, la1, dx, dy }: WindGrid, values: Float32Array, lon: number, lat: number): number {
  const east = lon - lo1;
  const x = (east - 360 * Math.floor(east / 360)) / dx;
  const y = clamp((la1 - lat) / dy, 0, ny - 1);
  const column = Math.floor(x);
  const row = Math.floor(y);
  const left = column % nx;
  const right = (column + 1) % nx;
  const top = row * nx;
  const bottom = Math.min(row + 1, ny - 1) * nx;
  const fx = x - column;
  const upper = values[top + left]! * (1 - fx) + values[top + right]! * fx;
  const lower = values[bottom + left]! * (1 - fx) + values[bottom + right]! * fx;
  return upper + (lower - upper) * (y - row);
}
