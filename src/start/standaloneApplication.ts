import { CITY_POIS } from '../../contract/cityPresets.ts';
import { createTilesTokenClient } from '../app/mapStacks/tilesTokens.ts';
import { createDefaultCatalog, type LayerCatalog } from '../catalog/layerCatalog.ts';
import { createPlaceSearch, type PlaceSearch, type PlaceSearchOptions } from '../places/search/placeSearch.ts';
import type { Controls } from '../ui/shell/controls.ts';
import { type Application, createApplication } from './application.ts';
import { setUpControls } from './controlsStage.ts';
import { type DataStage, setUpData } from './dataStage.ts';
import { buildSceneStage, type SceneStage } from './sceneStage.ts';
import { setUpTools } from './toolsStage.ts';

export interface StandaloneOptions {
  /** For Google's photorealistic 3D tiles, straight from the browser. */
  googleApiKey?: string;
  cesiumToken?: string;
  /** Other geocoders or addresses for the place search. */
  geospatial?: PlaceSearchOptions;
  /** Lets a test add layers of its own through the window. */
  allowQaRegistration?: boolean;
}

export interface StandaloneComponents {
  scene: SceneStage;
  controls: Controls;
  data: DataStage;
  tools: object;
}

let ownsPage = false;

/** The page's one application, with everything that several stages share. */
export function createStandaloneApplication({
  googleApiKey,
  cesiumToken,
  geospatial,
  allowQaRegistration = false,
}: StandaloneOptions = {}): Application<StandaloneComponents> {
  if (ownsPage) throw new Error('The standalone application already owns this page');
  ownsPage = true;

  const loadingScreen = document.getElementById('loading-screen');
  const loaderStatus = loadingScreen?.querySelector<HTMLElement>('.loader-status') ?? null;
  let catalog: LayerCatalog;
  let placeSearch: PlaceSearch;

  return createApplication<StandaloneComponents>({
    async createScene(input) {
      placeSearch = createPlaceSearch({
        presets: CITY_POIS,
        ...geospatial,
        resolveApiKey: () => googleApiKey,
        signal: input.signal,
      });
      const googleTokens = googleApiKey ? null : createTilesTokenClient();
      void googleTokens?.token(); // the answer travels while the globe is built
      const scene = await buildSceneStage({ ...input, googleApiKey, googleTokens, cesiumToken, loaderStatus });
      catalog = createDefaultCatalog({
        signal: input.signal,
        surface: scene.operations.surface,
        nepalBoundaryResolver: (signal) =>
          scene.operations.annotationResolver.resolveRegionRingForQuery('Nepal', signal, placeSearch, {
            budgetMs: Number.POSITIVE_INFINITY,
          }),
      });
      return scene;
    },
    createControls: (input) => setUpControls({ ...input, catalog, placeSearch, loaderStatus }),
    createData: (input) => setUpData({ ...input, catalog, allowQaRegistration }),
    createTools: (input) => setUpTools({ ...input, placeSearch, loadingScreen }),
  });
}
