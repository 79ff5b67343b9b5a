import type { LayerStats } from '../../../data/dataLayer.ts';
import { SELECTED_COLOR } from './streetProvider.ts';
import type { ProviderEntry, StreetState } from './streetState.ts';

export const NO_PROVIDERS_TEXT = 'No street-level imagery providers configured';

export type StreetLevelUIState = ReturnType<typeof buildUIState>;
export type ProviderRow = ReturnType<typeof providerRow>;

/** All that the panel shows. */
export function buildUIState(state: StreetState) {
  const providers = [...state.providers.values()].map(providerRow);
  const active = providers.filter(({ on }) => on);
  const keyRequired = active.length > 0 && active.every((row) => row.keyRequired);
  const legend = active.map(({ id, name, color }) => ({ key: id, label: name, color }));
  return {
    enabled: state.enabled,
    keyRequired,
    keyRejected: keyRequired && active.some((row) => row.keyRejected),
    filter: state.filter,
    providers,
    coverage: {
      count: active.reduce((sum, { count }) => sum + count, 0),
      hasLines: active.some(({ count, lineCount = count }) => lineCount > 0),
      loading: active.some(({ loading }) => loading),
      lastUpdate: Math.max(0, ...active.map(({ lastUpdate = 0 }) => lastUpdate)) || null,
      hint: providers.length === 0 ? NO_PROVIDERS_TEXT : (active.find(({ hint }) => hint)?.hint ?? ''),
      error: active.find(({ error }) => error)?.error ?? null,
    },
    legend: legend.length > 0 ? [...legend, { key: 'selected', label: 'Selected', color: SELECTED_COLOR }] : [],
    sequence: readSequenceSummary(state),
    street: { ...state.street },
    surface: state.surface,
  };
}

export function toLayerStats({ enabled, keyRequired, keyRejected, coverage }: StreetLevelUIState): LayerStats {
  const { count, loading, lastUpdate, hint, error } = coverage;
  if (!keyRequired) {
    return {
      count,
      loading,
      lastUpdate,
      keyRequired,
      error,
      loadingLabel: loading ? 'loading coverage...' : enabled ? hint : '',
    };
  }
  const keyText = keyRejected ? 'KEY REJECTED' : 'KEY REQUIRED';
  return { count, loading, keyRequired, error: (keyRejected && error) || keyText, loadingLabel: keyText };
}

function providerRow({ def, instance, on, configured }: ProviderEntry) {
  const { id, name, label, requiresKeyId = null, colors } = def;
  const stats = instance.coverageStats();
  const keyRequired = stats.keyRequired || stats.keyRejected;
  return { ...stats, id, name, label, on, configured, keyRequired, requiresKeyId, color: colors.coverage };
}

/** The provider of the open image is asked first. */
export function readSequenceSummary({ providers, street }: StreetState) {
  for (const providerId of [street.providerId ?? '', ...providers.keys()]) {
    const stats = providers.get(providerId)?.instance.sequenceStats?.();
    if (stats?.selectedId || stats?.loading) return { providerId, ...stats };
  }
  return { providerId: null, selectedId: null, images: 0, loading: false };
}
