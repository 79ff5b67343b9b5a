import type { DataLayer, LayerStats } from '../../data/dataLayer.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { clearFocusTarget } from '../../overlay/sprites/focusTarget.ts';
import type { AircraftQuery, AircraftSnapshot, AircraftSnapshotSource } from './contacts.ts';
import { createFleetDrawing } from './drawing/fleetDrawing.ts';
import type { FleetLook } from './drawing/fleetLook.ts';
import type { AircraftRecord } from './fleet/aircraft.ts';
import { createEnrichment } from './fleet/enrichment.ts';
import { beginRefresh, feedStats, resetFeed } from './fleet/feedRecord.ts';
import type { FleetTracking } from './fleet/fleetParts.ts';
import { createFleetState, type FleetRules } from './fleet/fleetState.ts';
import { createIngestion } from './fleet/ingestion.ts';
import { createSnapshotApplier } from './fleet/snapshotApplier.ts';
import { createFleetParams } from './fleetParams.ts';
import type { MilitaryRegistry } from './militaryRegistry.ts';
import { createFleetQueries } from './queries/fleetQueries.ts';
import type { FleetTerms } from './queries/fleetTerms.ts';
import { createFollowing } from './tracking/following.ts';
import { createTrackedTrail } from './tracking/trackedTrail.ts';
import { createTracking } from './tracking/tracking.ts';

/** What makes a layer of aircraft. */
export interface AircraftLayerKind {
  readonly identity: Pick<DataLayer, 'id' | 'icon' | 'updateInterval'> & { readonly name: string };
  readonly rules: FleetRules;
  readonly look: FleetLook;
  readonly terms: FleetTerms;
  /** The layer's param that names the followed aircraft. */
  readonly trackingParam: string;
  /** What to ask the feed for. */
  getQuery(viewer: GlobeViewer | null): AircraftQuery;
  /** Another layer shows this aircraft. */
  isLeftToOtherLayer(id: string): boolean;
  onEnabledChange?(enabled: boolean): void;
  /** With everyone in an accepted snapshot. */
  onSnapshot?(ids: ReadonlySet<string>): void;
  onTrackedChange?(id: string | null): void;
  /** What the layer's row says is wrong with a snapshot, in place of its age. */
  describeProblem?(snapshot: AircraftSnapshot): string | null;
  adjustStats?(stats: ReturnType<typeof feedStats>): LayerStats;
}

export interface AircraftLayerOptions extends LayerServices {
  source: AircraftSnapshotSource;
  militaryRegistry: MilitaryRegistry;
  now?: () => number;
}

