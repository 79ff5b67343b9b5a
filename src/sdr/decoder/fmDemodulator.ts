import { DemodWBFM } from '@jtarrio/signals/demod/demod-wbfm.js';
import { FFT } from '@jtarrio/signals/dsp/fft.js';
import { AUDIO_RATE } from '../tunerSettings.ts';

const SPECTRUM_BINS = 2_048;
/** A single transform catches a station in mid-swing, up to 75 kHz off its frequency. */
const SPECTRUM_SEGMENTS = 8;
const HANN_WINDOW = Float32Array.from(
  { length: SPECTRUM_BINS },
  (_, k) => Math.sin((Math.PI * k) / SPECTRUM_BINS) ** 2,
);

/** A sample's value, by its byte. */
const LEVELS = Float32Array.from({ length: 256 }, (_, byte) => (byte - 127.5) / 128);

export type FmDemodulator = ReturnType<typeof createFmDemodulator>;

/** For one frequency: its filters remember the blocks before. */
export function createFmDemodulator(sampleRate: number) {
  const demodulator = new DemodWBFM(sampleRate, AUDIO_RATE, { scheme: 'WBFM', stereo: false });
  let I = new Float32Array(0);
  let Q = new Float32Array(0);

  return (bytes: Uint8Array) => {
    const count = bytes.length >> 1;
    if (I.length !== count) [I, Q] = [new Float32Array(count), new Float32Array(count)];
    for (let k = 0; k < count; k++) {
      I[k] = LEVELS[bytes[2 * k]!]!;
      Q[k] = LEVELS[bytes[2 * k + 1]!]!;
    }
    const { left, snr } = demodulator.demodulate(I, Q, 0);
    // The demodulator uses its array again.
    return { samples: new Float32Array(left), snr: Number.isFinite(snr) && snr > 0 ? decibels(snr) : null };
  };
}

let fft: FFT | undefined;
const real = new Float32Array(SPECTRUM_BINS);
const imaginary = new Float32Array(SPECTRUM_BINS);

/** Decibels, the tuned frequency in the middle. Null for too short a block. */
export function spectrumOf(bytes: Uint8Array): Float32Array<ArrayBuffer> | null {
  const spare = (bytes.length >> 1) - SPECTRUM_BINS;
  if (spare < 0) return null;
  fft ??= FFT.ofLength(SPECTRUM_BINS);
  const bins = new Float32Array(SPECTRUM_BINS);
  for (let segment = 0; segment < SPECTRUM_SEGMENTS; segment++) {
    const start = 2 * Math.floor((spare * segment) / (SPECTRUM_SEGMENTS - 1));
    for (let k = 0; k < SPECTRUM_BINS; k++) {
      real[k] = LEVELS[bytes[start + 2 * k]!]! * HANN_WINDOW[k]!;
      imaginary[k] = LEVELS[bytes[start + 2 * k + 1]!]! * HANN_WINDOW[k]!;
    }
    const [re, im] = fft.transform(real, imaginary);
    // The transform has the tuned frequency in bin 0: the halves change places.
    for (let k = 0; k < SPECTRUM_BINS; k++) bins[k ^ (SPECTRUM_BINS / 2)]! += re[k]! * re[k]! + im[k]! * im[k]!;
  }
  return bins.map(decibels);
}

/** The mean power of every `stride`-th sample. */
export function iqLevelDbfs(bytes: Uint8Array, stride = 1): number {
  let sum = 0;
  let count = 0;
  for (let k = 0; k + 1 < bytes.length; k += 2 * stride, count++) {
    sum += LEVELS[bytes[k]!]! ** 2 + LEVELS[bytes[k + 1]!]! ** 2;
  }
  return decibels(sum / Math.max(1, count));
}

export function audioLevelDbfs(samples: Float32Array): number {
  const meanSquare = samples.reduce((sum, value) => sum + value * value, 0) / Math.max(1, samples.length);
  return 2 * decibels(Math.sqrt(meanSquare));
}

const decibels = (power: number) => 10 * Math.log10(Math.max(power, 1e-12));
