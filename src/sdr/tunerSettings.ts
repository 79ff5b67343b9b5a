import { isRecord } from '../../contract/values.ts';
import { clamp } from '../lib/clamp.ts';
import { readJson, type SafeStorage } from '../lib/storage.ts';

export type SdrMode = 'fm' | 'adsb';

export const SDR_MODE_PRESETS = Object.freeze({
  fm: Object.freeze({ frequencyHz: 98_500_000, sampleRate: 2_048_000, ppm: 0, rtlAgc: false }),
  adsb: Object.freeze({ frequencyHz: 1_090_000_000, sampleRate: 2_000_000, ppm: 0, rtlAgc: false }),
});

export const FM_MIN_HZ = 87_500_000;
export const FM_MAX_HZ = 108_000_000;
export const FM_GRID_HZ = 100_000;
export const AUDIO_RATE = 48_000;

export function normalizeFmFrequency(frequencyHz: number): number {
  if (Number.isNaN(frequencyHz)) return SDR_MODE_PRESETS.fm.frequencyHz;
  return clamp(Math.round(frequencyHz / FM_GRID_HZ) * FM_GRID_HZ, FM_MIN_HZ, FM_MAX_HZ);
}

export function megahertzText(frequencyHz: number): string {
  return (frequencyHz / 1e6).toFixed(1);
}

/** One of `SDR_GAIN_STEPS_DB`, or the tuner's own gain control. */
export type SdrGain = number | 'auto';

/** What the R820T tuner offers. */
export const SDR_GAIN_STEPS_DB: readonly number[] = Object.freeze([
  0, 0.9, 1.4, 2.7, 3.7, 7.7, 8.7, 12.5, 14.4, 15.7, 16.6, 19.7, 20.7, 22.9, 25.4, 28, 29.7, 32.8, 33.8, 36.4, 37.2,
  38.6, 40.2, 42.1, 43.4, 43.9, 44.5, 48, 49.6,
]);

const SDR_DEFAULT_GAIN: Readonly<Record<SdrMode, SdrGain>> = Object.freeze({ fm: 'auto', adsb: 28 });

/** The nearest step, the lower one on a tie; null for what is no gain. */
export function normalizeSdrGain(input: unknown): SdrGain | null {
  const text = typeof input === 'string' || typeof input === 'number' ? String(input).trim().toLowerCase() : '';
  if (text === 'auto') return 'auto';
  const db = Number(text);
  if (text === '' || !Number.isFinite(db)) return null;
  return SDR_GAIN_STEPS_DB.reduce((best, step) => (Math.abs(step - db) < Math.abs(best - db) ? step : best));
}

const GAIN_STORAGE_KEY = 'zlm:sdr:gain:v1';

export function createGainMemory(storage: SafeStorage) {
  const stored = readByMode(storage, GAIN_STORAGE_KEY);
  const gains = {
    fm: normalizeSdrGain(stored.fm) ?? SDR_DEFAULT_GAIN.fm,
    adsb: normalizeSdrGain(stored.adsb) ?? SDR_DEFAULT_GAIN.adsb,
  };
  return {
    get: (mode: SdrMode): SdrGain => gains[mode],
    set(mode: SdrMode, gain: SdrGain): void {
      gains[mode] = gain;
      storage.write(GAIN_STORAGE_KEY, JSON.stringify(gains));
    },
  };
}

/** Anything but a stored object counts as an empty one. */
export function readByMode(storage: SafeStorage, key: string): Partial<Record<SdrMode, unknown>> {
  const stored = readJson(storage, key);
  return isRecord(stored) ? stored : {};
}
