import type { BitReader } from './bitReader.ts';

const IS_SIGNED = 1;
const IS_PREDICTED = 8;
const IS_RESTRICTED = 16;
const PADS_INTERVALS = 32;
const BLOCKS_PER_SEGMENT = 64;

/** Template 5.42, which ECMWF uses: the adaptive Rice coding of CCSDS 121. */
export function unpackCcsds(header: DataView, data: BitReader, packed: Float64Array): void {
  const [bits, flags, blockSize] = [header.getUint8(19), header.getUint8(21), header.getUint8(22)];
  const intervalBlocks = header.getUint16(23);
  if (flags & (IS_SIGNED | IS_RESTRICTED) || !blockSize || !intervalBlocks) throw new Error('Unknown CCSDS options.');
  const isPredicted = (flags & IS_PREDICTED) !== 0;
  const samples = new Uint32Array(intervalBlocks * blockSize);

  for (let start = 0; start < packed.length; start += samples.length) {
    const count = Math.min(samples.length, packed.length - start);
    for (let at = 0; at < count; ) at = readBlock(data, samples, at, { bits, blockSize, isPredicted });
    if (isPredicted) undoPrediction(samples, count, 2 ** bits - 1);
    packed.set(samples.subarray(0, count), start);
    if (flags & PADS_INTERVALS) data.toNextByte();
  }
}

/** Reads the block that begins at `start`, or a run of empty ones, and returns where the next begins. */
function readBlock(
  data: BitReader,
  samples: Uint32Array,
  start: number,
  { bits, blockSize, isPredicted }: { bits: number; blockSize: number; isPredicted: boolean },
): number {
  const idBits = bits <= 8 ? 3 : bits <= 16 ? 4 : 5;
  const id = data.read(idBits);
  const isPairs = id === 0 && data.read(1) === 1;
  const end = start + blockSize;
  let at = start;
  // An interval begins with one sample as it is.
  if (start === 0 && isPredicted) samples[at++] = data.read(bits);

  if (id === (1 << idBits) - 1) {
    while (at < end) samples[at++] = data.read(bits);
  } else if (id > 0) {
    for (let i = at; i < end; i++) samples[i] = data.readUnary();
    if (id > 1) for (let i = at; i < end; i++) samples[i] = (samples[i]! << (id - 1)) | data.read(id - 1);
  } else if (isPairs) {
    while (at < end) {
      const code = data.readUnary();
      const sum = Math.floor((Math.sqrt(8 * code + 1) - 1) / 2);
      const second = code - (sum * (sum + 1)) / 2;
      if (at % 2 === 0) samples[at++] = sum - second;
      samples[at++] = second;
    }
  } else {
    const code = data.readUnary() + 1;
    const toSegmentEnd = BLOCKS_PER_SEGMENT - ((start / blockSize) % BLOCKS_PER_SEGMENT);
    const runEnd = start + blockSize * (code === 5 ? toSegmentEnd : code > 5 ? code - 1 : code);
    samples.fill(0, at, runEnd);
    return runEnd;
  }
  return end;
}

/** Each sample is the step from the one before it, folded so that small steps either way are small numbers. */
function undoPrediction(samples: Uint32Array, count: number, max: number): void {
  for (let i = 1; i < count; i++) {
    const previous = samples[i - 1]!;
    const step = samples[i]!;
    if (step > 2 * Math.min(previous, max - previous)) samples[i] = previous < max - previous ? step : max - step;
    else samples[i] = step & 1 ? previous - (step + 1) / 2 : previous + step / 2;
  }
}
