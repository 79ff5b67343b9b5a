import type { LayerServices } from '../../data/layerServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { moveAlong } from '../../overlay/camera/moveAlong.ts';
import { flyToWorldTarget } from '../../overlay/camera/worldFocus.ts';
import { isClickGesture } from '../../overlay/picking/clickGesture.ts';
import type { ContextEntity } from '../../overlay/selection/entityContext.ts';
import { AIS_LAYER_ID, type VesselDrawing } from './vesselDrawing.ts';
import { displayVesselName, updateSelectedVesselHud } from './vesselLabels.ts';
import { aisShipTypeName } from './vesselLook.ts';
import type { VesselRecord, VesselStore } from './vesselStore.ts';
import type { VesselsSource } from './vesselsSource.ts';
import { AIS_TRAIL_LOOK, startVesselTrail, type VesselTrail } from './vesselTrail.ts';

export const AIS_LAYER_NAME = 'Live AIS Vessels';

export interface VesselSelectionOptions extends Pick<LayerServices, 'context' | 'trails' | 'clicks' | 'navigation'> {
  viewer: GlobeViewer;
  store: VesselStore;
  drawing: VesselDrawing;
  source: VesselsSource;
  readSourceLabel(): string;
}

/** The one selected vessel, with its white arrow, card, HUD line, trail, and its record for the rest of the page. */
export class VesselSelection {
  readonly #options: VesselSelectionOptions;
  #selected: { readonly record: VesselRecord; readonly trail: VesselTrail } | null = null;
  #stopMovingAlong = () => {};

  constructor(options: VesselSelectionOptions) {
    this.#options = options;
  }

  get record(): VesselRecord | null {
    return this.#selected?.record ?? null;
  }

  /** Clicks select; the bare globe, Escape, and following something else deselect. */
  installInteraction(lifetime: Lifetime): void {
    const { viewer, clicks, store } = this.#options;
    lifetime.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId: AIS_LAYER_ID,
        owns: (id) => store.byMmsi.has(id),
        onClick: ({ id }) => this.selectAndFocus(id!),
        onGroundClick: ({ gesture }) => isClickGesture(gesture) && this.clear(),
      }),
    );
    lifetime.add(viewer.trackedEntityChanged.addEventListener(() => viewer.trackedEntity && this.clear()));
    document.addEventListener(
      'keydown',
      ({ key, defaultPrevented }) => key === 'Escape' && !defaultPrevented && this.clear(),
      { signal: lifetime.signal },
    );
  }

  /** Also flies to a vessel that is selected already. From then on the view moves along with it. */
  selectAndFocus(mmsi: string): void {
    const { viewer, store, drawing, navigation } = this.#options;
    const record = store.byMmsi.get(mmsi);
    if (!record) return;
    if (record !== this.record) this.select(record);
    const { position } = drawing.getVisual(record);
    const from = position.clone();
    const onArrival = () => {
      if (record === this.record) this.#stopMovingAlong = moveAlong(viewer, position, { from });
    };
    const target = { kind: 'vessel', id: mmsi, label: record.name || mmsi, position: from } as const;
    navigation.order('vessel', () => flyToWorldTarget(viewer, target, onArrival));
  }

  select(record: VesselRecord): void {
    const { viewer, drawing, trails, source, context } = this.#options;
    if (record !== this.record) {
      this.clear();
      const line = trails.createTrail(viewer, AIS_TRAIL_LOOK);
      const trail = startVesselTrail(record, {
        line,
        source,
        seaPosition: (lat, lon) => drawing.seaPosition(lat, lon),
      });
      this.#selected = { record, trail };
    }
    record.missedRefreshes = 0;
    drawing.setSelected(record);
    this.refresh();
    context.selectEntityContext(record as ContextEntity);
  }

  /** After a snapshot. */
  refresh(): void {
    if (!this.#selected) return;
    const { record, trail } = this.#selected;
    const { mmsi, type, speed, course, destination } = record;
    trail.appendFix();
    updateSelectedVesselHud(record);
    this.#options.context.registerEntityContext(record as ContextEntity, {
      id: `ais-${mmsi}`,
      layerId: AIS_LAYER_ID,
      layerName: AIS_LAYER_NAME,
      source: this.#options.readSourceLabel(),
      label: displayVesselName(record),
      latitude: record.lat,
      longitude: record.lon,
      properties: { mmsi, type: aisShipTypeName(type), speedKt: speed, course, destination },
    });
  }

  /** `evicted`: the vessel has left the feed. */
  clear({ evicted = false } = {}): void {
    if (!this.#selected) return;
    const { drawing, context } = this.#options;
    this.#stopMovingAlong();
    this.#selected.trail.destroy();
    this.#selected = null;
    drawing.setSelected(null);
    updateSelectedVesselHud(null);
    context.clearSelectedEntityContextForLayer(AIS_LAYER_ID, { evicted });
    context.removeEntityContextsForLayer(AIS_LAYER_ID);
  }
}
