import { PrimitiveCollection } from '@cesium/engine';
import { noradIdOf } from '../../../../contract/tle.ts';
import type { ChangeOrigin, DataLayer, LayerParams, TrackingRestoreResult } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { isExplicitLayerStateOrigin } from '../../../data/layerState/registry.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { raceWithAbort } from '../../../lib/abort.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import type { TrackedEntity } from '../../../overlay/selection/trackedEntity.ts';
import { CatalogLoader, CELESTRAK_UNREACHABLE, type DenseStatus } from './catalogLoader.ts';
import { OrbitRings } from './orbitRings.ts';
import { SatelliteCatalog } from './satelliteCatalog.ts';
import { ISS_NORAD_ID, pointStyleFor } from './satelliteClasses.ts';
import { createIssOverlayEntry, denseChip, ISS_OVERLAY_COHORT, ISS_OVERLAY_SOURCE } from './satelliteLabels.ts';
import { createSatelliteQueries } from './satelliteQueries.ts';
import type { SatelliteSource } from './satelliteSource.ts';
import { createSatelliteTick } from './satelliteTick.ts';
import { SatelliteTracking } from './satelliteTracking.ts';

const LAYER_ID = 'satellites';

export interface SatellitesLayerOptions
  extends Pick<LayerServices, 'camera' | 'clicks' | 'context' | 'focus' | 'overlay' | 'readout' | 'render'> {
  source: SatelliteSource;
  now?: () => number;
}

interface WithOrigin {
  origin?: ChangeOrigin;
}

export type SatellitesLayer = ReturnType<typeof createSatellitesLayer>;

