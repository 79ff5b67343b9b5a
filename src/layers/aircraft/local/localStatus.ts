import type { LayerStats } from '../../../data/dataLayer.ts';
import type { SdrReceiverState } from '../../../sdr/receiverState.ts';
import { type DecoderFeedState, hasDecoderFeeds, summarizeFeedProblems } from './decoderFeeds.ts';

export const USB_SOURCE = 'RTL-SDR · WebUSB';

export interface LocalAdsbStatusInput {
  receiver: SdrReceiverState;
  feedState: DecoderFeedState | null;
  heard: number;
}

/** What the layer's row says about the dongle and the decoders. */
export function describeLocalAdsbStatus({ receiver, feedState, heard }: LocalAdsbStatusInput): LayerStats {
  if (!hasDecoderFeeds(feedState)) return { source: USB_SOURCE, ...describeReceiverStatus(receiver, heard, feedState) };
  const { feeds } = feedState;
  const isUsbActive = receiver.connected && receiver.mode === 'adsb';
  const isUsbWell = isUsbActive && receiver.status !== 'error';
  const source = isUsbActive ? 'WebUSB + decoder feeds' : 'Decoder feeds';
  const problems = [summarizeFeedProblems(feeds), isUsbActive && !isUsbWell && 'USB error'].filter(Boolean).join(' · ');
  const usbRate = isUsbWell && receiver.messagesPerSecond !== null ? ` · USB ${receiver.messagesPerSecond} msg/s` : '';
  const reception = `${heard} heard${usbRate}`;
  const live = feeds.filter(({ status }) => status === 'live').length;

  if (!problems) {
    return {
      source,
      status: 'streaming',
      loadingLabel: `${live} ${live === 1 ? 'feed' : 'feeds'} live · ${reception}`,
    };
  }
  if (live > 0 || isUsbWell) return { source, status: 'streaming', loadingLabel: `${reception} · ${problems}` };
  const valid = feeds.filter(({ status }) => status !== 'invalid');
  if (valid.length > 0 && valid.every(({ status }) => status === 'stale')) {
    return { source, status: 'stale', stale: true, statusMessage: `${problems} · ${reception}` };
  }
  return { source, status: 'error', error: heard > 0 ? `${problems} · ${reception}` : problems };
}

function describeReceiverStatus(
  { status, message, connected, webUsbSupported, mode, messagesPerSecond }: SdrReceiverState,
  heard: number,
  feedState: DecoderFeedState | null,
): LayerStats {
  if (status === 'error') return { status, error: message };
  if (status === 'connecting' || status === 'tuning') return { loading: true, loadingLabel: 'opening receiver' };
  if (feedState?.polling && feedState.configured === null && !connected) {
    return { loading: true, loadingLabel: 'checking decoder feeds' };
  }
  if (!webUsbSupported) return { status: 'idle', statusMessage: 'WebUSB needs desktop Chrome or Edge' };
  if (!connected) return { status: 'idle', statusMessage: 'connect a receiver in Radio' };
  if (mode !== 'adsb') return { status: 'idle', statusMessage: 'receiver is in FM mode' };
  const rate = messagesPerSecond === null ? 'listening' : `${messagesPerSecond} msg/s`;
  return { status: 'streaming', loadingLabel: `${heard} heard · ${rate}` };
}
