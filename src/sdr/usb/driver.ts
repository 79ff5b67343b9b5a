/** What we use of WebUSB and of the RTL-SDR driver. */

export interface UsbDevice {
  readonly vendorId?: number;
  readonly productId?: number;
  readonly productName?: string | null;
  readonly serialNumber?: string | null;
  close(): Promise<void>;
}

export type UsbFilter = Pick<UsbDevice, 'vendorId' | 'productId' | 'serialNumber'>;

interface UsbPicker {
  requestDevice(options: { filters: readonly UsbFilter[] }): Promise<UsbDevice>;
}

export interface UsbAccess extends UsbPicker {
  /** Those that the user has permitted before. */
  getDevices(): Promise<readonly UsbDevice[]>;
}

export interface DriverDevice {
  /** Answers the rate that it really set. */
  setSampleRate(rate: number): Promise<number>;
  setFrequencyCorrection(ppm: number): Promise<void>;
  /** Answers the frequency that it really tuned. */
  setCenterFrequency(frequencyHz: number): Promise<number>;
  /** Null leaves it to the tuner. */
  setGain(gainDb: number | null): Promise<void>;
  /** The RTL2832U's own digital gain control. The driver keeps this switch private, so a later version may lack it. */
  _enableRtlAgc?(enabled: boolean): Promise<void>;
  resetBuffer(): Promise<void>;
  readSamples(count: number): Promise<{ data: ArrayBuffer }>;
  close(): Promise<void>;
}

/** `get` asks for a device, opens it, claims it and starts its tuner. */
export type ProviderFactory = (usb: UsbPicker) => { get(): Promise<DriverDevice> };

/** The driver is loaded at the first connection. */
export const rtlSdrProvider: ProviderFactory = (usb) => ({
  async get() {
    const { RTL2832U_Provider } = await import('./rtlSdrDriver.ts');
    // It calls nothing of WebUSB but `requestDevice`.
    return new RTL2832U_Provider({ webusb: usb as never }).get();
  },
});

export function pageUsb(): UsbAccess | null {
  return (globalThis.navigator as { usb?: UsbAccess } | undefined)?.usb ?? null;
}
