import type { LayerCatalog } from '../catalog/layerCatalog.ts';
import { DataManager } from '../data/manager/dataManager.ts';
import { refreshOnWake } from '../data/refreshOnWake.ts';
import { cancelClearanceLift } from '../overlay/camera/clearanceLift.ts';
import { markSourcesChanged } from '../overlay/sourceChanges.ts';
import { createDataPanelPresentation, type DataPanelPresentation } from '../ui/dataPanel/dataPanelPresentation.ts';
import type { Controls } from '../ui/shell/controls.ts';
import { createWeatherReadout } from '../ui/weather/weatherReadout.ts';
import type { StageInput } from './application.ts';
import { publishQaRegistration } from './qaRegistration.ts';
import type { SceneStage } from './sceneStage.ts';

export interface DataStage {
  readonly dataManager: DataManager;
  readonly catalog: LayerCatalog;
  readonly presentation: DataPanelPresentation;
}

export interface DataStageInput extends StageInput {
  readonly scene: SceneStage;
  readonly controls: Controls;
  readonly catalog: LayerCatalog;
  readonly allowQaRegistration?: boolean;
}

/** The third start-up stage: the layers, the data panel, and the layer state from the link or the browser's storage. */
export function setUpData({ scene, controls, catalog, allowQaRegistration, defer }: DataStageInput): DataStage {
  const { viewer, mapStackController } = scene;
  const dataManager = new DataManager(viewer, {
    cancelClearanceLift,
    allowQaRegistration,
    getSourceAvailability: catalog.getSourceAvailability,
  });
  defer(async () => {
    await dataManager.destroyAll();
    const remaining = [...dataManager.layers.keys()];
    if (remaining.length > 0) throw new Error(`Data layers could not be destroyed: ${remaining.join(', ')}`);
  });
  const presentation = createDataPanelPresentation(dataManager, {
    invalidateDetection: markSourcesChanged,
    createWeatherReadout: (container) =>
      createWeatherReadout({
        container,
        clock: catalog.weatherClock,
        setLayerParams: (id, params, options) => dataManager.setLayerParams(id, params, options),
      }),
  });
  defer(() => presentation.destroy());

  for (const layer of catalog.layers) dataManager.register(layer);
  for (const layer of catalog.layers) layer.attachDataManager?.(dataManager);
  for (const layer of catalog.layers) layer.attachMapStackController?.(mapStackController);
  dataManager.finalizeRegistrations(catalog.metadata);
  defer(refreshOnWake(dataManager));
  if (allowQaRegistration) defer(publishQaRegistration(dataManager));

  presentation.mount(document.getElementById('data-toggles'));
  controls.attachDataManager(dataManager);
  return { dataManager, catalog, presentation };
}
