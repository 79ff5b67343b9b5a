import { isRecord } from '../../../../contract/values.ts';
import type { DataLayer, LayerParams, LifecycleOptions, LifecyclePresentation } from '../../../data/dataLayer.ts';
import {
  type DetectableObject,
  type DetectionRequest,
  type ThingDescription,
  wholeLimit,
} from '../../../data/layerHooks.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { joinSignals } from '../../../lib/abort.ts';
import { clamp } from '../../../lib/clamp.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { type SafeStorage, safeStorage } from '../../../lib/storage.ts';
import { Calibrations } from './calibration/calibrations.ts';
import { AmbientCards } from './cards/ambientCards.ts';
import { CctvRecords } from './cctvRecords.ts';
import type { CctvSource } from './cctvSource.ts';
import { CCTV_LAYER_ID, type CctvParts, type CctvServices, CctvState } from './cctvState.ts';
import { CCTV_ACTIVATION_RESULT } from './focusRequests.ts';
import { type CctvUiState, Presenter } from './presenter.ts';
import { Coverage } from './scene/coverage.ts';
import { GeometryQueue } from './scene/geometryQueue.ts';
import { Ground } from './scene/ground.ts';
import { Icons } from './scene/icons.ts';
import { Projections } from './scene/projections.ts';
import { Selection } from './selection.ts';

/** The first switching-on waits so long for the ground under so many of the nearest cameras. */
const FIRST_PRIORS = { waitMs: 8000, count: 256 };
const DEFAULT_FOCUS_SEC = 1.8;

export interface CctvLayerOptions extends CctvServices {
  source: CctvSource;
  storage?: SafeStorage;
}

interface FocusOptions {
  focus?: boolean;
  durationSec?: number;
}

export type CctvLayer = ReturnType<typeof createCctvLayer>;