/** The satellites of six CelesTrak groups as moving points, the ISS with its orbit, and on request all of Starlink. */
export function createSatellitesLayer({ source, now = () => Date.now(), ...services }: SatellitesLayerOptions) {
  const { clicks, overlay, render } = services;
  const params = { catalog: 'core' as 'core' | 'dense', showPoints: true, showOrbits: true };
  const catalog = new SatelliteCatalog();
  const rings = new OrbitRings();
  const drawing = new PrimitiveCollection();
  const tracking = new SatelliteTracking({ ...services, catalog, rings, now, onChange: present });
  const loader = new CatalogLoader({ source, catalog, now, onRefreshed, onDenseStatus });
  const tick = createSatelliteTick({ ...services, catalog, rings, tracking, now });
  let viewer: GlobeViewer | null = null;
  /** All that the layer holds while it is on. */
  let on: Lifetime | null = null;
  /** A follow that waits for its satellite. */
  let pending: { noradId: number; origin: ChangeOrigin } | null = null;
  let rowControlsListener: (() => void) | null = null;

  /** Shows what the params ask for. The ISS label goes with the orbits, and gives way to the card. */
  function present(): void {
    catalog.points.show = on !== null && params.showPoints;
    rings.primitives.show = on !== null && params.showOrbits;
    const iss = catalog.drawn(ISS_NORAD_ID)?.point;
    const hasCard = tracking.satellite?.noradId === ISS_NORAD_ID || tracking.isDocked(ISS_NORAD_ID);
    if (iss && rings.primitives.show && !hasCard) {
      overlay.setEntries(ISS_OVERLAY_SOURCE, [createIssOverlayEntry(() => iss.position)], ISS_OVERLAY_COHORT);
    } else {
      overlay.clearSource(ISS_OVERLAY_SOURCE);
    }
  }

  function onRefreshed(signal: AbortSignal): void {
    rings.clear();
    const iss = catalog.byId.get(ISS_NORAD_ID);
    if (iss) rings.add(iss, pointStyleFor(iss).color, new Date(now()));
    present();
    if (params.catalog === 'dense') loader.loadDense(signal);
    else reconcileTracking();
  }

  function onDenseStatus(status: DenseStatus): void {
    if (status === 'failed') params.catalog = 'core';
    if (params.catalog === 'core' && tracking.satellite?.group === 'dense') tracking.stop();
    reconcileTracking();
    rowControlsListener?.();
  }

  /** Only a whole catalog proves that a satellite is gone. */
  function isCatalogWhole(): boolean {
    return loader.outcome.status === 'accepted' && (params.catalog === 'core' || loader.denseStatus === 'ready');
  }

  function reconcileTracking(): void {
    const { satellite } = tracking;
    if (satellite && !catalog.drawn(satellite.noradId) && isCatalogWhole()) tracking.stop({ evicted: true });
    tracking.reapply();
    if (pending && on) trackById(pending.noradId, pending);
  }

  function trackById(id: string | number, { origin = 'programmatic' }: WithOrigin = {}): boolean {
    const satellite = catalog.drawn(Number(id));
    if (!viewer || !satellite) return false;
    pending = null;
    tracking.start(viewer, satellite, origin);
    return tracking.satellite === satellite;
  }

  function stopTracking({ origin }: WithOrigin = {}): true {
    pending = null;
    tracking.stop({ origin });
    return true;
  }

  function wishTracking(noradId: number | null, origin: ChangeOrigin): void {
    pending = null;
    if (noradId === tracking.satellite?.noradId) return;
    tracking.stop({ origin });
    if (noradId !== null && !(on && trackById(noradId, { origin }))) pending = { noradId, origin };
  }

  function setCatalog(mode: 'core' | 'dense'): void {
    if (mode !== params.catalog) console.info(`[Data:Satellites] Catalog mode: ${mode}`);
    params.catalog = mode;
    if (mode === 'core') loader.removeDense();
    // While the layer is off, the shell waits for the next refresh.
    else if (on && (loader.denseStatus === 'idle' || loader.denseStatus === 'failed')) loader.loadDense();
  }

  function listen(globe: GlobeViewer, lifetime: Lifetime): void {
    const letGo = () => tracking.satellite && stopTracking({ origin: 'user' });
    lifetime.add(listenToScene(globe.scene.preRender, LAYER_ID, () => tick(globe)));
    lifetime.add(
      clicks.listenForGlobeClicks(globe, {
        layerId: LAYER_ID,
        owns: (id) => id === tracking.marker?.id || catalog.picked(id),
        onClick({ id }) {
          const satellite = catalog.picked(id);
          if (satellite) trackById(satellite.noradId, { origin: 'user' });
        },
        onGroundClick: letGo,
      }),
    );
    lifetime.listen(globalThis.document, 'keydown', ({ key }) => key === 'Escape' && letGo());
    lifetime.add(
      listenToScene(globe.trackedEntityChanged, LAYER_ID, (entity?: TrackedEntity) => {
        if (!entity || entity === tracking.marker) return;
        tracking.stop({ origin: entity.zlmSelectionOrigin as ChangeOrigin | undefined });
      }),
    );
  }

  function disable(): void {
    pending = null;
    loader.abort();
    on?.destroy();
    on = null;
    tracking.stop();
    present();
  }

  return {
    id: LAYER_ID,
    name: 'Satellites',
    icon: '🛰️',
    source: 'CelesTrak',
    updateInterval: 0,
    refreshInterval: 300_000,

    init(globe: GlobeViewer) {
      if (viewer) return;
      viewer = globe;
      drawing.add(catalog.points);
      drawing.add(rings.primitives);
      globe.scene.primitives.add(drawing);
      console.info('[Data:Satellites] Initialized');
    },
    enable(globe: GlobeViewer) {
      on?.destroy();
      on = new Lifetime();
      render.holdContinuousRender(LAYER_ID);
      on.add(() => render.releaseContinuousRender(LAYER_ID));
      listen(globe, on);
      present();
      if (pending) trackById(pending.noradId, pending);
    },
    update: (_viewer, { signal }) => loader.refresh(signal),
    disable,
    destroy() {
      disable();
      if (!viewer) return;
      catalog.clear();
      viewer.scene.primitives.remove(drawing);
      viewer = null;
      rowControlsListener = null;
    },

    setParams(next: LayerParams, { origin = 'programmatic' }: WithOrigin = {}): boolean {
      if (isExplicitLayerStateOrigin(origin)) pending = null;
      if (next.catalog !== undefined && next.catalog !== 'core' && next.catalog !== 'dense') return false;
      if (next.showPoints !== undefined) params.showPoints = next.showPoints !== false;
      if (next.showOrbits !== undefined) params.showOrbits = next.showOrbits !== false;
      present();
      if (next.catalog) setCatalog(next.catalog);
      if (Object.hasOwn(next, 'selectedSatTrackingId')) wishTracking(noradIdOf(next.selectedSatTrackingId), origin);
      return true;
    },
    getParams: () => ({ ...params, selectedSatTrackingId: tracking.satellite?.noradId ?? null }),
    getRowControls: () =>
      params.showPoints
        ? { chips: [denseChip(loader.denseStatus, loader.denseError)], legend: catalog.legend }
        : { chips: [], legend: [] },
    setRowControlsListener(listener) {
      rowControlsListener = listener;
    },
    getStats() {
      const { lastUpdate, lastError: error } = loader;
      const status = error === CELESTRAK_UNREACHABLE ? 'unavailable' : error ? 'degraded' : 'nominal';
      const stats = { count: catalog.count, lastUpdate, stale: false, status, error };
      if (params.showPoints || error) return stats;
      return { ...stats, countLabel: 'Hidden', status: 'idle', statusMessage: 'hidden during Space Missions' };
    },

    trackById,
    stopTracking,
    getTrackedInfo: () => tracking.getInfo(),
    cancelPendingTrackingRestore() {
      pending = null;
    },
    /** Asked right after a refresh. Every doubt about an absent satellite counts as "source-unavailable". */
    async resolveTrackingRestoreTarget(
      id: string | number,
      { signal, origin = 'share-restore' }: WithOrigin & { signal?: AbortSignal | null } = {},
    ): Promise<TrackingRestoreResult> {
      const noradId = noradIdOf(id);
      const { epoch: refreshEpoch, status, failedGroups } = loader.outcome;
      const unavailable = (reason: string) => ({ status: 'source-unavailable', reason, refreshEpoch }) as const;
      const isDelivered = status === 'accepted' || status === 'partial';
      const awaitsDense = noradId !== null && !catalog.drawn(noradId) && isDelivered && params.catalog === 'dense';
      if (awaitsDense) await raceWithAbort(loader.denseLoad, signal).catch(() => {});

      if (signal?.aborted) return { status: 'cancelled', reason: String(signal.reason ?? 'aborted') };
      if (noradId === null) return { status: 'missing', reason: 'invalid-target' };
      if (loader.outcome.epoch !== refreshEpoch) return { status: 'superseded', reason: 'newer-catalog-refresh' };
      if (catalog.drawn(noradId)) {
        return trackById(noradId, { origin })
          ? { status: 'found', refreshEpoch }
          : unavailable('target-not-renderable');
      }
      if (!isDelivered) return unavailable('CelesTrak catalog unavailable');
      if (awaitsDense && loader.denseStatus !== 'ready')
        return unavailable(loader.denseError ?? 'dense catalog unavailable');
      if (status === 'partial')
        return { ...unavailable('partial CelesTrak catalog cannot prove absence'), failedGroups };
      return { status: 'missing', reason: 'target-absent-from-catalog', refreshEpoch };
    },

    ...createSatelliteQueries({ catalog, tracking, isOn: () => on !== null, now }),
  } satisfies DataLayer;
}
