import { createStackCreditDisplay } from '../../../app/credits/dataCredits.ts';
import type { DataLayer, LayerParams } from '../../../data/dataLayer.ts';
import { decodeSwitchIds, encodeSwitchIds } from '../../../data/layerState/switchIds.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { Listeners } from '../../../lib/listeners.ts';
import { scheduleIdle } from '../../../lib/scheduleIdle.ts';
import { createStreetFollowController } from './followController.ts';
import { createGroundCaster } from './geometry/groundCaster.ts';
import { createMeshHeightSampler } from './geometry/meshSampler.ts';
import { createMapillaryProvider } from './mapillary/mapillaryProvider.ts';
import type { MapillarySource } from './mapillary/mapillarySource.ts';
import { createStreetPositionMarker } from './positionMarker.ts';
import { installSelectionInput } from './selectionInput.ts';
import { DEFAULT_STREET_FILTER, normalizeStreetFilter, toProviderFilter } from './streetFilter.ts';
import {
  BUILT_IN_PROVIDER_ID,
  type StreetLevelProvider,
  type StreetLevelProviderContext,
  type StreetServices,
  validateStreetLevelProviders,
} from './streetProvider.ts';
import {
  CLOSED_VIEWER,
  type ProviderEntry,
  providersOn,
  STREET_LEVEL_LAYER_ID,
  type StreetState,
} from './streetState.ts';
import { createSurfaceWatch } from './surfaceMode.ts';
import { buildUIState, NO_PROVIDERS_TEXT, type StreetLevelUIState, toLayerStats } from './uiState.ts';
import { createStreetViewerHost } from './viewerHost.ts';

const PREWARM_TIMEOUT_MS = 1500;

export interface StreetLevelLayerOptions extends StreetServices {
  sources: { readonly mapillary?: MapillarySource };
  /** In place of the built-in provider. */
  providers?: readonly StreetLevelProvider[];
}

export type StreetLevelLayer = ReturnType<typeof createStreetLevelLayer>;

