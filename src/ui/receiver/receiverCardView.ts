import type { SdrReceiverState } from '../../sdr/receiverState.ts';
import { megahertzText } from '../../sdr/tunerSettings.ts';
import { gainSelectValue, iqLevelText, sdrDiagnosticsLine } from './receiverTexts.ts';

export const SDR_CARD_ELEMENT_IDS = Object.freeze({
  card: 'sdr-radio-card',
  connectionState: 'sdr-connection-state',
  connect: 'sdr-connect-btn',
  locate: 'sdr-locate-btn',
  changeDevice: 'sdr-change-device-btn',
  modeFm: 'sdr-mode-fm-btn',
  modeAdsb: 'sdr-mode-adsb-btn',
  gain: 'sdr-gain-select',
  stats: 'sdr-adsb-stats',
  statRate: 'sdr-stat-rate',
  statHeard: 'sdr-stat-heard',
  statPositioned: 'sdr-stat-positioned',
  statIq: 'sdr-stat-iq',
  frequency: 'sdr-frequency-input',
  tune: 'sdr-tune-btn',
  seekBack: 'sdr-seek-back-btn',
  seekForward: 'sdr-seek-forward-btn',
  volume: 'sdr-volume',
  volumeValue: 'sdr-volume-value',
  status: 'sdr-status',
  feedStatus: 'sdr-feed-status',
});

export type SdrCardPart = keyof typeof SDR_CARD_ELEMENT_IDS;

/** What is absent stays as it is. */
export interface PartView {
  readonly text?: string;
  readonly value?: string;
  readonly disabled?: boolean;
  readonly hidden?: boolean;
  readonly active?: boolean;
  readonly pressed?: boolean;
  readonly error?: boolean;
}

export function isLocalFmStreaming({ connected, mode, status }: SdrReceiverState): boolean {
  return connected && mode === 'fm' && status === 'streaming';
}

export function sdrCardViewModel(state: SdrReceiverState, feedLine: string | null) {
  const { connected, status, locationStatus } = state;
  const busy = status === 'connecting' || status === 'tuning';
  const fm = state.mode === 'fm';
  const cannotConnect = busy || !state.webUsbSupported;
  const cannotSeek = !isLocalFmStreaming(state) || state.seeking;
  const isLocating = locationStatus === 'requesting';
  const isLocated = locationStatus === 'ready';
  const percent = Math.round(state.volume * 100);
  const reception = fm ? 'STREAMING' : `${state.aircraftHeard} HEARD`;
  const connectLabel = connected ? 'DISCONNECT' : 'CONNECT';
  const locateLabel = isLocated ? 'LOCATED' : 'LOCATE';
  return {
    connectionState: { text: connected ? reception : status.toUpperCase(), active: connected },
    connect: {
      text: busy ? status.toUpperCase() : connectLabel,
      disabled: cannotConnect,
      active: connected,
      pressed: connected,
    },
    locate: { text: isLocating ? 'LOCATING…' : locateLabel, disabled: isLocating, active: isLocated },
    changeDevice: { disabled: cannotConnect },
    modeFm: { active: fm, pressed: fm, disabled: busy },
    modeAdsb: { active: !fm, pressed: !fm, disabled: busy },
    gain: { value: gainSelectValue(state.gain), disabled: busy },
    stats: { hidden: fm || !connected },
    statRate: { text: state.messagesPerSecond?.toFixed(1) ?? '--' },
    statHeard: { text: String(state.aircraftHeard) },
    statPositioned: { text: String(state.aircraftPositioned) },
    statIq: { text: iqLevelText(state) },
    frequency: { value: fm ? megahertzText(state.frequencyHz) : undefined, disabled: !fm || busy },
    tune: { disabled: !connected || !fm || busy },
    seekBack: { disabled: cannotSeek },
    seekForward: { disabled: cannotSeek },
    volume: { value: String(percent), disabled: !fm },
    volumeValue: { text: `${percent}%` },
    status: { text: sdrDiagnosticsLine(state), error: status === 'error' || status === 'unsupported' },
    feedStatus: { text: feedLine ?? '', hidden: feedLine === null },
  } satisfies Partial<Record<SdrCardPart, PartView>>;
}

/** Leaves alone what hasn't changed, and the value of a control that the user is in. */
export function renderPart(
  node: HTMLElement,
  { text, value, disabled, hidden, active, pressed, error }: PartView,
): void {
  const control = node as HTMLInputElement;
  if (text !== undefined && node.textContent !== text) node.textContent = text;
  if (value !== undefined && control.value !== value && !node.matches(':focus')) control.value = value;
  if (disabled !== undefined) node.toggleAttribute('disabled', disabled);
  if (hidden !== undefined) node.toggleAttribute('hidden', hidden);
  if (active !== undefined) node.classList.toggle('active', active);
  if (error !== undefined) node.classList.toggle('error', error);
  if (pressed !== undefined && node.ariaPressed !== String(pressed)) node.setAttribute('aria-pressed', String(pressed));
}