/** Puts one layer of aircraft together. */
export function createAircraftLayer(kind: AircraftLayerKind, services: AircraftLayerOptions) {
  const { identity, rules, look, terms } = kind;
  const { source, militaryRegistry, surface, geoid, render, now } = services;
  const state = createFleetState({ rules, source, groundSnap: surface.groundSnap.createGroundSnap(), now });
  const { fleet, feed } = state;

  const drawing = createFleetDrawing({
    ...services,
    state,
    look,
    onModelWanted: ({ id }) => enrichment.requestTypeEnrichment(id, true),
    getTrackedEntity: () => following.getEntity(),
  });
  const { icons, models, cockpit, tick, motion, trackedMotion, trackedModel, rendering } = drawing;
  const trail = createTrackedTrail({
    ...services,
    state,
    trackedMotion,
    getModelView: trackedModel.getView,
    color: look.trailColor,
    unknownAltitudeM: rules.unknownTrailAltitudeM,
  });
  const following = createFollowing({
    ...services,
    ...drawing,
    state,
    look,
    terms,
    trail,
    layerName: identity.name,
    onFollow(aircraft) {
      enrichment.requestTypeEnrichment(aircraft.id, true);
      enrichment.requestRouteEnrichment(aircraft);
      kind.onTrackedChange?.(aircraft.id);
    },
    // Later, since the aircraft may then go to the other layer, and whoever released it may still need it.
    onRelease: () => queueMicrotask(() => kind.onTrackedChange?.(state.trackedId)),
  });
  const isCockpit = cockpit.isActive;
  const tracking = createTracking({
    ...services,
    state,
    motion,
    following,
    terms,
    isShown: icons.isShown,
    isCockpit,
  });
  const fleetTracking: FleetTracking = {
    isLeftToOtherLayer: (id) => id !== state.trackedId && !tracking.wish.isWished(id) && kind.isLeftToOtherLayer(id),
    startTrail: trail.start,
    updateTrackedLabelModel(aircraft) {
      following.refreshIcon(aircraft);
      following.refreshCard(aircraft);
    },
    loseTracked: () => following.release({ evicted: true }),
    applyPendingTrackingRestore: tracking.wish.fulfil,
  };
  const enrichment = createEnrichment({ state, rendering, tracking: fleetTracking });
  const applySnapshot = createSnapshotApplier({ state, surface, geoid, rendering, tracking: fleetTracking, motion });
  const ingestion = createIngestion({
    state,
    tracking: fleetTracking,
    getQuery: kind.getQuery,
    describeProblem: kind.describeProblem,
    setSourceLabel(label) {
      layer.source = label;
    },
    applySnapshot(snapshot, viewer) {
      void militaryRegistry.refreshMilitaryRegistryIfStale().then(icons.recolor);
      const applied = applySnapshot(snapshot, viewer);
      enrichment.sweepAmbientEnrichment();
      kind.onSnapshot?.(applied.ids);
      return applied;
    },
  });
  const queries = createFleetQueries({ ...drawing, state, terms, getCockpitSubject: cockpit.subjectId });
  const params = createFleetParams({
    state,
    drawing,
    tracking,
    following,
    trail,
    trackingParam: kind.trackingParam,
    render,
  });
  const cleanups: (() => void)[] = [];

  const layer = {
    ...identity,
    source: feed.lastSource,
    ...queries,
    ...tracking.methods,
    ...params.methods,
    update: ingestion.update,
    getStats(): LayerStats {
      const stats = feedStats(feed, state.now());
      return kind.adjustStats?.(stats) ?? stats;
    },
    getLoadedArea: () => feed.loadedArea,
    mapAnalystRecord: (id: string, record: AircraftRecord) => terms.mapAnalystRecord({ id, record }),
    getDiagnostics: () => ({
      aircraft: fleet.size,
      tracked: state.trackedId,
      clock: state.clock.getDiagnostics(),
      models: models.getDiagnostics(),
      trail: trail.getDiagnostics(),
      enrichment: enrichment.getDiagnostics(),
    }),

    /** Takes another feed. Only before the layer is first switched on. */
    setSource(next: AircraftSnapshotSource): void {
      if (state.viewer) throw new Error('Configure the source before layer initialization');
      feed.source = next;
      feed.lastSource = next.label || feed.lastSource;
      layer.source = feed.lastSource;
    },

    init(viewer: GlobeViewer): void {
      if (state.viewer) throw new Error('Flight layer is already initialized');
      if (state.lifetime.signal.aborted) state.lifetime = new AbortController();
      clearFocusTarget(rules.focusOwner);
      state.viewer = viewer;
      resetFeed(feed);
      enrichment.reset();
      drawing.attach(viewer);
      console.info(`[Data:${rules.name}] Initialized with billboard icons`);
    },

    enable(viewer: GlobeViewer): void {
      drawing.setShown(true);
      render.holdContinuousRender(identity.id);
      params.followCockpit();
      prepareGeoid();
      tracking.listen(viewer);
      tick.hurry();
      if (cleanups.length > 0) return;
      kind.onEnabledChange?.(true);
      dropLeftAircraft();
      const { scene, camera } = viewer;
      cleanups.push(
        listenToScene(scene.preUpdate, `${rules.name} model`, trackedModel.update),
        listenToScene(scene.preRender, `${rules.name} icons`, tick.tick),
        listenToScene(scene.preRender, `${rules.name} trail`, trail.update),
        listenToScene(scene.preRender, `${rules.name} card`, following.update),
        listenToScene(scene.postRender, `${rules.name} models`, models.measure),
        listenToScene(camera.moveEnd, `${rules.name} icons`, tick.hurry),
        listenToScene(camera.moveEnd, `${rules.name} ground`, () => void motion.settleOnGround()),
        militaryRegistry.onMilitaryLayerActiveChange((active) => handOver(active ? 'military' : 'flights')),
        militaryRegistry.onHandOver(handOver),
      );
    },

    /** The aircraft stay, so that they are back at once. */
    disable(): void {
      ingestion.abortActiveUpdates();
      enrichment.dropWaiting();
      tracking.wish.cancel();
      for (const cleanUp of cleanups.splice(0)) cleanUp();
      following.release();
      trail.destroy();
      tracking.stopListening();
      drawing.setShown(false);
      params.leaveCockpit();
      render.releaseContinuousRender(identity.id);
      kind.onEnabledChange?.(false);
    },

    destroy(viewer: GlobeViewer): void {
      state.lifetime.abort();
      layer.disable();
      enrichment.reset();
      fleet.clear();
      state.groundSnap.clear();
      beginRefresh(feed, 'destroyed');
      drawing.detach(viewer);
      state.viewer = null;
    },
  };
  return layer;

  /** Aircraft go from one layer to the other: the one drops them, and the other asks its feed. */
  function handOver(toLayerId: string): void {
    if (toLayerId !== identity.id) dropLeftAircraft();
    else if (feed.activeUpdateControllers.size === 0) ingestion.refreshSoon(state.viewer);
  }

  function dropLeftAircraft(): void {
    const left = [...fleet.values()].filter(({ id }) => fleetTracking.isLeftToOtherLayer(id));
    for (const aircraft of left) {
      fleet.delete(aircraft.id);
      state.groundSnap.forget(aircraft.id);
      rendering.removeAircraft(aircraft);
    }
    feed.count = fleet.size;
  }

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

export type AircraftLayer = ReturnType<typeof createAircraftLayer>;
