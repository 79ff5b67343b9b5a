import type { SdrReceiverState } from '../receiverState.ts';
import { FM_MAX_HZ, FM_MIN_HZ, megahertzText, normalizeFmFrequency } from '../tunerSettings.ts';
import { type FmStation, findFmStation } from './fmStations.ts';

const MAX_WINDOWS = 18;
const WINDOW_STEP_HZ = 1_200_000;
const SPECTRUM_TIMEOUT_MS = 900;

export interface FmSeekOptions {
  getState: () => SdrReceiverState;
  setState: (patch: Partial<SdrReceiverState>) => void;
  /** Without a message to the user. */
  tune: (frequencyHz: number) => Promise<boolean>;
  /** A seek began or ended: it is silent meanwhile. */
  applyVolume: () => void;
}

export type FmSeek = ReturnType<typeof createFmSeek>;

/** Steps through the band, and looks for a station in the spectrum of each window. */
export function createFmSeek({ getState, setState, tune, applyVolume }: FmSeekOptions) {
  let seekToken = 0;
  let onSpectrum: ((bins: Float32Array | null) => void) | null = null;

  function nextSpectrum(): Promise<Float32Array | null> {
    return new Promise((resolve) => {
      const timer = setTimeout(() => onSpectrum?.(null), SPECTRUM_TIMEOUT_MS);
      onSpectrum = (bins) => {
        clearTimeout(timer);
        onSpectrum = null;
        resolve(bins);
      };
    });
  }

  async function scan(direction: number, startHz: number, isCurrent: () => boolean): Promise<FmStation | null> {
    for (let index = 0; index < MAX_WINDOWS && isCurrent(); index++) {
      const centreHz = index === 0 ? startHz : wrapIntoBand(startHz + direction * index * WINDOW_STEP_HZ);
      if (!(await tune(centreHz)) || !isCurrent()) continue;
      setState({ seekMessage: `Scanning ${megahertzText(centreHz)} MHz…` });
      const bins = await nextSpectrum();
      const { frequencyHz, sampleRate } = getState();
      const station = bins && findFmStation(bins, frequencyHz, sampleRate, direction, startHz);
      if (station) return station;
    }
    return null;
  }

  function end(patch: Partial<SdrReceiverState>): void {
    setState({ ...patch, seeking: false });
    applyVolume();
  }

  return {
    async seek(direction: number): Promise<FmStation | null> {
      const token = ++seekToken;
      const isCurrent = () => token === seekToken;
      const startHz = normalizeFmFrequency(getState().frequencyHz);
      setState({ seeking: true, seekMessage: `Seeking ${direction < 0 ? 'down' : 'up'}…` });
      applyVolume();

      const station = await scan(direction < 0 ? -1 : 1, startHz, isCurrent);
      const isTuned = isCurrent() && (await tune(station?.frequency ?? startHz));
      if (!isCurrent()) return null;
      if (!isTuned || !station) {
        // After a failed tune, the receiver's own message tells why.
        end({ seekMessage: isTuned ? 'No FM signal found' : '' });
        return null;
      }
      const frequency = megahertzText(station.frequency);
      end({
        seekMessage: `Found ${frequency} MHz · ${station.snr.toFixed(1)} dB`,
        message: `FM signal found at ${frequency} MHz`,
      });
      return station;
    },

    cancel(): boolean {
      seekToken += 1;
      onSpectrum?.(null);
      if (!getState().seeking) return false;
      end({ seekMessage: 'Seek stopped' });
      return true;
    },

    /** Only spectra of the frequency that is tuned now. */
    receiveSpectrum: (bins: Float32Array) => onSpectrum?.(bins),
  };
}

function wrapIntoBand(frequencyHz: number): number {
  const span = FM_MAX_HZ - FM_MIN_HZ;
  return FM_MIN_HZ + ((((frequencyHz - FM_MIN_HZ) % span) + span) % span);
}