/** Where street-level photographs exist, and a viewer for them. All that knows a particular service is a provider. */
export function createStreetLevelLayer({
  sources: { mapillary },
  providers = mapillary ? [createMapillaryProvider({ source: mapillary })] : [],
  ...services
}: StreetLevelLayerOptions) {
  validateStreetLevelProviders(providers);
  const listeners = new Listeners<StreetLevelUIState>('[Data:StreetLevel] listener');
  const state = createState(services, () => listeners.publish(buildUIState(state)));
  const marker = createStreetPositionMarker(state);
  const follow = createStreetFollowController(state);
  const viewerHost = createStreetViewerHost(state, follow, marker);
  const surfaceWatch = createSurfaceWatch(state, {
    mapChange: () => follow.setFollow(state.street.follow),
    modeChange() {
      marker.update();
      for (const { instance } of entries) instance.setSurface?.(state.surface);
      state.notify();
    },
  });
  const entries: ProviderEntry[] = providers.map((def) => {
    const instance = def.create(createProviderContext(state, def.id, viewerHost.open));
    return { def, instance, on: true, configured: null };
  });
  for (const entry of entries) state.providers.set(entry.def.id, entry);
  const activations = new Map<ProviderEntry, Lifetime>();
  const keyIds = new Set(providers.map(({ requiresKeyId }) => requiresKeyId));
  let shown: Lifetime | null = null;

  /** Starts or stops each provider as the layer's switch and its own say. */
  function syncProviders(): void {
    for (const entry of entries) {
      if (state.enabled && entry.on) {
        if (!activations.has(entry)) activations.set(entry, activate(entry));
      } else {
        activations.get(entry)?.destroy();
        activations.delete(entry);
      }
    }
    state.notify();
  }

  function activate(entry: ProviderEntry): Lifetime {
    const activation = new Lifetime();
    const credit = createStackCreditDisplay(state.viewer!);
    credit.show(entry.def.credit.html);
    activation.add(() => credit.destroy());
    entry.instance.activate(state.viewer!);
    activation.add(() => entry.instance.deactivate());
    activation.add(() => viewerHost.unmount(entry));
    // A key that was missing may have been added since.
    if (!entry.configured) void readStatus(entry);
    scheduleIdle(viewerHost.prewarm, PREWARM_TIMEOUT_MS);
    return activation;
  }

  async function readStatus(entry: ProviderEntry): Promise<void> {
    entry.configured = (await entry.instance.status().catch(() => null))?.configured ?? null;
    state.notify();
  }

  function setProviderEnabled(providerId: string, on = true): boolean {
    const entry = state.providers.get(providerId);
    if (entry && entry.on !== on) {
      entry.on = on;
      syncProviders();
    }
    return entry !== undefined;
  }

  function setCoverageFilter(wanted: LayerParams): void {
    const filter = normalizeStreetFilter(wanted, state.filter);
    if (filter.pano === state.filter.pano && filter.sinceDays === state.filter.sinceDays) return;
    state.filter = filter;
    for (const { instance } of entries) instance.setFilter(toProviderFilter(filter));
    state.notify();
  }

  function clearSequence(): void {
    for (const { instance } of entries) instance.clearSequence?.();
  }

  function disable(): void {
    state.enabled = false;
    shown?.destroy();
    viewerHost.close();
    syncProviders();
    surfaceWatch.sync();
  }

  const layer = {
    id: STREET_LEVEL_LAYER_ID,
    name: 'Street Level',
    icon: '📷',
    source: providers.map(({ name }) => name).join(' · '),
    requiresKeyId: keyIds.size === 1 ? [...keyIds][0] : undefined,
    updateInterval: 0,
    statsRefreshInterval: 1000,
    getSourceAvailability: () => ({
      available: entries.length > 0,
      source: STREET_LEVEL_LAYER_ID,
      reason: entries.length > 0 ? null : NO_PROVIDERS_TEXT,
    }),
    init(viewer) {
      state.viewer = viewer;
      for (const { instance } of entries) instance.init(viewer);
    },
    enable(viewer) {
      state.enabled = true;
      shown?.destroy();
      shown = new Lifetime();
      installSelectionInput(state, viewer, shown);
      syncProviders();
      surfaceWatch.sync();
    },
    update: () => state.enabled,
    disable,
    destroy() {
      disable();
      for (const { instance } of entries) instance.destroy();
      marker.destroy();
      follow.hearHandoffs(null);
      surfaceWatch.attach(null);
      listeners.clear();
      state.viewer = null;
    },
    getStats: () => toLayerStats(buildUIState(state)),
    getParams(): LayerParams {
      const switches = entries.map(({ def, on }) => [def.id, on] as const);
      const providerSwitches = encodeSwitchIds(switches.filter(([id]) => id !== BUILT_IN_PROVIDER_ID));
      return { ...Object.fromEntries(switches), ...(providerSwitches && { providerSwitches }), ...state.filter };
    },
    setParams(params: LayerParams) {
      const switches = decodeSwitchIds(params.providerSwitches);
      switches.delete(BUILT_IN_PROVIDER_ID);
      for (const { id } of providers) {
        const on = switches.get(id) ?? params[id];
        if (typeof on === 'boolean') setProviderEnabled(id, on);
      }
      setCoverageFilter(params);
      return true;
    },
    attachMapStackController: surfaceWatch.attach,
  } satisfies DataLayer;

  return {
    ...layer,
    providerIds: providers.map(({ id }) => id),
    subscribe: (listener: (uiState: StreetLevelUIState) => void) => listeners.add(listener),
    getUIState: () => buildUIState(state),
    hearHandoffs: follow.hearHandoffs,
    attachViewerHost(element: HTMLElement | null): void {
      viewerHost.attach(element);
      if (state.enabled) scheduleIdle(viewerHost.prewarm, PREWARM_TIMEOUT_MS);
    },
    setProviderEnabled,
    setCoverageFilter,
    openImage: viewerHost.open,
    openNearest: viewerHost.openNearest,
    closeViewer(): void {
      viewerHost.close();
      clearSequence();
    },
    setViewerRenderMode: viewerHost.setRenderMode,
    resizeViewer: viewerHost.resize,
    setFollow: follow.setFollow,
    selectSequence: (sequenceId: string, providerId = providers[0]?.id ?? '') =>
      state.providers.get(providerId)?.instance.selectSequence?.(sequenceId),
    clearSequence,
    refreshCoverage(): void {
      for (const { instance } of providersOn(state)) instance.refreshCoverage();
    },
  };
}

function createState(services: StreetServices, publish: () => void): StreetState {
  const { terrain, groundFloor, meshFloor } = services.surface;
  const groundCaster = createGroundCaster({ terrain });
  let isPublicationDue = false;
  const state: StreetState = {
    services,
    groundCaster,
    meshSampler: createMeshHeightSampler({
      getViewer: () => state.viewer,
      groundAt: groundCaster.groundAt,
      withinPrior: groundFloor.meshFloorSampleWithinPrior,
      tilesReady: meshFloor.visibleTilesetLoaded,
    }),
    providers: new Map(),
    street: { ...CLOSED_VIEWER, followAvailable: false, renderMode: 'letterbox' },
    viewer: null,
    enabled: false,
    filter: DEFAULT_STREET_FILTER,
    surface: 'draped',
    notify() {
      if (isPublicationDue) return;
      isPublicationDue = true;
      queueMicrotask(() => {
        isPublicationDue = false;
        publish();
      });
    },
  };
  return state;
}

function createProviderContext(
  state: StreetState,
  providerId: string,
  open: (providerId: string, imageId: string) => Promise<boolean>,
): StreetLevelProviderContext {
  const { services, groundCaster, meshSampler, notify, street } = state;
  let reportedError: string | null = null;
  return {
    services,
    groundCaster,
    meshSampler,
    notify,
    getFilter: () => toProviderFilter(state.filter),
    getSurface: () => state.surface,
    isActive: () => state.enabled && state.providers.get(providerId)!.on,
    actions: {
      openImage: (imageId) => open(providerId, imageId),
      reportError(text) {
        if (text || street.error === reportedError) street.error = text;
        reportedError = text;
        notify();
      },
    },
  };
}
