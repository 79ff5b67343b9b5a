import type { DataManager } from '../../data/manager/dataManager.ts';
import type { Lifetime } from '../../lib/lifetime.ts';

interface ClearLayersOptions {
  lifetime: Lifetime;
  readDataManager: () => DataManager | null;
  showToast: (text: string) => void;
}

/** One press turns every data layer off and says how many there were. */
export function wireClearLayersButton({ lifetime, readDataManager, showToast }: ClearLayersOptions): void {
  const button = document.getElementById('clear-selected-layers');
  let isClearing = false;

  function showBusy(): void {
    if (!button) return;
    button.ariaBusy = button.ariaDisabled = String(isClearing);
    button.ariaLabel = isClearing ? 'Clearing selected data layers' : 'Clear selected data layers';
  }

  lifetime.listen(button, 'click', async () => {
    const manager = readDataManager();
    if (isClearing || !manager) return;
    isClearing = true;
    showBusy();
    try {
      const { targetIds, clearedIds, notClearedIds } = await manager.clearSelectedLayers({ origin: 'user' });
      if (targetIds.length === 0) showToast('No selected data layers');
      else if (notClearedIds.length > 0) showToast(`${countLayers(notClearedIds)} could not be cleared`);
      else showToast(`Cleared ${countLayers(clearedIds)}`);
    } catch (error) {
      console.error('[Data] clear selected layers failed', error);
      showToast('Selected data layers could not be cleared');
    } finally {
      isClearing = false;
      showBusy();
    }
  });
}

function countLayers(ids: readonly string[]): string {
  return `${ids.length} data ${ids.length === 1 ? 'layer' : 'layers'}`;
}
