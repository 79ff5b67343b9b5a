import type { Cesium3DTileset } from '@cesium/engine';
import { clientEnvironment } from '../app/clientEnvironment.ts';
import { startEmbedBridge } from '../app/embedBridge.ts';
import type { SurfaceServices } from '../app/ground/surfaceServices.ts';
import type { MapStackController } from '../app/mapStacks/mapStackController.ts';
import {
  getRenderGovernorDiagnostics,
  governorRequestRender,
  holdContinuousRender,
  installRenderGovernor,
  releaseContinuousRender,
} from '../app/renderGovernor.ts';
import { untilMapShows } from '../app/viewer/firstView.ts';
import { normalizeView, parseHashAnnotations } from '../data/links/viewLinks.ts';
import type { DataManager } from '../data/manager/dataManager.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { initFirstRunLauncher } from '../ui/firstRun/firstRunLauncher.ts';
import type { Controls } from '../ui/shell/controls.ts';
import { startChrome } from '../ui/shell/startChrome.ts';
import type { Application } from './application.ts';
import type { PageTools, ToolsStageInput } from './pageTools.ts';
import { followPageVisibility } from './pageVisibility.ts';
import { TOOL_STEPS } from './toolSteps.ts';

/** The page's parts, for the browser's console. */
interface ConsoleHandle extends PageTools {
  viewer: GlobeViewer;
  /** The page's controls, under the name that scripts outside know. */
  styleManager: Controls;
  tileset: Cesium3DTileset | null;
  dataManager: DataManager;
  mapStackController: MapStackController;
  getRenderGovernorDiagnostics: typeof getRenderGovernorDiagnostics;
  surfaceServices: SurfaceServices;
  requestRender: typeof governorRequestRender;
  /** Set once everything has started. */
  application?: Application;
  components?: unknown;
}

declare global {
  interface Window {
    __zelmora?: ConsoleHandle;
  }
}

/** The last start-up stage: hides the loading screen, and starts the tools that drive the page, such as the voice. */
export function setUpTools(input: ToolsStageInput): PageTools {
  const { scene, controls, data, loadingScreen, signal, defer } = input;
  const { viewer, tileset, mapStackController, operations } = scene;
  const { dataManager, presentation } = data;

  const tools = {} as PageTools; // the steps fill it in
  for (const step of TOOL_STEPS) step(input, tools);

  if (loadingScreen)
    defer(
      startChrome({
        loadingScreen,
        controls,
        dataManager,
        signal,
        untilMapShows: (ended) => untilMapShows(viewer, ended),
        initializeWelcome: initFirstRunLauncher,
      }),
    );
  installRenderGovernor(viewer);
  defer(drawWhileTracking(viewer));
  defer(followPageVisibility(viewer, () => presentation.flushVisible()));

  const handle: ConsoleHandle = {
    ...tools,
    viewer,
    styleManager: controls,
    tileset,
    dataManager,
    mapStackController,
    getRenderGovernorDiagnostics,
    surfaceServices: operations.surface,
    requestRender: governorRequestRender,
  };
  window.__zelmora = handle;
  defer(() => {
    if (window.__zelmora === handle) delete window.__zelmora;
  });

  defer(
    startEmbedBridge({
      shell: controls,
      viewer,
      dataManager,
      terrain: operations.surface.terrain,
      signal,
      normalizeView,
      parseHashAnnotations,
      embedOrigins: clientEnvironment().embedOrigins,
      run: tools.voiceCommands.runner,
      hasSavedLayers: () => controls.getContextModeState().snapshotCaptured,
      isInCockpit: () => controls.getCockpitState().active,
    }),
  );
  return tools;
}

/** Renders every frame while the camera follows something. */
function drawWhileTracking(viewer: GlobeViewer): () => void {
  const apply = () => (viewer.trackedEntity ? holdContinuousRender : releaseContinuousRender)('tracked-entity');
  const unsubscribe = viewer.trackedEntityChanged.addEventListener(apply);
  apply();
  return () => {
    unsubscribe();
    releaseContinuousRender('tracked-entity');
  };
}
