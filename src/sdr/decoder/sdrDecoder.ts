import { SDR_MODE_PRESETS, type SdrMode } from '../tunerSettings.ts';
import { parseAdsbFrame } from './adsbMessages.ts';
import {
  pruneSdrAircraftTable,
  type SdrAircraftTable,
  toSdrAircraftRecord,
  updateSdrAircraftTable,
} from './aircraftTable.ts';
import type { Location } from './cpr.ts';
import { audioLevelDbfs, createFmDemodulator, type FmDemodulator, iqLevelDbfs, spectrumOf } from './fmDemodulator.ts';
import { ModeSFrameExtractor } from './modeSFrames.ts';
import type { DecoderReport, DecoderRequest } from './protocol.ts';

/** In blocks of 16 ms. */
const SPECTRUM_EVERY = 3;
const FM_DIAGNOSTICS_EVERY = 15;
const ADSB_DIAGNOSTICS_EVERY = 30;
const ADSB_LEVEL_STRIDE = 16;

export interface SdrDecoderOptions {
  post: (report: DecoderReport, moved: ArrayBuffer[]) => void;
  now?: () => number;
}

/** All that the worker does: turns blocks of samples into audio and spectra, or into aircraft. */
export function createSdrDecoder({ post, now = Date.now }: SdrDecoderOptions): (request: DecoderRequest) => void {
  let mode: SdrMode = 'fm';
  let sampleRate: number = SDR_MODE_PRESETS.fm.sampleRate;
  let location: Location | null = null;
  let demodulate: FmDemodulator | null = null;
  let blocks = 0;
  let tuning = 0;
  const table: SdrAircraftTable = new Map();
  const counters = { positionsRejected: 0 };
  const extractor = new ModeSFrameExtractor();

  function decodeFm(bytes: Uint8Array): void {
    demodulate ??= createFmDemodulator(sampleRate);
    const bins = blocks % SPECTRUM_EVERY === 0 ? spectrumOf(bytes) : null;
    const { samples, snr } = demodulate(bytes);
    const diagnostics =
      blocks % FM_DIAGNOSTICS_EVERY === 0
        ? { workerBlocks: blocks, iqLevelDbfs: iqLevelDbfs(bytes), audioLevelDbfs: audioLevelDbfs(samples) }
        : null;
    post(
      { type: 'fm', tuning, samples, bins, snr, diagnostics },
      bins ? [samples.buffer, bins.buffer] : [samples.buffer],
    );
  }

  function decodeAdsb(buffer: ArrayBuffer): void {
    const receivedAt = now();
    const messages = extractor
      .extract(buffer, sampleRate)
      .flatMap((frame) => parseAdsbFrame(frame, { receivedAt }) ?? []);
    for (const message of messages) updateSdrAircraftTable(table, message, location, counters);
    const removed = pruneSdrAircraftTable(table, receivedAt);
    const diagnostics =
      blocks % ADSB_DIAGNOSTICS_EVERY === 0
        ? { workerBlocks: blocks, iqLevelDbfs: iqLevelDbfs(new Uint8Array(buffer), ADSB_LEVEL_STRIDE) }
        : null;
    if (messages.length === 0 && removed === 0 && !diagnostics) return;
    const aircraft = Array.from(table.values(), toSdrAircraftRecord);
    post({ type: 'adsb', aircraft, decodedCount: messages.length, ...counters, diagnostics }, []);
  }

  function startOver(request: { tuning: number }): void {
    tuning = request.tuning;
    blocks = 0;
    demodulate = null;
    extractor.reset();
  }

  return (request) => {
    switch (request.type) {
      case 'samples':
        blocks += 1;
        if (mode === 'fm') decodeFm(new Uint8Array(request.buffer));
        else decodeAdsb(request.buffer);
        break;
      case 'configure':
        if (request.mode !== mode) table.clear();
        mode = request.mode;
        sampleRate = request.sampleRate || SDR_MODE_PRESETS[mode].sampleRate;
        location = request.location ?? location;
        startOver(request);
        break;
      case 'reset':
        if (request.clearAircraft) {
          table.clear();
          counters.positionsRejected = 0;
        }
        startOver(request);
        break;
      case 'location':
        location = request.location;
    }
  };
}
