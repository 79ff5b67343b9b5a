import { Cesium3DTileset, GoogleMaps, IonResource, Resource } from '@cesium/engine';
import { DATA_CREDITS, registerDataCredits } from '../app/credits/dataCredits.ts';
import { createSurfaceServices, type SurfaceServices } from '../app/ground/surfaceServices.ts';
import { startLogoGaze } from '../app/loadingScreen/logoGaze.ts';
import { describeStartError } from '../app/loadingScreen/startError.ts';
import { directEngineServices } from '../app/mapStacks/engineServices.ts';
import { MapStackController } from '../app/mapStacks/mapStackController.ts';
import { createMapStackRegistry } from '../app/mapStacks/mapStackRegistry.ts';
import type { MapStackState } from '../app/mapStacks/mapStackState.ts';
import { loadGoogle3dTiles, TilesNotOfferedError } from '../app/mapStacks/photorealTiles.ts';
import type { TilesTokenClient } from '../app/mapStacks/tilesTokens.ts';
import { governorRequestRender, uninstallRenderGovernor } from '../app/renderGovernor.ts';
import { createBackendClient } from '../app/serverClient/backendClient.ts';
import type { RequestServices } from '../app/serverClient/requestServices.ts';
import { installContextRecovery } from '../app/viewer/contextRecovery.ts';
import { createGlobeViewer } from '../app/viewer/createViewer.ts';
import { enableCreditLightboxKeyboard } from '../app/viewer/creditLightbox.ts';
import { installCtrlWheelZoom } from '../app/viewer/ctrlWheelZoom.ts';
import { showSkyOverGround } from '../app/viewer/skyOverGround.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { listenToScene } from '../engine/sceneEvents.ts';
import { joinSignals, pause } from '../lib/abort.ts';
import { withoutQueries } from '../lib/withoutQueries.ts';
import { type SearchAndFlyTo, searchAndFlyTo } from '../places/flights/searchAndFlyTo.ts';
import { createPlaceResolver, type PlaceResolver } from '../places/resolver/placeResolver.ts';
import type { StageInput } from './application.ts';

declare global {
  interface Window {
    /** The browser key of the map stacks and of the place search. */
    __GOOGLE_MAPS_API_KEY__?: string;
  }
}

/** How long the start waits for a slow map server. After that the globe shows a plain map until the server answers. */
const FIRST_STACK_LIMIT_MS = 4_000;

export interface SceneStage {
  readonly viewer: GlobeViewer;
  /** The photorealistic 3D tiles; null when they are not available. */
  readonly tileset: Cesium3DTileset | null;
  readonly mapStackController: MapStackController;
  readonly operations: SceneOperations;
}

/** The network and ground services that later stages use. */
export interface SceneOperations {
  readonly requests: RequestServices;
  readonly surface: SurfaceServices;
  readonly annotationResolver: PlaceResolver;
  /** Uses this scene's map queries and ground heights, and is cancelled with the scene. */
  readonly searchAndFlyTo: SearchAndFlyTo;
}

export interface SceneStageInput extends StageInput {
  googleApiKey?: string | null;
  googleTokens?: TilesTokenClient | null;
  cesiumToken?: string | null;
  /** The status line of the loading screen. */
  loaderStatus?: HTMLElement | null;
}

interface SceneSetUp extends SceneStageInput {
  requestServices: RequestServices;
}

/** The first start-up stage: the globe, its credits, its map, and the clients of outside services. */
export function buildSceneStage(input: SceneStageInput): Promise<SceneStage> {
  return setUpScene({ requestServices: createBackendClient({ signal: input.signal }), ...input });
}

