import type { SourceAvailability } from '../../app/sources/sourceCatalog.ts';
import type { LayerStats } from '../dataLayer.ts';
import type { LayerRecord, ManagerSetting } from './layerRecord.ts';
import type { CompletedLayerStats } from './managerEvents.ts';

const NOTHING_YET = { count: 0, lastUpdate: null };

/** The layer's own stats; empty before its first `init`. */
export function readStats({ module, initialized }: LayerRecord): LayerStats {
  if (!initialized || typeof module.getStats !== 'function') return NOTHING_YET;
  try {
    const stats: unknown = module.getStats();
    return stats !== null && typeof stats === 'object' ? (stats as LayerStats) : NOTHING_YET;
  } catch (error) {
    console.warn(`[Data] ${module.id} getStats error:`, error);
    return { ...NOTHING_YET, error };
  }
}

/** The layer's statistics with what only the manager knows. */
export function completeStats(
  record: LayerRecord,
  setting: ManagerSetting,
  refresh: { readonly refreshing: boolean; readonly error: string | null },
): CompletedLayerStats {
  const stats = readStats(record);
  const availability = sourceAvailability(record, setting);
  const moving = record.lifecycleState === 'enabling' || record.lifecycleState === 'disabling';
  return {
    ...NOTHING_YET,
    ...stats,
    ...(availability?.available === false && {
      status: 'unavailable',
      sourceUnavailable: true,
      error: availability.reason,
    }),
    loading: moving || stats.loading === true,
    refreshing: refresh.refreshing || stats.refreshing === true,
    managerRefreshError: refresh.error,
  };
}

/** The catalog knows best; a layer is asked only when the catalog doesn't know it. */
export function sourceAvailability(
  { module }: LayerRecord,
  { getSourceAvailability }: ManagerSetting,
): SourceAvailability | null {
  try {
    return getSourceAvailability(module.id) ?? module.getSourceAvailability?.() ?? null;
  } catch (error) {
    console.warn(`[Data] ${module.id} getSourceAvailability error:`, error);
    return null;
  }
}

/** Layers keep their last data when a feed fails, and report the failure in their statistics. */
export function refreshErrorFromStats(stats: LayerStats, label: string): Error | null {
  const error = stats.error || stats.lastError;
  if (error) return error instanceof Error ? error : new Error(String(error));
  if (stats.unavailable === true || stats.available === false) return new Error(`${label} refresh unavailable`);
  return null;
}
