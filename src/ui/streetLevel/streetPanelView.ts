import { providerKeyRequirement } from '../../../contract/keySetupCore.ts';
import type { OptionChip } from '../../data/rowControls.ts';
import type { ProviderRow, StreetLevelUIState } from '../../layers/imagery/street/uiState.ts';

/** The positions of the date slider. */
export const SINCE_STOPS = [
  { days: 0, label: 'ANY DATE' },
  { days: 3652, label: 'LAST 10 YEARS' },
  { days: 1826, label: 'LAST 5 YEARS' },
  { days: 1095, label: 'LAST 3 YEARS' },
  { days: 730, label: 'LAST 2 YEARS' },
  { days: 365, label: 'LAST YEAR' },
  { days: 182, label: 'LAST 6 MONTHS' },
  { days: 91, label: 'LAST 3 MONTHS' },
  { days: 30, label: 'LAST MONTH' },
];

export type StreetPanelView = ReturnType<typeof buildStreetPanelView>;

/** The layer's state in the panel's words. */
export function buildStreetPanelView(state: StreetLevelUIState, nowMs = Date.now()) {
  const { enabled, keyRequired, keyRejected, street, coverage } = state;
  return {
    status: { ...statusOf(state), title: enabled ? 'Turn Street Level off' : 'Turn Street Level on' },
    controlsDisabled: keyRequired || state.providers.length === 0,
    providers: state.providers.map((row) => providerChip(row, enabled && row.on)),
    error: keyRequired && !keyRejected ? null : (street.error ?? coverage.error),
    since: sinceOf(state.filter.sinceDays, nowMs),
    viewer: viewerOf(street),
    meta: coverageSummary(state),
  };
}

function statusOf({ enabled, keyRequired, keyRejected, coverage }: StreetLevelUIState) {
  if (keyRequired) return { text: keyRejected ? 'KEY REJECTED' : 'KEY REQUIRED', tone: 'warn' };
  if (coverage.loading) return { text: 'LOADING', tone: 'busy' };
  return enabled ? { text: 'ON', tone: 'on' } : { text: 'OFF', tone: null };
}

function providerChip(row: ProviderRow, active: boolean): OptionChip {
  const { id, name, label, color, keyRequired, keyRejected, requiresKeyId, error } = row;
  const busy = active && row.loading;
  const requirement = keyRequired && requiresKeyId && providerKeyRequirement(requiresKeyId);
  const trouble = (keyRejected && error) || requirement || error;
  const title = trouble ? `${name}: ${trouble}` : `${name} imagery ${active ? 'on' : 'off'}`;
  return { id, label, color, active, busy, title, state: keyRequired ? 'error' : busy ? 'loading' : undefined };
}

/** A link can carry any number of days; the slider then stands at the nearest stop. */
function sinceOf(days: number, nowMs: number): { index: number; label: string } {
  if (days <= 0) return { index: 0, label: SINCE_STOPS[0]!.label };
  const stop = SINCE_STOPS.slice(1).reduce((best, next) =>
    Math.abs(next.days - days) < Math.abs(best.days - days) ? next : best,
  );
  const name = stop.days === days ? stop.label : `LAST ${days} DAYS`;
  return { index: SINCE_STOPS.indexOf(stop), label: `${name} · SINCE ${dateOf(nowMs - days * 86_400_000)}` };
}

function viewerOf(street: StreetLevelUIState['street']) {
  const { creator, isPano, bearing, capturedAt, followAvailable } = street;
  const facts = [isPano && '360°', bearing !== null && `${Math.round(bearing)}°`, capturedAt && dateOf(capturedAt)];
  return {
    loading: street.loading && street.imageId === null,
    captionLeft: creator ? `Image by ${creator}` : '',
    captionRight: facts.filter(Boolean).join(' · '),
    linkLabel: `${street.providerLabel} ↗`,
    followTitle: followAvailable
      ? 'Camera follows view: move the globe camera wherever the street-level view looks'
      : 'Camera follow needs the Google 3D map: choose Google 3D under MAP SOURCE',
  };
}

function coverageSummary({ providers, enabled, sequence, coverage }: StreetLevelUIState): string {
  if (providers.length === 0) return coverage.hint;
  if (!enabled) return 'Switch a provider on to draw its coverage.';
  if (sequence.loading) return 'Loading this sequence…';
  if (sequence.selectedId)
    return `${sequence.images.toLocaleString()} images in this sequence · click one · Esc clears`;
  if (coverage.count === 0) return coverage.hint;
  const next = coverage.hasLines ? 'click a line for its photos' : 'zoom in for photos';
  return `${coverage.count.toLocaleString()} sequences in view · ${next}`;
}

const dateOf = (timeMs: number) => new Date(timeMs).toISOString().slice(0, 10);