async function setUpScene({
  requestServices,
  googleApiKey,
  googleTokens,
  cesiumToken,
  loaderStatus,
  signal,
  defer,
}: SceneSetUp): Promise<SceneStage> {
  const say = (text: string) => {
    if (loaderStatus) loaderStatus.textContent = text;
  };

  const operations = createSceneOperations({ requests: requestServices, signal });
  defer(startLogoGaze(document));
  if (googleApiKey) defer(publishGoogleKey(googleApiKey));

  say('Configuring viewer...');
  directEngineServices();
  const creditContainer = document.createElement('div');
  creditContainer.id = 'globe-credits';
  document.body.append(creditContainer);
  defer(() => creditContainer.remove());

  const viewer = createGlobeViewer({ container: document.getElementById('globe-container')!, creditContainer });
  defer(() => {
    uninstallRenderGovernor(viewer);
    if (!viewer.isDestroyed()) viewer.destroy();
  });
  // The last stage starts the drawing. Frames from before the first view would show sun and air, whose shaders take long.
  viewer.useDefaultRenderLoop = false;
  defer(installContextRecovery(viewer));
  defer(installCtrlWheelZoom(viewer));
  registerDataCredits(viewer, DATA_CREDITS);
  enableCreditLightboxKeyboard(document);

  const mayHaveTiles = Boolean(googleApiKey || googleTokens || cesiumToken);
  say(mayHaveTiles ? 'Loading Google 3D Tiles...' : 'Loading the keyless globe...');
  const engine = { Cesium3DTileset, GoogleMaps, IonResource, Resource };
  const { tileset, route, errors } = await loadGoogle3dTiles(engine, {
    googleApiKey,
    cesiumToken,
    googleTokens,
    signal,
  });
  defer(() => {
    if (tileset && !tileset.isDestroyed() && !viewer.scene.primitives.remove(tileset)) tileset.destroy();
  });
  signal.throwIfAborted();

  const error = errors.at(-1);
  const googleProblem = tileset || !error || error instanceof TilesNotOfferedError ? null : describeStartError(error);
  if (tileset) {
    viewer.scene.primitives.add(tileset);
    reportFailedTiles(tileset);
    console.info(`[Init] Google 3D Tiles loaded via ${route}.`);
  } else if (error) {
    console.warn('[Init] Google 3D Tiles unavailable, using the keyless globe:', error);
  }
  viewer.scene.globe.show = tileset === null;
  defer(showSkyOverGround(viewer, tileset));

  say(
    googleProblem
      ? `Google 3D Tiles unavailable (${googleProblem}). Loading the keyless globe...`
      : 'Initializing systems...',
  );
  const firstStack = tileset ? 'photoreal' : 'esri-imagery';
  const mapStackController = new MapStackController(viewer, {
    registry: createMapStackRegistry({
      googleTileset: tileset,
      googleProblem,
      cesiumToken,
      googleApiKey: window.__GOOGLE_MAPS_API_KEY__,
    }),
    requestRender: governorRequestRender,
    initialStack: firstStack,
    wantedStack: googleProblem ? 'photoreal' : firstStack,
    onChange: announceMapStack,
    onError: (message) => console.warn('[MapStack]', message),
  });
  defer(() => mapStackController.destroy());
  await showFirstStack(mapStackController, firstStack, signal);
  signal.throwIfAborted();
  // Selecting the unavailable 3D tiles fails, which makes the map controls show the reason.
  if (googleProblem && !mapStackController.getState().lastError) {
    await mapStackController.setStack('photoreal', { silent: true });
  }
  return { viewer, tileset, mapStackController, operations };
}

/** By default the engine logs the URL of every failed tile, which includes the key. */
function reportFailedTiles({ tileFailed }: Cesium3DTileset): void {
  let isTold = false;
  listenToScene(tileFailed, 'failed 3D tiles', ({ message }: { message: string }) => {
    if (!isTold) console.warn('[Init] Some 3D tiles could not be loaded:', withoutQueries(message));
    isTold = true;
  });
}

const NEEDED_REQUESTS = [
  ['terrain', 'getHeights'],
  ['regional', 'getBrief'],
  ['weather', 'getConditions'],
  ['summary', 'summarize'],
] as const;

export interface SceneOperationsOptions {
  requests: RequestServices;
  signal: AbortSignal;
}

export function createSceneOperations({ requests, signal }: SceneOperationsOptions): SceneOperations {
  for (const [name, method] of NEEDED_REQUESTS) {
    const service = requests?.[name] as Record<string, unknown> | undefined;
    if (typeof service?.[method] !== 'function') {
      throw new TypeError(`Missing application request service: ${name}`);
    }
  }
  const surface = createSurfaceServices({ terrainSource: requests.terrain, signal });
  const annotationResolver = createPlaceResolver({ featureSource: requests.features, signal });
  return Object.freeze<SceneOperations>({
    requests,
    surface,
    annotationResolver,
    searchAndFlyTo: (viewer, query, options) =>
      searchAndFlyTo(viewer, query, {
        ...options,
        features: requests.features,
        ground: surface.groundFloor,
        recoverNearView: annotationResolver.placesNearViewRecovery,
        signal: joinSignals(signal, options?.signal),
      }),
  });
}

/**
 * The map stacks and the place search read the key from this global. Returns a function that restores the old value.
 */
function publishGoogleKey(key: string): () => void {
  const former = window.__GOOGLE_MAPS_API_KEY__;
  window.__GOOGLE_MAPS_API_KEY__ = key;
  return () => {
    if (window.__GOOGLE_MAPS_API_KEY__ !== key) return;
    if (former === undefined) delete window.__GOOGLE_MAPS_API_KEY__;
    else window.__GOOGLE_MAPS_API_KEY__ = former;
  };
}

/** Announces the first map only when it loads after the timeout, so that the rest of the page has already started. */
async function showFirstStack(controller: MapStackController, id: string, signal: AbortSignal): Promise<void> {
  const switching = controller.setStack(id, { silent: true, isChoice: false });
  const settled = new AbortController();
  const limit = pause(FIRST_STACK_LIMIT_MS, AbortSignal.any([signal, settled.signal])).then(() => 'late' as const);
  try {
    if ((await Promise.race([switching, limit])) !== 'late') return;
    void switching.then((state) => state && !signal.aborted && announceMapStack(state));
  } finally {
    settled.abort();
  }
}

function announceMapStack(detail: MapStackState): void {
  window.dispatchEvent(new CustomEvent('zlm:map-stack-changed', { detail }));
}
