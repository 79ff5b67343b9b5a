import type { WindGrid } from '../../../../contract/wind.ts';
import { BitReader } from './bitReader.ts';
import { unpackCcsds } from './ccsdsPacking.ts';
import { unpackComplex } from './complexPacking.ts';

export interface GribField extends WindGrid {
  /** Row by row from the north. */
  readonly values: Float32Array;
}

const MAX_POINTS = 8_000_000;

/** Decodes one GRIB2 message on a regular grid of latitudes and longitudes, as forecast centres publish them. */
export function decodeGrib(message: Uint8Array): GribField {
  const section = findSections(message);
  const grid = readGrid(section(3));
  const header = section(5);
  if (section(6).getUint8(5) !== 255) throw new Error('GRIB fields with a bitmap are not supported.');
  if (header.getUint32(5) !== grid.nx * grid.ny) throw new Error("The GRIB values don't fit the grid.");

  const { buffer, byteOffset, byteLength } = section(7);
  const data = new BitReader(new Uint8Array(buffer, byteOffset + 5, byteLength - 5));
  const packed = new Float64Array(grid.nx * grid.ny);
  const [template, bits] = [header.getUint16(9), header.getUint8(19)];
  if (template === 2 || template === 3) unpackComplex(header, data, packed, template === 3);
  else if (template === 0) for (let i = 0; i < packed.length; i++) packed[i] = data.read(bits);
  else if (template !== 42) throw new Error(`GRIB packing 5.${template} is not supported.`);
  else if (bits > 0) unpackCcsds(header, data, packed);

  const [reference, step, divisor] = [header.getFloat32(11), 2 ** signed16(header, 15), 10 ** signed16(header, 17)];
  const values = new Float32Array(packed.length);
  for (let i = 0; i < values.length; i++) values[i] = (reference + packed[i]! * step) / divisor;
  return { ...grid, values };
}

function findSections(message: Uint8Array): (number: number) => DataView {
  const { buffer, byteOffset, byteLength } = message;
  const view = new DataView(buffer, byteOffset, byteLength);
  if (String.fromCharCode(...message.subarray(0, 4)) !== 'GRIB' || message[7] !== 2) throw new Error('Not GRIB2.');
  const sections = new Map<number, DataView>();
  for (let at = 16; !sections.has(7); at += view.getUint32(at)) {
    const length = view.getUint32(at);
    if (length < 5 || at + length > byteLength) throw new Error('The GRIB message is cut short.');
    sections.set(view.getUint8(at + 4), new DataView(buffer, byteOffset + at, length));
  }
  return (number) => {
    const found = sections.get(number);
    if (!found) throw new Error(`The GRIB message lacks section ${number}.`);
    return found;
  };
}

function readGrid(section: DataView): WindGrid {
  if (section.getUint16(12) !== 0 || section.getUint8(71) !== 0) throw new Error('Unknown kind of GRIB grid.');
  const degrees = (at: number) => ((section.getInt8(at) < 0 ? -1 : 1) * (section.getUint32(at) & 0x7fff_ffff)) / 1e6;
  const [nx, ny] = [section.getUint32(30), section.getUint32(34)];
  if (nx * ny > MAX_POINTS) throw new Error('The GRIB grid is too large.');
  return { nx, ny, la1: degrees(46), lo1: degrees(50), dx: degrees(63), dy: degrees(67) };
}

/** GRIB writes a negative number as its size with the top bit set. */
function signed16(section: DataView, at: number): number {
  return (section.getInt8(at) < 0 ? -1 : 1) * (section.getUint16(at) & 0x7fff);
}
