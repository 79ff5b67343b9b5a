import { onWake } from '../lib/wake.ts';
import type { DataManager } from './manager/dataManager.ts';

/**
 * Timers stand still while the device sleeps, so a layer that missed a poll is refreshed at once. Returns a function
 * that unsubscribes.
 */
export function refreshOnWake(manager: Pick<DataManager, 'layers' | 'refreshLayer'>): () => void {
  return onWake((awayMs) => {
    for (const [id, { module }] of manager.layers) {
      const periodMs = module.refreshInterval || module.updateInterval;
      if (periodMs && awayMs >= periodMs) void manager.refreshLayer(id);
    }
  });
}
