/**
 * Describes a global grid and writes its values as a GRIB2 message, whose length follows from the
 * step alone. The buffer starts zeroed and is filled section by section, so fields that aren't set
 * stay 0.
 */
export interface GribGrid {
  /** In degrees, both ways. */
  readonly step: number;
  readonly firstLongitude: number;
}

const HEADER_BYTES = 16 + 21 + 72 + 34 + 21 + 6 + 5;

export function gribLength({ step }: GribGrid): number {
  // Two bytes a point, with a row on both poles: a step of 1 gives 360 by 181 points.
  return HEADER_BYTES + 2 * (360 / step) * (180 / step + 1) + 4;
}

/** A global field as one GRIB2 message with simple packing (5.0): 16 bits a value, in steps of 10^-decimals. */
export function writeGrib(
  grid: GribGrid,
  { min, decimals }: { min: number; decimals: number },
  valueAt: (lon: number, lat: number) => number,
): Uint8Array<ArrayBuffer> {
  const [nx, ny, scale] = [360 / grid.step, 180 / grid.step + 1, 10 ** decimals];
  const message = Buffer.alloc(gribLength(grid));
  message.write('GRIB\0\0\0\x02');
  message.writeUInt32BE(message.length, 12);
  let at = 16;
  // Moves on the shared position, so sections must be asked for in the order of the file.
  const section = (number: number, length: number) => {
    const bytes = message.subarray(at, at + length);
    bytes.writeUInt32BE(length);
    bytes[4] = number;
    at += length;
    return bytes;
  };

  section(1, 21);
  const shape = section(3, 72);
  const fields = {
    6: nx * ny,
    30: nx,
    34: ny,
    46: 90e6,
    50: grid.firstLongitude * 1e6,
    63: grid.step * 1e6,
    67: grid.step * 1e6,
  };
  for (const [offset, value] of Object.entries(fields)) shape.writeUInt32BE(value, Number(offset));
  section(4, 34);
  const packing = section(5, 21);
  packing.writeUInt32BE(nx * ny, 5);
  // Readers add this to the stored number and divide by the scale. With min -80 and one decimal,
  // 15.04 is stored as 950 and read as (950 - 800) / 10 = 15.
  packing.writeFloatBE(min * scale, 11);
  packing.writeUInt16BE(decimals, 17);
  packing[19] = 16;
  section(6, 6)[5] = 255;
  const data = section(7, 5 + 2 * nx * ny);
  for (let index = 0; index < nx * ny; index++) {
    const value = valueAt(
      (grid.firstLongitude + (index % nx) * grid.step) % 360,
      90 - Math.floor(index / nx) * grid.step,
    );
    data.writeUInt16BE(Math.max(0, Math.min(0xffff, Math.round((value - min) * scale))), 5 + 2 * index);
  }
  message.write('7777', at);
  return message;
}
