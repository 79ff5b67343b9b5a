/** Reads numbers of any width, most significant bit first. Throws when the data runs out. */
export class BitReader {
  readonly #bytes: Uint8Array;
  #position = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  read(bits: number): number {
    if (bits > 24) return this.read(bits - 24) * 2 ** 24 + this.read(24);
    if (bits === 0) return 0;
    const value = this.#peek() >>> (32 - bits);
    this.#skip(bits);
    return value;
  }

  /** The top bit means minus. */
  readSigned(bits: number): number {
    return (this.read(1) ? -1 : 1) * this.read(bits - 1);
  }

  /** How many 0 bits stand before the next 1. */
  readUnary(): number {
    for (let count = 0; ; count += 24) {
      const zeros = Math.clz32(this.#peek());
      this.#skip(Math.min(zeros + 1, zeros < 24 ? 25 : 24));
      if (zeros < 24) return count + zeros;
    }
  }

  toNextByte(): void {
    this.#position = (this.#position + 7) & ~7;
  }

  /** At least the next 25 bits, at the top. */
  #peek(): number {
    const bytes = this.#bytes;
    const at = this.#position >>> 3;
    const word = (bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!;
    return word << (this.#position & 7);
  }

  #skip(bits: number): void {
    this.#position += bits;
    if (this.#position > 8 * this.#bytes.length) throw new Error('The GRIB data ends too early.');
  }
}
