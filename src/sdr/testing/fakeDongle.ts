export type FakeDongle = ReturnType<typeof createFakeDongle>;

/**
 * A USB device that the real driver takes for an RTL2832U with an R820T. It reads the tuning off the registers, and
 * sends what is on the air there. It uses nothing outside itself, so that a journey can copy it into a page.
 */
export function createFakeDongle(productName = 'Simulated dongle') {
  const tuner = new Uint8Array(32);
  let rateRatio = 0;
  let sampleCount = 0;
  let seed = 1;

  const dongle = {
    vendorId: 0x0bda,
    productId: 0x2838,
    productName,
    opened: false,
    fault: null as null | 'unplugged' | 'claimed' | 'other tuner' | 'hangs' | 'refuses commands',
    /** FM stations that send one tone each. */
    stations: [] as { frequencyHz: number; toneHz: number }[],
    /** I/Q bytes that wait to be heard on 1090 MHz, each at the start of a block. */
    bursts: [] as Uint8Array[],
    /** How long a block takes. */
    blockMs: 16,

    centreHz(): number {
      const steps = 13 + 4 * (tuner[0x14]! & 63) + (tuner[0x14]! >> 6) + (tuner[0x16]! * 256 + tuner[0x15]!) / 65536;
      return (57.6e6 * steps) / (2 << (tuner[0x10]! >> 5)) - 3.57e6;
    },

    async open() {
      if (dongle.fault === 'unplugged') throw new DOMException('The device was disconnected.', 'NotFoundError');
      dongle.opened = true;
    },
    async close() {
      dongle.opened = false;
    },
    async claimInterface() {
      if (dongle.fault === 'claimed') throw new DOMException('Unable to claim interface.', 'NetworkError');
    },
    async releaseInterface() {},

    async controlTransferIn() {
      await reach();
      const chip = dongle.fault === 'other tuner' ? 0 : 0x69;
      return { status: 'ok', data: new DataView(Uint8Array.of(chip, 0, 2, 0, 4, 0, 0, 0).buffer) };
    },
    async controlTransferOut({ value, index }: { value: number; index: number }, data: ArrayBuffer) {
      await reach();
      if (dongle.fault === 'refuses commands') return { status: 'stall' };
      const [a = 0, b = 0] = new Uint8Array(data);
      if (index === 0x610 && data.byteLength === 2) tuner[a] = b;
      if (index === 0x11 && value === 0x9f20) rateRatio = (a << 24) | (b << 16);
      if (index === 0x11 && value === 0xa120) rateRatio |= (a << 8) | b;
      return { status: 'ok' };
    },
    async transferIn(_endpoint: number, length: number) {
      const due = new Promise((resolve) => setTimeout(resolve, dongle.blockMs));
      const bytes = receive(length);
      await due;
      await reach();
      return { status: 'ok', data: new DataView(bytes.buffer) };
    },
  };

  async function reach(): Promise<void> {
    if (dongle.fault === 'hangs') await new Promise(() => {});
    if (dongle.fault === 'unplugged' || !dongle.opened) throw new DOMException('A transfer failed.', 'NetworkError');
  }

  function receive(length: number): Uint8Array {
    const rate = (28.8e6 * 2 ** 22) / rateRatio;
    const centreHz = dongle.centreHz();
    const bytes = new Uint8Array(length);
    for (let k = 0; k < length; k++) {
      seed = (Math.imul(seed, 1664525) + 1013904223) | 0;
      bytes[k] = 124 + (seed >>> 29);
    }
    for (const { frequencyHz, toneHz } of dongle.stations) {
      if (Math.abs(frequencyHz - centreHz) > rate / 2) continue;
      for (let k = 0; k < length / 2; k++) {
        const turn = (2 * Math.PI * (sampleCount + k)) / rate;
        const phase = turn * (frequencyHz - centreHz) + (50e3 / toneHz) * Math.sin(turn * toneHz);
        bytes[2 * k]! += Math.round(30 * Math.cos(phase));
        bytes[2 * k + 1]! += Math.round(30 * Math.sin(phase));
      }
    }
    sampleCount += length / 2;
    if (Math.abs(centreHz - 1090e6) < 1e5) bytes.set(dongle.bursts.shift() ?? []);
    return bytes;
  }

  return dongle;
}
