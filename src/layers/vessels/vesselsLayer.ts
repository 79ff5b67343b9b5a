import type { Cartesian3 } from '@cesium/engine';
import type { DataLayer } from '../../data/dataLayer.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import type { Circle } from '../../data/loadedArea.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { AisFeed } from './aisFeed.ts';
import { AIS_TRANSPORT_STATUS_TEXT } from './feedStatus.ts';
import { type AisQueryArea, aisQueryAreaChanged, joinAreas, readAisQueryArea, subjectAreaOf } from './queryArea.ts';
import { AIS_LAYER_ID, VesselDrawing } from './vesselDrawing.ts';
import { createVesselQueries } from './vesselQueries.ts';
import { AIS_LAYER_NAME, VesselSelection } from './vesselSelection.ts';
import { VesselStore } from './vesselStore.ts';
import { VESSEL_ROWS, type VesselSnapshot, type VesselsSource } from './vesselsSource.ts';

const AIS_UPDATE_INTERVAL_MS = 60_000;
const RENDER_HOLD = 'ais-vessels';
const MAX_LABELS = 900;

type Services = 'overlay' | 'sprites' | 'focus' | 'geoid' | 'context' | 'trails' | 'clicks' | 'render' | 'navigation';

export interface AisVesselsLayerOptions extends Pick<LayerServices, Services | 'markSourcesChanged'> {
  source: VesselsSource;
  now?: () => number;
}

export type AisVesselsLayer = ReturnType<typeof createAisVesselsLayer>;

/** Ships that report over AIS, each an arrow on the sea. */
export function createAisVesselsLayer({ now = Date.now, ...services }: AisVesselsLayerOptions) {
  const { source, render, markSourcesChanged } = services;
  const store = new VesselStore({ now });
  const feed = new AisFeed({
    source,
    maxRows: VESSEL_ROWS,
    now,
    applySnapshot: reconcileVessels,
    countRecords: () => store.all.length,
  });
  /** From `init` to `destroy`. */
  let parts: { drawing: VesselDrawing; selection: VesselSelection } | null = null;
  /** All that the layer holds while it is on. */
  let on: Lifetime | null = null;
  /** Round the subject of the Global Context. */
  let subjectArea: Circle | null = null;

  function createParts(viewer: GlobeViewer) {
    const onActivate = (mmsi: string): void => selection.selectAndFocus(mmsi);
    const drawing = new VesselDrawing(viewer, { ...services, maxLabels: MAX_LABELS, onActivate });
    const readSourceLabel = () => feed.sourceLabel;
    const selection = new VesselSelection({ ...services, viewer, store, drawing, readSourceLabel });
    return { drawing, selection };
  }

  function reconcileVessels({ records, complete }: VesselSnapshot, areas: readonly AisQueryArea[]): void {
    const { drawing, selection } = parts!;
    store.reconcile(
      records,
      { complete, areas, selectedRecord: selection.record, cap: VESSEL_ROWS },
      {
        add: (record) => drawing.add(record),
        updated: (record) => drawing.update(record),
        remove: (record) => drawing.remove(record),
      },
    );
    if (selection.record && !store.byMmsi.has(selection.record.mmsi)) selection.clear({ evicted: true });
    selection.refresh();
    drawing.updateVisibility(true);
    markSourcesChanged('vessels: new snapshot');
  }

  function disable(): void {
    on?.destroy();
    on = null;
  }

  return {
    id: AIS_LAYER_ID,
    name: AIS_LAYER_NAME,
    icon: '◭',
    get source() {
      return feed.sourceLabel;
    },
    updateInterval: AIS_UPDATE_INTERVAL_MS,
    statsRefreshInterval: 1000,

    /** Takes another feed. Only before the layer is first switched on. */
    setSource(next: VesselsSource): void {
      if (parts) throw new Error('Configure the source before layer initialization');
      feed.source = next;
    },

    init(viewer) {
      parts ??= createParts(viewer);
    },
    enable(viewer) {
      if (on) return;
      const { drawing, selection } = parts!;
      on = new Lifetime();
      const readAreas = () => joinAreas(readAisQueryArea(viewer), subjectArea);
      let endSession = feed.beginSession(readAreas);
      on.add(() => endSession());
      // As when the layer is switched on: the first positions take a while, and the next poll may be a minute away.
      on.listen(globalThis.window, 'zlm:keys-updated', () => {
        if (!feed.getStats().error) return;
        endSession();
        endSession = feed.beginSession(readAreas);
        void feed.loadLivePositions();
      });
      on.add(listenToScene(viewer.camera.moveEnd, 'vessels: area', () => feed.refreshIfMoved()));
      on.add(listenToScene(viewer.scene.preRender, 'vessels', () => drawing.updateVisibility()));
      render.holdContinuousRender(RENDER_HOLD);
      on.add(() => render.releaseContinuousRender(RENDER_HOLD));
      drawing.setVisible(true);
      on.add(() => drawing.setVisible(false));
      selection.installInteraction(on);
      on.add(() => selection.clear());
      void drawing.liftOntoGeoid(on.signal);
    },
    update: () => feed.loadLivePositions(),
    /** The vessels stay, hidden, for the next time. */
    disable,
    destroy() {
      disable();
      parts?.drawing.destroy();
      parts = null;
      store.clear();
      feed.reset();
    },

    requiresKeyId: 'aisstream',
    getStats() {
      const stats = feed.getStats();
      return { ...stats, missingKey: stats.error === AIS_TRANSPORT_STATUS_TEXT.get('missing-key') };
    },
    ...createVesselQueries({
      store,
      getVisual: (record) => parts!.drawing.getVisual(record),
      getSelected: () => parts?.selection.record ?? null,
      isEnabled: () => on !== null,
    }),
    getLoadedArea: () => feed.getLoadedArea(),
    /** The ships round this position are loaded too, wherever the camera is. Null ends that. */
    setContextAnchor(position: Cartesian3 | null): boolean {
      const next = subjectAreaOf(position);
      if (!aisQueryAreaChanged(subjectArea, next)) return false;
      subjectArea = next;
      feed.refreshIfMoved();
      return true;
    },
    /** Without flying there. */
    selectById(id: string): boolean {
      const record = on && store.byMmsi.get(id.trim());
      if (record) parts!.selection.select(record);
      return Boolean(record);
    },
    clearSelection(): true {
      parts?.selection.clear();
      return true;
    },
  } satisfies DataLayer & Record<string, unknown>;
}
