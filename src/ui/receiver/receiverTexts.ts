import { type DecoderFeedState, decoderFeedLabel, hasDecoderFeeds } from '../../layers/aircraft/local/decoderFeeds.ts';
import type { SdrReceiverState } from '../../sdr/receiverState.ts';
import type { SdrGain } from '../../sdr/tunerSettings.ts';

export function gainSelectValue(gain: SdrGain): string {
  return gain === 'auto' ? gain : gain.toFixed(1);
}

export function iqLevelText({ iqLevelDbfs }: SdrReceiverState): string {
  return iqLevelDbfs === null ? '--' : `${iqLevelDbfs.toFixed(1)} dBFS`;
}

/** The receiver's message and, while it runs, how far the signal gets: dongle, worker, sound card. */
export function sdrDiagnosticsLine(state: SdrReceiverState): string {
  const { message, samplesPerSecond, workerBlocks, audioLevelDbfs } = state;
  const lead = state.seekMessage || message;
  if (!state.connected) return lead;
  const rate = samplesPerSecond > 0 ? `${(samplesPerSecond / 1e6).toFixed(2)} MS/s IQ` : 'waiting for IQ';
  const parts =
    state.mode === 'adsb'
      ? [message, state.deviceLabel, rate, `${state.decodedMessages} messages`]
      : [
          lead,
          state.deviceLabel,
          rate,
          workerBlocks > 0 ? `DSP ${workerBlocks} blocks` : 'DSP waiting',
          `RF ${iqLevelText(state)}`,
          audioLevelDbfs === null ? 'audio signal --' : `${audioLevelDbfs.toFixed(1)} dBFS audio`,
          `audio ${state.audioState}`,
        ];
  return parts.filter(Boolean).join(' · ');
}

/** Null without decoders. */
export function decoderFeedStatusLine(state: DecoderFeedState | null | undefined): string | null {
  if (!hasDecoderFeeds(state)) return null;
  const { feeds, polling } = state;
  const texts = feeds.map((feed) => {
    const label = decoderFeedLabel(feed, feeds);
    return polling || feed.status === 'invalid' ? `${label} ${feed.status}` : label;
  });
  return `Decoder feeds: ${texts.join(' · ')}${polling ? '' : ' · read while Local ADS-B is on'}`;
}
