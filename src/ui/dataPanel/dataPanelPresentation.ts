import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { DataActivityEvent } from '../../data/manager/managerEvents.ts';
import type { RowControls } from '../../data/rowControls.ts';
import { DataLayerPanel, type DataLayerPanelOptions, type RecentImageryFactory } from './dataLayerPanel.ts';

export interface DataPanelPresentationOptions extends Pick<DataLayerPanelOptions, 'createWeatherReadout'> {
  /** Asks for a frame of the globe. */
  requestRender?: (reason: string) => void;
  /** Tells Detection that layers have other things to show. */
  invalidateDetection?: (reason: string) => void;
}

export type DataPanelPresentation = ReturnType<typeof createDataPanelPresentation>;

/** Keeps the data panel and the globe up with what the data manager does. */
export function createDataPanelPresentation(
  manager: DataManager,
  {
    requestRender = governorRequestRender,
    invalidateDetection = () => {},
    createWeatherReadout,
  }: DataPanelPresentationOptions = {},
) {
  /** A refresh was due while the page was hidden. */
  let isBehind = false;
  const panel = new DataLayerPanel({
    getLayers: () => manager.getAll(),
    isEnabled: (id) => manager.isEnabled(id),
    setEnabled: (id, enabled, options) => manager.setEnabled(id, enabled, options),
    setLayerParams: (id, params, options) => manager.setLayerParams(id, params, options),
    getRowControls: (id) => readRowControls(manager, id),
    subscribeRowControls(id, listener) {
      const layer = manager.layers.get(id)?.module;
      layer?.setRowControlsListener?.(listener);
      return () => layer?.setRowControlsListener?.(null);
    },
    onHiddenRefresh() {
      isBehind = true;
    },
    createWeatherReadout,
  });
  const unsubscribe = manager.subscribeActivity(follow);

  function follow(activity: DataActivityEvent): void {
    switch (activity.type) {
      case 'status':
        panel.refreshTogglePanel();
        break;
      case 'data-updated':
        redraw(`layer-tick:${activity.layerId}`);
        break;
      case 'visibility-settled':
        redraw('layer-visibility');
        break;
      case 'params-settled':
        requestRender(`layer-params:${activity.layerId}`);
        break;
      case 'destroy-all':
        destroy();
    }
  }

  function redraw(reason: string): void {
    requestRender(reason);
    invalidateDetection(reason);
  }

  function destroy(): void {
    unsubscribe();
    panel.destroy();
    isBehind = false;
  }

  return Object.freeze({
    /** Call once every layer is registered. */
    mount: (container: HTMLElement | null) => panel.mount(container),
    attachRecentImagery: (factory: RecentImageryFactory | null) => panel.attachRecentImagery(factory),
    /** Call when the page is visible again. */
    flushVisible() {
      if (!isBehind) return;
      isBehind = false;
      panel.refreshTogglePanel();
    },
    destroy,
  });
}

function readRowControls(manager: DataManager, layerId: string): RowControls | null {
  try {
    return manager.layers.get(layerId)?.module.getRowControls?.() ?? null;
  } catch (error) {
    console.warn(`[Data] ${layerId} getRowControls error:`, error);
    return null;
  }
}
