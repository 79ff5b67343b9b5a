import type { SdrAircraftRecord } from '../../../contract/localReceivers.ts';
import type { SdrMode } from '../tunerSettings.ts';
import type { Location } from './cpr.ts';

/**
 * Messages between the receiver and its worker. `tuning` numbers the receiver's retunes and comes back with every FM
 * block, since blocks of the old frequency are still on their way when the dongle is on the new one.
 */
export type DecoderRequest =
  | { type: 'configure'; mode: SdrMode; sampleRate: number; location: Location | null; tuning: number }
  /** Unsigned bytes, I then Q. */
  | { type: 'samples'; buffer: ArrayBuffer }
  | { type: 'reset'; clearAircraft?: boolean; tuning: number }
  | { type: 'location'; location: Location | null };

interface DecoderDiagnostics {
  readonly workerBlocks: number;
  readonly iqLevelDbfs: number;
  readonly audioLevelDbfs?: number;
}

export interface FmReport {
  readonly type: 'fm';
  readonly tuning: number;
  /** Mono, at `AUDIO_RATE`. */
  readonly samples: Float32Array<ArrayBuffer>;
  /** Decibels from the lowest frequency to the highest, the tuned one in the middle. */
  readonly bins: Float32Array<ArrayBuffer> | null;
  readonly snr: number | null;
  readonly diagnostics: DecoderDiagnostics | null;
}

export interface AdsbReport {
  readonly type: 'adsb';
  readonly aircraft: readonly SdrAircraftRecord[];
  /** In this block. */
  readonly decodedCount: number;
  /** In all blocks. */
  readonly positionsRejected: number;
  readonly diagnostics: DecoderDiagnostics | null;
}

export type DecoderReport = FmReport | AdsbReport;
