import { CustomDataSource } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import { isClickGesture } from '../../../overlay/picking/clickGesture.ts';
import { isPositioned, type Positioned } from '../../../sdr/heardAircraft.ts';
import { classifyAircraft } from '../aircraftClasses.ts';
import {
  createLocalAircraft,
  entryIdOf,
  LOCAL_ADSB_ID,
  type LocalAircraft,
  moveLocalAircraft,
} from './localAircraft.ts';
import type { createLocalAircraftEnrichment } from './localEnrichment.ts';
import { dressLocalAircraft } from './localIcons.ts';
import { createLocalAircraftModelSet, type LocalModelsOptions } from './localModels.ts';
import type { LocalAircraftRecord } from './localRecords.ts';
import { createLocalSelection, type LocalSelectionOptions } from './localSelection.ts';
import { localAircraftContext } from './localTexts.ts';

export interface LocalFleetOptions
  extends Omit<LocalModelsOptions, 'fleet'>,
    LocalSelectionOptions,
    Pick<LayerServices, 'geoid' | 'clicks' | 'markSourcesChanged'> {
  /** Takes all of it off the globe. */
  lifetime: Lifetime;
  lookups: ReturnType<typeof createLocalAircraftEnrichment>;
  onRejectedFixes: (count: number) => void;
}

export type LocalFleet = ReturnType<typeof showLocalFleet>;

/** The heard aircraft on the globe, for as long as the layer is on. */
export function showLocalFleet(options: LocalFleetOptions) {
  const { viewer, lifetime, lookups, geoid, context, render, clicks, markSourcesChanged, now } = options;
  const { groundFloor } = options.surface;
  const fleet = new Map<string, LocalAircraft>();
  const dataSource = new CustomDataSource(LOCAL_ADSB_ID);
  const models = createLocalAircraftModelSet({ ...options, fleet });
  const selection = createLocalSelection(options);
  let isGeoidReady = false;
  let isHolding = false;

  function upsert(record: Positioned<LocalAircraftRecord>): string {
    const known = fleet.get(entryIdOf(record.icao));
    const aircraft = known ?? createLocalAircraft(record);
    const { id, entity, motion } = aircraft;
    aircraft.record = record;
    if (isGeoidReady) aircraft.geoidN ??= geoid.geoidHeight(record.lat, record.lon);
    if (record.onGround) aircraft.groundM = groundFloor.cachedGroundFloor(record.lat, record.lon) ?? aircraft.groundM;
    const rejectedBefore = motion.rejectedFixes;
    const hasNewFix = motion.observe(record, now());
    options.onRejectedFixes(motion.rejectedFixes - rejectedBefore);
    moveLocalAircraft(aircraft, now());
    present(aircraft);
    if (!known) {
      fleet.set(id, aircraft);
      dataSource.entities.add(entity);
    }
    context.registerEntityContext(entity, { ...localAircraftContext(aircraft), dataSource });
    if (hasNewFix && aircraft === selection.current()) selection.refreshTrail();
    return id;
  }

  function present(aircraft: LocalAircraft): void {
    const { icao, category } = aircraft.record;
    aircraft.metadata = lookups.get(icao);
    aircraft.klass = classifyAircraft({ typeCode: aircraft.metadata?.typeCode, category });
    dressLocalAircraft(aircraft, viewer);
  }

  function remove(aircraft: LocalAircraft): void {
    if (aircraft === selection.current()) selection.clear({ evicted: !lifetime.destroyed });
    models.release(aircraft);
    dataSource.entities.remove(aircraft.entity);
    fleet.delete(aircraft.id);
  }

  function refresh(records: readonly LocalAircraftRecord[]): void {
    const before = fleet.size;
    const at = now();
    const positioned = records.filter((record) => isPositioned(record, at));
    groundFloor.warmGroundFloor(positioned.filter(({ onGround }) => onGround));
    const retainIds = new Set(positioned.map(upsert));
    const isOtherFleet = fleet.size > before || fleet.size > retainIds.size;
    for (const aircraft of fleet.values()) if (!retainIds.has(aircraft.id)) remove(aircraft);
    context.removeEntityContextsForLayer(LOCAL_ADSB_ID, { retainIds });
    selection.refresh();

    for (const aircraft of fleet.values()) {
      const selected = aircraft === selection.current();
      if (selected || models.isEligible(aircraft)) lookups.request(aircraft.record, { selected });
    }
    if (isHolding !== fleet.size > 0) {
      isHolding = !isHolding;
      if (isHolding) render.holdContinuousRender(LOCAL_ADSB_ID);
      else render.releaseContinuousRender(LOCAL_ADSB_ID);
    }
    if (before > 0 || fleet.size > 0) render.governorRequestRender('local-adsb-update');
    if (isOtherFleet) markSourcesChanged('local-adsb-update');
  }

  function frame(): void {
    if (fleet.size === 0) return;
    const at = now();
    for (const aircraft of fleet.values()) moveLocalAircraft(aircraft, at);
    models.frame();
    selection.frame();
  }

  function select(id: string | null): boolean {
    const aircraft = fleet.get(id ?? '');
    if (!aircraft) return false;
    lookups.request(aircraft.record, { selected: true });
    selection.select(aircraft);
    return true;
  }

  geoid.ensureGeoidReady().then(
    () => {
      isGeoidReady = true;
    },
    () => {}, // heights are then some tens of metres off
  );
  lifetime.add(showDataSource(viewer, dataSource, render));
  lifetime.add(models.destroy);
  lifetime.add(() => refresh([]));
  lifetime.add(listenToScene(viewer.scene.preRender, LOCAL_ADSB_ID, frame));
  lifetime.add(listenToScene(viewer.scene.postRender, LOCAL_ADSB_ID, models.measure));
  lifetime.add(
    clicks.listenForGlobeClicks(viewer, {
      layerId: LOCAL_ADSB_ID,
      owns: (id) => fleet.has(id),
      onClick: ({ id }) => select(id),
      onGroundClick: ({ gesture }) => isClickGesture(gesture) && selection.clear(),
      onOtherClick: ({ owner }) => owner !== 'trails' && selection.clear(),
    }),
  );

  return Object.freeze({
    aircraft: () => [...fleet.values()],
    selected: selection.current,
    refresh,
    frame,
    select,
    /** A type or a route has been found. */
    applyEnrichment(): void {
      for (const aircraft of fleet.values()) present(aircraft);
      selection.refresh();
      render.governorRequestRender('local-adsb-enrichment');
    },
  });
}
