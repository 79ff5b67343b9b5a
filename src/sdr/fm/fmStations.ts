/*
 * Picks the nearest FM station above or below a frequency out of one spectrum, whose bins are
 * decibels spread evenly around the tuned centre. The levels are first averaged over neighbouring
 * bins, and their median serves as the noise floor. Then the grid frequencies in range are tested
 * as local peaks, and of those that stand far enough above the floor, the first or the last is the
 * answer.
 */
import { FM_GRID_HZ, FM_MAX_HZ, FM_MIN_HZ } from '../tunerSettings.ts';

const MIN_BINS = 16;
const SMOOTHING_HALF_WIDTH_HZ = 55_000;
/** A station is louder than what lies this far to either side. */
const PEAK_GUARD_HZ = 150_000;
/** The station that a seek starts from is not found again. */
const START_EXCLUSION_HZ = 75_000;

export interface FmStation {
  readonly frequency: number;
  /** Decibels above the spectrum's median. */
  readonly snr: number;
  readonly power: number;
}

/** The station nearest to `startHz` in the given direction that one spectrum shows. */
export function findFmStation(
  bins: Float32Array,
  centreHz: number,
  sampleRate: number,
  direction: number,
  startHz: number,
  { minFrequency = FM_MIN_HZ, maxFrequency = FM_MAX_HZ, thresholdDb = 6 } = {},
): FmStation | null {
  if (bins.length < MIN_BINS || !Number.isFinite(sampleRate)) return null;
  const binHz = sampleRate / bins.length;
  // With 1,024 bins over 2,048,000 Hz a bin is 2,000 Hz wide, so the average reaches 28 bins to
  // either side and the peak test looks 75 bins away.
  const reach = Math.max(1, Math.round(SMOOTHING_HALF_WIDTH_HZ / binHz));
  const guard = Math.max(reach + 1, Math.round(PEAK_GUARD_HZ / binHz));
  const levels = smoothed(bins, reach);
  const floor = levels.toSorted()[bins.length >> 1]!;

  const stations: FmStation[] = [];
  const lowest = Math.ceil(Math.max(minFrequency, centreHz - sampleRate / 2) / FM_GRID_HZ) * FM_GRID_HZ;
  for (
    let frequency = lowest;
    frequency <= Math.min(maxFrequency, centreHz + sampleRate / 2);
    frequency += FM_GRID_HZ
  ) {
    const k = Math.round((frequency - centreHz) / binHz + bins.length / 2);
    const isAhead = Math.sign(direction) * (frequency - startHz) > START_EXCLUSION_HZ;
    // Both bins that the peak test compares with must exist.
    if (!isAhead || k < guard || k >= bins.length - guard) continue;
    const power = levels[k]!;
    const isPeak = power >= levels[k - guard]! && power >= levels[k + guard]!;
    if (isPeak && power - floor >= thresholdDb) stations.push({ frequency, snr: power - floor, power });
  }
  return (direction < 0 ? stations.at(-1) : stations[0]) ?? null;
}

function smoothed(bins: Float32Array, reach: number): Float32Array {
  // Averaged as power, since a mean of decibels would understate a narrow peak.
  const powers = Float64Array.from(bins, (db) => 10 ** (db / 10));
  return bins.map((_, k) => {
    const [from, to] = [Math.max(0, k - reach), Math.min(bins.length - 1, k + reach)];
    let sum = 0;
    for (let near = from; near <= to; near++) sum += powers[near]!;
    return 10 * Math.log10(sum / (to - from + 1) + 1e-12);
  });
}
