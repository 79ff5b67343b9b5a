import type { SafeStorage } from '../../lib/storage.ts';
import { readByMode, type SdrMode } from '../tunerSettings.ts';
import type { UsbAccess, UsbDevice, UsbFilter } from './driver.ts';

/** Which dongle serves which mode, so that the user is asked only once. */

const SDR_USB_FILTERS: readonly UsbFilter[] = Object.freeze([
  { vendorId: 0x0bda, productId: 0x2832 },
  { vendorId: 0x0bda, productId: 0x2838 },
]);

const DEVICE_STORAGE_KEY = 'zlm:sdr:device:v1';

export interface SdrDeviceIdentity {
  readonly vendorId: number | null;
  readonly productId: number | null;
  readonly productName: string | null;
  readonly serialNumber: string | null;
}

/** Of a USB device, or of what was stored about one. */
export function identityOf(device: unknown): SdrDeviceIdentity | null {
  if (typeof device !== 'object' || device === null) return null;
  const { vendorId, productId, productName, serialNumber } = device as Record<string, unknown>;
  const whole = (value: unknown) => (Number.isInteger(value) ? (value as number) : null);
  const text = (value: unknown) => (typeof value === 'string' && value.trim()) || null;
  return {
    vendorId: whole(vendorId),
    productId: whole(productId),
    productName: text(productName),
    serialNumber: text(serialNumber),
  };
}

export function isSameDevice(a: unknown, b: unknown): boolean {
  const identity = identityOf(a);
  return identity !== null && JSON.stringify(identity) === JSON.stringify(identityOf(b));
}

interface DeviceWish {
  filters?: readonly UsbFilter[];
  mode?: SdrMode;
  remembered?: SdrDeviceIdentity | null;
}

/** The remembered one, else one whose name suits the mode, else the first. */
function chooseSdrDevice(
  devices: readonly UsbDevice[],
  { filters = [], mode = 'fm', remembered = null }: DeviceWish = {},
): UsbDevice | null {
  const candidates = devices.filter((device) => filters.length === 0 || filters.some((each) => matches(each, device)));
  const suitsMode = ({ productName }: UsbDevice) =>
    mode === 'adsb' ? /ads.?b|1090/i.test(productName ?? '') : !/ads.?b|1090|uat|978/i.test(productName ?? '');
  return (
    candidates.find((each) => isSameDevice(each, remembered)) ?? candidates.find(suitsMode) ?? candidates[0] ?? null
  );
}

function matches(filter: UsbFilter, device: UsbDevice): boolean {
  return Object.entries(filter).every(([name, value]) => device[name as keyof UsbFilter] === value);
}

function createSdrDeviceMemory(storage: SafeStorage) {
  return {
    get: (mode: SdrMode) => identityOf(readByMode(storage, DEVICE_STORAGE_KEY)[mode]),
    set(mode: SdrMode, device: UsbDevice): void {
      const stored = { ...readByMode(storage, DEVICE_STORAGE_KEY), [mode]: identityOf(device) };
      storage.write(DEVICE_STORAGE_KEY, JSON.stringify(stored));
    },
  };
}

export type DeviceChooser = ReturnType<typeof createDeviceChooser>;

export function createDeviceChooser(usb: UsbAccess, storage: SafeStorage) {
  const memory = createSdrDeviceMemory(storage);

  /** Among the devices that the user has permitted. */
  async function preferredDevice(mode: SdrMode): Promise<UsbDevice | null> {
    const devices = await usb.getDevices().catch(() => []);
    return chooseSdrDevice(devices, { filters: SDR_USB_FILTERS, mode, remembered: memory.get(mode) });
  }

  return {
    preferredDevice,
    /** Shows the browser's picker when no device is permitted yet, or when the user wants another one. */
    async requestDevice(mode: SdrMode, forcePicker: boolean): Promise<UsbDevice> {
      const permitted = forcePicker ? null : await preferredDevice(mode);
      if (permitted) return permitted;
      const picked = await usb.requestDevice({ filters: SDR_USB_FILTERS });
      memory.set(mode, picked);
      return picked;
    },
  };
}
