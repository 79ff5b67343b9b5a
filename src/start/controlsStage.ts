import { type LayerCatalog, resolveControlLayers } from '../catalog/layerCatalog.ts';
import type { PlaceSearch } from '../places/search/placeSearch.ts';
import { Controls } from '../ui/shell/controls.ts';
import type { StageInput } from './application.ts';
import type { SceneStage } from './sceneStage.ts';
import { flyInToStartView } from './startView.ts';

export interface ControlsStageInput extends StageInput {
  readonly scene: SceneStage;
  readonly catalog: LayerCatalog;
  readonly placeSearch: PlaceSearch;
  readonly loaderStatus: HTMLElement | null;
}

/** The second start-up stage: panels, buttons and keys, and the camera's first view. */
export function setUpControls({ scene, catalog, placeSearch, loaderStatus, defer }: ControlsStageInput): Controls {
  const { viewer, mapStackController, operations } = scene;
  const controls = new Controls({
    viewer,
    mapStackController,
    requestServices: operations.requests,
    surface: operations.surface,
    placeSearch,
    searchAndFlyTo: operations.searchAndFlyTo,
    layers: resolveControlLayers(catalog),
  });
  defer(() => controls.dispose());

  const say = (text: string) => {
    if (loaderStatus) loaderStatus.textContent = text;
  };
  if (controls.hasShareState) say('Restoring shared view...');
  else {
    say(mapStackController.getPhase() === 'missing' ? 'Showing the whole globe...' : 'Flying to Austin, TX...');
    const stopFlight = flyInToStartView(viewer, {
      map: mapStackController,
      onDescent: () => controls.namePlace('Austin, Texas'),
      onCameraTaken: (listener) => controls.subscribeCameraHandoff(listener),
    });
    defer(stopFlight);
  }
  return controls;
}
