import type { WindGrid } from '../../../contract/wind.ts';
import { decodeGrib } from './grib/decodeGrib.ts';

/** Every field is brought onto this grid, so that fields fit together wherever their files begin. */
export const SERVED_GRID: WindGrid = { nx: 360, ny: 181, lo1: 0, la1: 90, dx: 1, dy: 1 };

/** A global GRIB2 field at every whole degree, as `value * factor + offset`. Runs in a worker thread. */
export function decodeField(message: Uint8Array, factor: number, offset: number): Float32Array {
  const { nx, ny, lo1, la1, dx, dy, values } = decodeGrib(message);
  if (Math.abs(nx * dx - 360) > 0.01 || Math.abs((ny - 1) * dy - 180) > 0.01) throw new Error('Not a global field.');
  const served = Float32Array.from({ length: SERVED_GRID.nx * SERVED_GRID.ny }, (_, index) => {
    const [lon, lat] = [index % SERVED_GRID.nx, SERVED_GRID.la1 - Math.floor(index / SERVED_GRID.nx)];
    const column = Math.round((lon - lo1 + 720) / dx) % nx;
    return values[Math.round((la1 - lat) / dy) * nx + column]! * factor + offset;
  });
  if (!served.every(Number.isFinite)) throw new Error('The field has gaps.');
  return served;
}
