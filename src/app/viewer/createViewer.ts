import { CesiumWidget, Clock, ClockStep, Color, CreditDisplay, type ImageryLayer, RuntimeError } from '@cesium/engine';
import { MAX_CAMERA_HEIGHT_M } from '../../../contract/geo.ts';
import { mendCameraRest } from '../../engine/cameraRest.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { mendGroundHeights } from '../../engine/groundHeights.ts';
import { mendGroundLines } from '../../engine/groundLines.ts';
import { skipHiddenSky } from '../../engine/hiddenSky.ts';
import { mendImageryRemoval } from '../../engine/imageryRemoval.ts';
import { mendPinchZoom } from '../../engine/pinchZoom.ts';
import { limitImageryRequests } from '../../engine/tileRequests.ts';
import { mendWorkerLoading, startGroundWorker } from '../../engine/workerLoading.ts';
import { mendZoomAnchor } from '../../engine/zoomAnchor.ts';
import { applyFogRule } from './fogRule.ts';
import './viewer.css';
import { installPixelDensity } from './pixelDensity.ts';
import { installRenderRecovery } from './renderRecovery.ts';

/** Seen where the map's pictures are still missing; the engine's own is a bright blue. */
const GROUND_COLOR = Color.fromCssColorString('#16202a');

export interface GlobeViewerOptions {
  container: HTMLElement;
  creditContainer: HTMLElement;
}

/** Creates the one view of the globe, without the engine's widgets and with the globe itself still hidden. */
export function createGlobeViewer({ container, creditContainer }: GlobeViewerOptions): GlobeViewer {
  if (!container || !creditContainer) throw new TypeError('Viewer and credit containers are required');
  startGroundWorker();
  const styleSheets = new Set(document.head.querySelectorAll('style'));
  // Ion's logo appears with ion's data only.
  (CreditDisplay as { cesiumCredit: unknown }).cesiumCredit = undefined;
  const viewer = openWidget(container, {
    baseLayer: false,
    creditContainer,
    creditViewport: document.body,
    // Always the present, also after the device has slept: nothing has to catch up.
    clock: new Clock({ clockStep: ClockStep.SYSTEM_CLOCK, shouldAnimate: true }),
    msaaSamples: 4,
    contextOptions: { webgl: { preserveDrawingBuffer: true } },
    targetFrameRate: 60,
    showRenderLoopErrors: false,
  });
  const addedSheets = [...document.head.querySelectorAll('style')].filter((sheet) => !styleSheets.has(sheet));
  const cleanups = [() => addedSheets.forEach((sheet) => void sheet.remove())];
  viewer.destroy = () => destroyWhole(viewer, cleanups);
  try {
    const { scene } = viewer;
    scene.globe.show = false;
    scene.globe.baseColor = GROUND_COLOR;
    scene.screenSpaceCameraController.maximumZoomDistance = MAX_CAMERA_HEIGHT_M;
    if (scene.skyAtmosphere) {
      scene.skyAtmosphere.show = true;
      scene.skyAtmosphere.atmosphereLightIntensity = 18;
      scene.skyAtmosphere.saturationShift = -0.12;
      scene.skyAtmosphere.brightnessShift = -0.08;
    }
    applyFogRule(scene);
    mendGroundLines();
    mendCameraRest(scene);
    mendGroundHeights(scene);
    mendImageryRemoval(scene);
    mendPinchZoom(scene);
    mendWorkerLoading();
    mendZoomAnchor(scene);
    skipHiddenSky(scene);
    installRenderRecovery(viewer);
    viewer.imageryLayers.layerAdded.addEventListener(({ imageryProvider, readyEvent }: ImageryLayer) => {
      if (imageryProvider) limitImageryRequests(imageryProvider);
      else readyEvent.addEventListener(limitImageryRequests);
    });
    cleanups.push(installPixelDensity(viewer));
    return viewer;
  } catch (error) {
    viewer.destroy();
    throw error;
  }
}

function openWidget(container: HTMLElement, options: ConstructorParameters<typeof CesiumWidget>[1]): CesiumWidget {
  try {
    return new CesiumWidget(container, options);
  } catch (cause) {
    container.replaceChildren();
    if (!(cause instanceof RuntimeError && /WebGL/.test(cause.message))) throw cause;
    throw new Error(
      'This browser draws no 3D graphics (WebGL). Switch on hardware acceleration in its settings, or try another browser.',
      { cause },
    );
  }
}

/** The engine leaves flights, a style sheet and the graphics context behind, and a page has few contexts. */
function destroyWhole(viewer: GlobeViewer, cleanups: readonly (() => void)[]): void {
  const { canvas } = viewer;
  const context = canvas.getContext('webgl2') ?? canvas.getContext('webgl');
  viewer.useDefaultRenderLoop = false;
  viewer.camera.cancelFlight();
  for (const cleanUp of cleanups) cleanUp();
  CesiumWidget.prototype.destroy.call(viewer);
  context?.getExtension('WEBGL_lose_context')?.loseContext();
}