/** Public cameras, with the active one's picture standing in the scene. See the guide in this folder. */
export function createCctvLayer({ source, storage = safeStorage(), ...services }: CctvLayerOptions) {
  const parts = assemble(source, services, storage);
  const { state, icons, ground, coverage, geometryQueue, projections, cards, calibrations, selection, presenter } =
    parts;
  const records = new CctvRecords(parts);
  /** From `init` to `destroy`. */
  let alive: Lifetime | null = null;
  /** From `enable` to `disable`. */
  let shown: Lifetime | null = null;

  /** Draws the catalog as it is now. */
  function showCatalog(viewer: GlobeViewer, { signal }: Lifetime): void {
    if (state.records.some(({ camera }) => camera.cityId === 'warendorf')) {
      services.credits.showOsmCredit(viewer, CCTV_LAYER_ID);
    }
    icons.refreshHorizonCulling();
    geometryQueue.start();
    coverage.refreshCoverageStyles();
    calibrations.refreshGizmo();
    void ground.resolveGroundPriors(signal);
    if (!state.active) return;
    // It may have become active while the layer was off, or by a new catalog.
    ground.runActivationObstructionProbe(state.active);
    coverage.applyFrustumGeometry(state.active);
    void ground.resolveFootprintGround(state.active);
  }

  async function reloadCatalog(viewer: GlobeViewer, lifetime: Lifetime): Promise<void> {
    const before = state.records;
    await records.load(lifetime.signal).catch(() => {}); // switched off meanwhile
    if (lifetime.destroyed) return;
    if (state.records === before) coverage.refreshCoverageStyles();
    else showCatalog(viewer, lifetime);
    cards.refreshAmbientCards();
    presenter.notifyListeners();
  }

  function activate(id: string | null, { focus, durationSec }: FocusOptions): string | null {
    if (id === null || selection.setActiveCamera(id) === CCTV_ACTIVATION_RESULT.NOT_FOUND) return null;
    if (focus) selection.focusCamera(id, durationSec || DEFAULT_FOCUS_SEC);
    return id;
  }

  function disable(): void {
    if (!shown) return;
    state.enabled = false;
    calibrations.setCalibrationMode(false);
    shown.destroy();
    shown = null;
    geometryQueue.stop();
    coverage.refreshCoverageStyles();
    records.forgetAttempts();
    presenter.notifyListeners();
  }

  const layer = {
    id: CCTV_LAYER_ID,
    name: 'CCTV',
    icon: '📹',
    source: 'Public cameras',
    updateInterval: 10_000,

    async init(viewer: GlobeViewer, options: LifecycleOptions) {
      if (!alive) {
        alive = new Lifetime();
        state.viewer = viewer;
        icons.attach(viewer);
        coverage.attach(viewer);
      }
      const signal = joinSignals(alive.signal, options.signal)!;
      await records.load(signal);
      await ground.resolveGroundPriors(
        joinSignals(signal, AbortSignal.timeout(FIRST_PRIORS.waitMs))!,
        FIRST_PRIORS.count,
      );
      signal.throwIfAborted();
      presenter.notifyListeners();
      console.log('[Data:CCTV] Initialized with', state.records.length, 'cameras');
    },

    enable(viewer: GlobeViewer) {
      if (shown) return;
      shown = new Lifetime();
      state.enabled = true;
      state.lastUpdate = Date.now();
      if (!state.activeChosen) selection.beginAtNearest();
      shown.add(() => services.credits.hideOsmCredit(viewer, CCTV_LAYER_ID));
      shown.add(services.focus.onFocusTargetAppear(() => projections.refreshLoop()));
      shown.listen(window, 'zlm:map-stack-changed', () => ground.handleMapStackChanged());
      shown.add(
        listenToScene(viewer.camera.moveEnd, CCTV_LAYER_ID, () => {
          icons.refreshHorizonCulling();
          cards.refreshAmbientCards();
          geometryQueue.refineView();
          services.render.governorRequestRender('cctv-view');
        }),
      );
      selection.start(viewer, shown);
      ground.handleMapStackChanged();
      showCatalog(viewer, shown);
      cards.start(shown);
      calibrations.setCalibrationMode(state.calibrationMode);
      services.sprites.restoreSpriteOrder(viewer);
      presenter.notifyListeners();
    },

    async update(viewer: GlobeViewer) {
      const lifetime = shown;
      if (!lifetime) return;
      state.lastUpdate = Date.now();
      geometryQueue.refineWhenTilesAreReady();
      if (records.isReloadDue) void reloadCatalog(viewer, lifetime);
      await records.syncHealthState(lifetime.signal);
      selection.maybeAutoHop(Date.now());
      presenter.notifyListeners();
    },

    disable,

    destroy(viewer: GlobeViewer) {
      disable();
      if (!alive) return;
      alive.destroy();
      alive = null;
      icons.detach(viewer);
      coverage.detach(viewer);
      presenter.clear();
      Object.assign(state, new CctvState());
    },

    setLifecyclePresentation({ lifecycleState }: LifecyclePresentation) {
      state.startingSinceMs = lifecycleState === 'enabling' ? (state.startingSinceMs ?? Date.now()) : null;
      presenter.notifyListeners();
    },

    /** False when a calibration could not be stored. Values of the wrong type are ignored. */
    setParams(params: LayerParams = {}): boolean {
      const { showCoverage, coverageMode, showProjection, autoHop, autoHopSec, selectedCameraId } = params;
      const { calibration, calibrationMode, focusSelected, focusDurationSec } = params;
      if (typeof showCoverage === 'boolean') state.coverageMode = showCoverage ? 'on' : 'off';
      if (coverageMode === 'on' || coverageMode === 'off' || coverageMode === 'viewshed')
        state.coverageMode = coverageMode;
      if (typeof showProjection === 'boolean') state.showProjection = showProjection;
      if (typeof autoHop === 'boolean') state.autoHop = autoHop;
      if (autoHop === true) state.autoHopSuspended = false;
      if (Number.isFinite(autoHopSec)) state.autoHopSec = clamp(Math.round(autoHopSec as number), 8, 90);
      if (typeof selectedCameraId === 'string') selection.setActiveCamera(selectedCameraId);
      const isStored = !isRecord(calibration) || calibrations.run(calibration);
      if (typeof calibrationMode === 'boolean') calibrations.setCalibrationMode(calibrationMode);
      if (focusSelected && state.active) {
        selection.focusCamera(state.active.camera.id, Number(focusDurationSec) || DEFAULT_FOCUS_SEC);
      }
      coverage.refreshCoverageStyles();
      presenter.notifyListeners();
      return isStored;
    },

    getParams(): LayerParams {
      const { coverageMode, showProjection, calibrationMode, autoHop, autoHopSec, active } = state;
      return {
        ...{ coverageMode, showProjection, calibrationMode, autoHop, autoHopSec },
        showCoverage: coverageMode !== 'off',
        selectedCameraId: active?.camera.id ?? null,
        calibration: active && { cameraId: active.camera.id, values: { ...active.camera.calibration } },
      };
    },

    getStats() {
      const { active: loading, loaded, total } = geometryQueue.loading;
      const missing = records.missingProviders;
      return {
        count: state.records.length,
        lastUpdate: state.lastUpdate,
        error: state.error,
        partial: missing.length > 0,
        loading,
        loadingLoaded: loaded,
        loadingTotal: total,
        loadingLabel: missing.length > 0 && !loading ? `No answer from ${missing.join(', ')}` : '',
      };
    },

    describeThing(id: string): ThingDescription | null {
      const camera = selection.recordOf(id)?.camera;
      if (!camera) return null;
      const { name, city, provider, lat: latitude, lon: longitude } = camera;
      return { name: name || camera.id, kind: 'traffic camera', latitude, longitude, facts: { city, provider } };
    },

    getDetectableObjects({ maxCount, seed = 0 }: DetectionRequest = {}): DetectableObject[] {
      const all = state.enabled ? state.records : [];
      const stride = Math.max(1, Math.ceil(all.length / wholeLimit(maxCount, all.length)));
      const objects: DetectableObject[] = [];
      for (let index = Math.abs(Math.floor(seed) || 0) % stride; index < all.length; index += stride) {
        const record = all[index]!;
        const { position, camera } = record;
        const id = `CAM-${camera.code || camera.id}`;
        objects.push({ position, sourceId: camera.id, id, type: 'CAM', skipLabel: record === state.active });
      }
      return objects;
    },

    subscribe: (listener: (state: CctvUiState) => void) => presenter.subscribe(listener),
    getUIState: () => presenter.getUIState(),
    getActiveVideoElement: () => projections.runtimeOf(state.active)?.video ?? null,
    setCardPresentationOptions: (options?: { activeCameraCardEnabled?: boolean }) =>
      cards.setPresentationOptions(options),
    selectCamera: (id: string, options: FocusOptions = {}) => activate(id, options) !== null,
    focusCamera: (id: string, durationSec?: number) => selection.focusCamera(id, durationSec),
    cycleCamera: (step = 1, options: FocusOptions = {}) => activate(selection.cameraIdAfter(step), options),
    focusNearest: ({ focus = true, durationSec }: FocusOptions = {}) =>
      activate(selection.nearestCameraIdToViewer(), { focus, durationSec }),

    getDiagnostics: () => ({
      frustums: coverage.drawnCount,
      projections: projections.runtimeCount,
      regime: ground.regime,
      activeFrustum: state.active?.frustum ?? null,
    }),
  };
  return layer satisfies DataLayer;
}

function assemble(source: CctvSource, services: CctvServices, storage: SafeStorage): CctvParts {
  const parts = { state: new CctvState(), services, source } as CctvParts;
  return Object.assign(parts, {
    icons: new Icons(parts),
    ground: new Ground(parts),
    coverage: new Coverage(parts),
    geometryQueue: new GeometryQueue(parts),
    projections: new Projections(parts),
    cards: new AmbientCards(parts),
    calibrations: new Calibrations(parts, storage),
    selection: new Selection(parts),
    presenter: new Presenter(parts),
  });
}
