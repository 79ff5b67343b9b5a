import type { BitReader } from './bitReader.ts';

/** Templates 5.2 and 5.3, which GFS uses: groups with a width of their own, in 5.3 over differences. */
export function unpackComplex(header: DataView, data: BitReader, packed: Float64Array, hasDifferences: boolean): void {
  if (header.getUint8(22) !== 0) throw new Error('GRIB fields with missing values are not supported.');
  const groups = header.getUint32(31);
  if (groups > packed.length) throw new Error('The GRIB field has more groups than values.');
  const order = hasDifferences ? header.getUint8(47) : 0;
  if (order > 2) throw new Error(`GRIB differences of order ${order} are not supported.`);
  const extras = Array.from({ length: order && order + 1 }, () => data.readSigned(8 * header.getUint8(48)));

  const readList = (bits: number) => {
    const list = Uint32Array.from({ length: groups }, () => data.read(bits));
    data.toNextByte();
    return list;
  };
  const references = readList(header.getUint8(19));
  const widths = readList(header.getUint8(36));
  const lengths = readList(header.getUint8(46));

  let at = 0;
  for (let group = 0; group < groups; group++) {
    const width = header.getUint8(35) + widths[group]!;
    const isLast = group === groups - 1;
    const end = at + (isLast ? header.getUint32(42) : header.getUint32(37) + header.getUint8(41) * lengths[group]!);
    if (end > packed.length || (isLast && end < packed.length)) throw new Error("The GRIB groups don't fit the grid.");
    for (const reference = references[group]!; at < end; at++) packed[at] = reference + data.read(width);
  }

  if (order === 0) return;
  const minimum = extras.pop()!;
  packed.set(extras);
  for (let i = order; i < packed.length; i++) {
    packed[i]! += minimum + (order === 1 ? packed[i - 1]! : 2 * packed[i - 1]! - packed[i - 2]!);
  }
}
