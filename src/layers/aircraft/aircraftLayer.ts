import type { DataLayer } from '../../data/dataLayer.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import type { AircraftQuery, AircraftSnapshotSource } from './contacts.ts';
import { createCockpitContacts } from './drawing/cockpitContacts.ts';
import { createFleetIcons } from './drawing/fleetIcons.ts';
import type { FleetLook } from './drawing/fleetLook.ts';
import { createFleetTick } from './drawing/fleetTick.ts';
import { createEnrichment } from './fleet/enrichment.ts';
import { feedStats, resetFeed } from './fleet/feedState.ts';
import type { FleetRendering, FleetTracking } from './fleet/fleetParts.ts';
import { createFleetState, type FleetRules } from './fleet/fleetState.ts';
import { createIngestion } from './fleet/ingestion.ts';
import { createSnapshotApplier } from './fleet/snapshotApplier.ts';
import type { MilitaryRegistry } from './militaryRegistry.ts';
import { createFleetMotion } from './motion/fleetMotion.ts';

export interface AircraftLayerOptions extends LayerServices {
  identity: Pick<DataLayer, 'id' | 'name' | 'icon' | 'updateInterval'>;
  rules: FleetRules;
  look: FleetLook;
  source: AircraftSnapshotSource;
  militaryRegistry: MilitaryRegistry;
  now?: () => number;
}

/** Puts one layer of aircraft together. */
export function createAircraftLayer(options: AircraftLayerOptions) {
  const { identity, rules, look, source, militaryRegistry, surface, geoid, render, now } = options;
  const state = createFleetState({ rules, source, groundSnap: surface.groundSnap.createGroundSnap(), now });
  const { fleet, feed } = state;
  const cockpit = createCockpitContacts({ state, getRange: () => ({ addM: 150_000, keepM: 185_000 }) });
  const icons = createFleetIcons({ ...options, state, look, cockpit, isHot: () => false });
  const rendering: FleetRendering = {
    createBillboard: icons.createBillboard,
    applyFleetBillboardPresentation: icons.present,
    syncModelToClass() {},
    modelOwnsVisual: () => false,
    groundSampleExclusions: () => [...fleet.values()].map(({ billboard }) => billboard),
    removeAircraft: icons.remove,
    requestRotationPass: () => tick.requestRotationPass(),
  };
  const motion = createFleetMotion({ state, groundFloor: surface.groundFloor, rendering });
  const tick = createFleetTick({ state, motion, icons });
  const tracking: FleetTracking = {
    isLeftToOtherLayer: () => false,
    appendTrailFix() {},
    startTrail() {},
    updateTrackedLabelModel() {},
    loseTracked() {},
    applyPendingTrackingRestore() {},
  };
  const enrichment = createEnrichment({ state, rendering, tracking });
  const applySnapshot = createSnapshotApplier({ state, surface, geoid, rendering, tracking, motion });
  const ingestion = createIngestion({
    state,
    tracking,
    getQuery: queryBelow,
    setSourceLabel(label) {
      layer.source = label;
    },
    applySnapshot(snapshot, viewer) {
      void militaryRegistry.refreshMilitaryRegistryIfStale().then(icons.recolor);
      const applied = applySnapshot(snapshot, viewer);
      enrichment.sweepAmbientEnrichment();
      return applied;
    },
  });
  const cleanups: (() => void)[] = [];

  const layer = {
    ...identity,
    source: feed.lastSource,
    update: ingestion.update,

    init(viewer: GlobeViewer): void {
      if (state.viewer) throw new Error('Flight layer is already initialized');
      if (state.lifetime.signal.aborted) state.lifetime = new AbortController();
      state.viewer = viewer;
      resetFeed(feed);
      enrichment.reset();
      icons.attach(viewer);
      console.info(`[Data:${rules.name}] Initialized with billboard icons`);
    },

    enable({ scene, camera }: GlobeViewer): void {
      icons.setShown(true);
      render.holdContinuousRender(identity.id);
      prepareGeoid();
      tick.hurry();
      if (cleanups.length > 0) return;
      cleanups.push(
        listenToScene(scene.preRender, `${rules.name} icons`, tick.tick),
        listenToScene(camera.moveEnd, `${rules.name} icons`, tick.hurry),
      );
    },

    disable(): void {
      ingestion.abortActiveUpdates();
      icons.setShown(false);
      render.releaseContinuousRender(identity.id);
      for (const cleanUp of cleanups.splice(0)) cleanUp();
    },

    destroy(viewer: GlobeViewer): void {
      state.lifetime.abort();
      layer.disable();
      enrichment.reset();
      fleet.clear();
      state.groundSnap.clear();
      icons.detach(viewer);
      state.viewer = null;
    },

    getStats: () => feedStats(feed, state.now()),
  };
  return layer;

  function prepareGeoid(): void {
    const { signal } = state.lifetime;
    if (state.geoidReady) return;
    geoid.ensureGeoidReady().then(
      () => {
        if (!signal.aborted) state.geoidReady = true;
      },
      () => {}, // heights are then some metres off, and the next switching on asks again
    );
  }
}

function queryBelow(viewer: GlobeViewer | null): AircraftQuery {
  const place = viewer?.camera.positionCartographic;
  return place ? { latitude: (place.latitude * 180) / Math.PI, longitude: (place.longitude * 180) / Math.PI } : {};
}
