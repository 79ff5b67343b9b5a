import type { DataManager } from '../../data/manager/dataManager.ts';

export interface LayerLifecycleProbe {
  readonly enabled: boolean;
  readonly lifecycleState: string;
  readonly lifecycleUncertain: boolean;
}

/** How a layer stands, for the result of a tool that switched it. `fallbackEnabled` counts without a data manager. */
export function probeLayerLifecycle(
  dataManager: Pick<DataManager, 'getLayerLifecycleState' | 'isEnabled'> | null | undefined,
  layerId: string,
  { fallbackEnabled = false } = {},
): LayerLifecycleProbe {
  const state = dataManager?.getLayerLifecycleState(layerId);
  const enabled = state?.enabled ?? dataManager?.isEnabled(layerId) ?? fallbackEnabled;
  return {
    enabled,
    lifecycleState: state?.lifecycleState ?? (enabled ? 'enabled' : 'disabled'),
    lifecycleUncertain: state?.uncertain ?? false,
  };
}
