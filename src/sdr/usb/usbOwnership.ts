import { withTimeout } from '../../lib/withTimeout.ts';
import type { DriverDevice, ProviderFactory, UsbDevice } from './driver.ts';

export interface OpenDongle {
  readonly driver: DriverDevice;
  readonly usbDevice: UsbDevice | null;
}

/** One attempt to get the device. It outlives its end as the record of the open dongle. */
interface SdrAcquisition {
  readonly sequence: number;
  usbDevice: UsbDevice | null;
  driver: DriverDevice | null;
  /** Its handle refuses every call from now on. */
  isFenced: boolean;
  readonly settled: Promise<void>;
  readonly settle: () => void;
}

export interface UsbOwnershipOptions {
  providerFactory: ProviderFactory;
  closeTimeoutMs: number;
}

/**
 * Lets one piece of code drive the dongle at a time, also when the user connects and disconnects faster than the
 * hardware answers. The driver gets the device only behind a fence that can be closed, transfers wait in one queue, and
 * no close waits for ever.
 */
export class UsbOwnership {
  readonly #providerFactory: ProviderFactory;
  readonly #closeTimeoutMs: number;
  readonly #acquisitions = new Set<SdrAcquisition>();
  #acquisitionSequence = 0;
  #open: (SdrAcquisition & OpenDongle) | null = null;
  #teardown: Promise<void> | null = null;
  #usbTail: Promise<unknown> = Promise.resolve();
  #usbEpoch = 0;

  constructor({ providerFactory, closeTimeoutMs }: UsbOwnershipOptions) {
    this.#providerFactory = providerFactory;
    this.#closeTimeoutMs = closeTimeoutMs;
  }

  get open(): OpenDongle | null {
    return this.#open;
  }

  /** Opens the device that `choose` gives. Null when the attempt became stale; what it had opened is closed then. */
  async acquire(choose: () => Promise<UsbDevice>, isStale: () => boolean): Promise<OpenDongle | null> {
    await this.#awaitUsbOwnership(isStale);
    if (isStale()) return null;
    const acquisition = this.#beginAcquisition();
    const requestDevice = async () => {
      const device = await choose();
      if (acquisition.isFenced) throw new Error('RTL-SDR device selection was abandoned');
      acquisition.usbDevice = device;
      return behindFence(device, acquisition);
    };
    try {
      const driver = await this.#providerFactory({ requestDevice }).get();
      const opened = Object.assign(acquisition, { driver });
      if (isStale()) return null;
      this.#open = opened;
      return opened;
    } finally {
      if (this.#open !== acquisition) await this.#discardAcquisition(acquisition);
      this.#acquisitions.delete(acquisition);
      acquisition.settle();
    }
  }

  /** Gives up the open dongle and every attempt at once, and waits until the dongle is closed. Never fails. */
  async release(): Promise<void> {
    const open = this.#open;
    this.#open = null;
    this.#abandonAcquisitions();
    if (open) {
      const teardown = Promise.resolve(this.#teardown).then(async () => {
        await this.#closeDevice(open, () => this.queue(() => open.driver.close()), true);
        if (this.#teardown === teardown) this.#teardown = null;
      });
      this.#teardown = teardown;
    }
    await this.#teardown;
  }

  /** Runs the job when all earlier ones have ended. */
  queue<T>(job: () => Promise<T>): Promise<T> {
    const epoch = this.#usbEpoch;
    const result = this.#usbTail.then(() => {
      if (epoch !== this.#usbEpoch) throw new Error('USB work abandoned after a stalled transfer');
      return job();
    });
    this.#usbTail = result.catch(() => {});
    return result;
  }

  #beginAcquisition(): SdrAcquisition {
    let settle = () => {};
    const settled = new Promise<void>((resolve) => {
      settle = resolve;
    });
    const sequence = ++this.#acquisitionSequence;
    const acquisition = { sequence, usbDevice: null, driver: null, isFenced: false, settled, settle };
    this.#acquisitions.add(acquisition);
    return acquisition;
  }

  async #awaitUsbOwnership(isStale: () => boolean): Promise<void> {
    const givenUp = new Set<SdrAcquisition>();
    while (!isStale()) {
      if (this.#teardown) {
        await this.#teardown;
        continue;
      }
      const older = [...this.#acquisitions].filter((each) => !givenUp.has(each));
      if (older.length === 0) return;
      this.#abandonAcquisitions();
      const allSettled = Promise.all(older.map(({ settled }) => settled));
      await withTimeout(allSettled, 3 * this.#closeTimeoutMs, 'RTL-SDR acquisition did not settle').catch(() => {
        for (const each of older) givenUp.add(each);
      });
    }
  }

  #abandonAcquisitions(): void {
    for (const acquisition of this.#acquisitions) {
      if (!acquisition.isFenced) void this.#forceClose(acquisition);
    }
  }

  async #discardAcquisition(acquisition: SdrAcquisition): Promise<void> {
    const { driver, isFenced } = acquisition;
    if (!driver || isFenced || this.#isClaimedElsewhere(acquisition)) await this.#forceClose(acquisition);
    else await this.#closeDevice(acquisition, () => driver.close(), false);
  }

  async #closeDevice(acquisition: SdrAcquisition, close: () => Promise<void>, isQueued: boolean): Promise<void> {
    try {
      await withTimeout(close(), this.#closeTimeoutMs, 'RTL-SDR close timed out');
      acquisition.isFenced = true;
    } catch (error) {
      console.warn('[SDR] Device close failed:', error);
      if (isQueued) this.#resetUsbQueue();
      await this.#forceClose(acquisition);
    }
  }

  /** Later jobs no longer wait for a transfer that hangs. */
  #resetUsbQueue(): void {
    this.#usbEpoch += 1;
    this.#usbTail = Promise.resolve();
  }

  /** Shuts the driver out, and closes the USB device itself unless somebody else has it by now. */
  async #forceClose(acquisition: SdrAcquisition): Promise<void> {
    acquisition.isFenced = true;
    if (!acquisition.usbDevice || this.#isClaimedElsewhere(acquisition)) return;
    try {
      await withTimeout(acquisition.usbDevice.close(), this.#closeTimeoutMs, 'RTL-SDR USB close timed out');
    } catch (error) {
      console.warn('[SDR] USB close did not settle:', error);
    }
  }

  #isClaimedElsewhere({ usbDevice, sequence }: SdrAcquisition): boolean {
    const newer = [...this.#acquisitions].filter((other) => other.sequence > sequence);
    return [this.#open, ...newer].some((other) => other?.usbDevice === usbDevice);
  }
}

function behindFence(device: UsbDevice, fence: { readonly isFenced: boolean }): UsbDevice {
  return new Proxy(device, {
    get(_, name) {
      const member: unknown = Reflect.get(device, name);
      if (typeof member !== 'function') return member;
      return (...args: unknown[]) =>
        fence.isFenced ? Promise.reject(new Error('RTL-SDR session was closed')) : member.apply(device, args);
    },
  });
}
