import { SDR_MODE_PRESETS } from '../tunerSettings.ts';

/** Finds long Mode S frames in I/Q bytes at two samples a bit. No bit error is corrected. */

const SAMPLE_RATE = SDR_MODE_PRESETS.adsb.sampleRate;
const SAMPLE_RATE_TOLERANCE = 30_000;
const PREAMBLE_SAMPLES = 16;
const FRAME_BITS = 112;
export const FRAME_BYTES = FRAME_BITS / 8;
const FRAME_SAMPLES = PREAMBLE_SAMPLES + 2 * FRAME_BITS;
/** One sample less than a frame: what was too short to search in one block is searched in the next, and only there. */
const CARRY_BYTES = 2 * (FRAME_SAMPLES - 1);
const MAX_WEAK_BITS = 10;
const CRC_GENERATOR = 0xfff409;

const SQUARES = Float32Array.from({ length: 256 }, (_, byte) => (byte - 127.5) ** 2);

export class ModeSFrameExtractor {
  #carry = new Uint8Array(0);
  #joined = new Uint8Array(0);
  #powers = new Float32Array(0);

  reset(): void {
    this.#carry = new Uint8Array(0);
  }

  /** Also finds a frame that began in the block before. */
  extract(block: ArrayBuffer, sampleRate: number = SAMPLE_RATE): Uint8Array[] {
    const length = this.#carry.length + block.byteLength;
    if (this.#joined.length !== length) {
      this.#joined = new Uint8Array(length);
      this.#powers = new Float32Array(length >> 1);
    }
    this.#joined.set(this.#carry);
    this.#joined.set(new Uint8Array(block), this.#carry.length);
    this.#carry = this.#joined.slice(-CARRY_BYTES);
    return extractModeSFrames(this.#joined, sampleRate, this.#powers);
  }
}

/** `powers` is working space, one value a sample. */
function extractModeSFrames(
  bytes: Uint8Array,
  sampleRate: number = SAMPLE_RATE,
  powers = new Float32Array(bytes.length >> 1),
): Uint8Array[] {
  const frames: Uint8Array[] = [];
  if (Math.abs(sampleRate - SAMPLE_RATE) > SAMPLE_RATE_TOLERANCE) return frames;
  for (let k = 0; k < powers.length; k++) powers[k] = SQUARES[bytes[2 * k]!]! + SQUARES[bytes[2 * k + 1]!]!;

  for (let position = 0; position <= powers.length - FRAME_SAMPLES; position++) {
    const score = modeSPreambleScore(powers, position);
    if (score === 0 || !sliceBits(powers, position + PREAMBLE_SAMPLES, score) || modeSCrc24(sliced) !== 0) continue;
    frames.push(sliced.slice());
    position += FRAME_SAMPLES - 1;
  }
  return frames;
}

/** How far the four pulses of a preamble stand above the gaps between them; 0 when there is none. */
function modeSPreambleScore(m: Float32Array, p: number): number {
  const high = (m[p]! + m[p + 2]! + m[p + 7]! + m[p + 9]!) / 4;
  const low = (m[p + 1]! + m[p + 3]! + m[p + 4]! + m[p + 5]! + m[p + 6]! + m[p + 8]!) / 6;
  const score = high - low;
  if (score < 120 || high < 1.8 * low) return 0;
  return Math.min(m[p]!, m[p + 2]!, m[p + 7]!, m[p + 9]!) > low + 0.35 * score ? score : 0;
}

const sliced = new Uint8Array(FRAME_BYTES);

/** Into `sliced`: a bit is 1 when its first half is the louder one. False when too many are close calls. */
function sliceBits(powers: Float32Array, start: number, score: number): boolean {
  const minDifference = Math.max(20, 0.02 * score);
  let weakBits = 0;
  for (let bit = 0; bit < FRAME_BITS; bit++) {
    const first = powers[start + 2 * bit]!;
    const second = powers[start + 2 * bit + 1]!;
    const difference = Math.abs(first - second);
    if (difference < minDifference || difference / Math.max(first + second, 1) < 0.04) weakBits += 1;
    if (weakBits > MAX_WEAK_BITS) return false;
    sliced[bit >> 3] = (sliced[bit >> 3]! << 1) | (first > second ? 1 : 0);
  }
  return true;
}

/** 0 over a whole, sound extended squitter. */
export function modeSCrc24(frame: Uint8Array): number {
  let register = 0;
  for (const byte of frame) {
    register ^= byte << 16;
    for (let bit = 0; bit < 8; bit++)
      register = ((register << 1) ^ (register & 0x800000 ? CRC_GENERATOR : 0)) & 0xffffff;
  }
  return register;
}
