import type { RadioUIState } from '../../layers/radio/radioLayer.ts';

export const isInTransition = ({ lifecycleState }: RadioUIState) =>
  lifecycleState === 'enabling' || lifecycleState === 'disabling';

export function badgeText(state: RadioUIState): string {
  if (isInTransition(state)) return state.lifecycleState.toUpperCase();
  if (state.lifecycleUncertain) return 'UNCERTAIN';
  if (state.loading) return 'SYNC';
  return state.enabled ? `${state.filteredCount}/${state.stationCount}` : 'OFF';
}

export function stationMeta({ selected, loading, enabled }: RadioUIState): string {
  if (!selected && !enabled) return 'Enable Radio, then choose a globe marker or use next.';
  if (!selected) return loading ? 'Loading station directory…' : 'Choose a globe marker or use next.';
  const { state, countryCode, codec, bitrate } = selected;
  const groups = [
    [state, countryCode],
    [codec, bitrate && `${bitrate} kbps`],
  ];
  const line = groups
    .map((facts) => facts.filter(Boolean).join(' · '))
    .filter(Boolean)
    .join('  /  ');
  return line || 'Directory metadata only';
}

export function statusLine(state: RadioUIState): { text: string; isError: boolean } {
  const { audioState, tuningAwaitingStationId, voiceDucked, voiceRestoring, stale, degraded, selected, selectedIndex } =
    state;
  const trouble = [stale && 'stale', degraded && 'degraded'].filter(Boolean).join('/');
  const notes = [
    tuningAwaitingStationId &&
      (audioState === 'error' ? 'static indicates no broadcaster audio' : 'tuning static until broadcaster starts'),
    voiceDucked ? 'muted during voice interaction' : voiceRestoring && 'restoring volume after voice',
    trouble && `${trouble} directory`,
    selected && selectedIndex < 0 && 'outside current filter',
  ];
  const isError = Boolean(
    state.lifecycleUncertain || state.tuningUnavailableStationId || state.error || audioState === 'error',
  );
  return { text: [mainStatus(state), ...notes].filter(Boolean).join(' · '), isError };
}

function mainStatus(state: RadioUIState): string {
  if (state.lifecycleUncertain) return 'Radio lifecycle is uncertain — use Enable or Disable to reconcile';
  if (state.tuningUnavailableStationId) return 'Station unavailable after directory refresh — choose another channel';
  if (isInTransition(state)) return `Radio is ${state.lifecycleState}…`;
  const name = state.selected?.name ?? 'station';
  const byAudioState = {
    stopped: state.enabled ? 'Ready — playback starts only from your action' : 'Radio off',
    loading: 'Connecting directly to broadcaster…',
    buffering: 'Buffering broadcaster stream…',
    playing: `Playing ${name}`,
    paused: `Paused ${name}`,
    error: state.audioError ?? 'Broadcaster stream unavailable',
  };
  return state.error ?? byAudioState[state.audioState];
}
