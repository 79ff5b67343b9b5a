import type { SdrAircraftRecord } from '../../contract/localReceivers.ts';
import { messageOf } from '../../contract/messageOf.ts';
import type { Location } from './decoder/cpr.ts';
import { SDR_MODE_PRESETS, type SdrGain, type SdrMode } from './tunerSettings.ts';

export interface SdrReceiverState {
  readonly webUsbSupported: boolean;
  /** A dongle is open and streaming. */
  readonly connected: boolean;
  readonly status: 'idle' | 'unsupported' | 'connecting' | 'tuning' | 'streaming' | 'error';
  readonly message: string;
  /** What the user chose. After a failed switch the dongle may still be in the other mode. */
  readonly mode: SdrMode;
  /** As the driver answers it, which is a few hertz off. */
  readonly frequencyHz: number;
  readonly sampleRate: number;
  /** From 0 to 1. */
  readonly volume: number;
  readonly gain: SdrGain;
  readonly seeking: boolean;
  /** Empty again as soon as there is a newer `message`. */
  readonly seekMessage: string;
  readonly snr: number | null;
  readonly aircraft: readonly SdrAircraftRecord[];
  readonly decodedMessages: number;
  readonly messagesPerSecond: number | null;
  readonly aircraftHeard: number;
  readonly aircraftPositioned: number;
  readonly positionsRejected: number;
  readonly deviceLabel: string | null;
  readonly receiverLocation: Location | null;
  readonly locationStatus: 'unknown' | 'requesting' | 'ready' | 'denied' | 'unavailable';
  readonly audioState: 'idle' | AudioContextState;
  readonly samplesPerSecond: number;
  readonly workerBlocks: number;
  readonly iqLevelDbfs: number | null;
  readonly audioLevelDbfs: number | null;
}

/** What is measured anew after every connection and every switch of mode. */
export const NO_READINGS = Object.freeze({
  snr: null,
  workerBlocks: 0,
  iqLevelDbfs: null,
  audioLevelDbfs: null,
  messagesPerSecond: null,
});

export function initialReceiverState(webUsbSupported: boolean, gain: SdrGain): SdrReceiverState {
  return {
    ...NO_READINGS,
    webUsbSupported,
    connected: false,
    status: webUsbSupported ? 'idle' : 'unsupported',
    message: webUsbSupported ? 'Connect an RTL-SDR to begin.' : 'WebUSB is unavailable in this browser',
    mode: 'fm',
    frequencyHz: SDR_MODE_PRESETS.fm.frequencyHz,
    sampleRate: SDR_MODE_PRESETS.fm.sampleRate,
    volume: 0.8,
    gain,
    seeking: false,
    seekMessage: '',
    aircraft: [],
    decodedMessages: 0,
    aircraftHeard: 0,
    aircraftPositioned: 0,
    positionsRejected: 0,
    deviceLabel: null,
    receiverLocation: null,
    locationStatus: 'unknown',
    audioState: 'idle',
    samplesPerSecond: 0,
  };
}

export function describeSdrConnectionError(error: unknown): string {
  const text = messageOf(error).trim();
  const isNotFound = error instanceof Error && error.name === 'NotFoundError';
  if (isNotFound || /No device was selected|NotFoundError/i.test(text)) return 'No RTL-SDR device selected';
  // The driver's words for an unsupported tuner hold "USB" and "support" too, but the browser is not to blame.
  if (/tuner/i.test(text)) return text;
  if (/usb/i.test(text) && /support/i.test(text)) return 'WebUSB requires desktop Chrome or Edge on localhost/HTTPS';
  if (/access|permission|claim|busy/i.test(text)) {
    return 'RTL-SDR access failed; close other SDR apps and check USB permissions';
  }
  return text || 'RTL-SDR connection failed';
}
