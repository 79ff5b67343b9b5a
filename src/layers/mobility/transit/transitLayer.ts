import { TRANSIT_FEEDS } from '../../../../contract/transitFeeds.ts';
import type { DataLayer } from '../../../data/dataLayer.ts';
import { wholeLimit } from '../../../data/layerHooks.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { watchVisualStyle } from '../visualStyle.ts';
import { transitArea } from './transitAreas.ts';
import { TransitSession, type TransitSessionOptions } from './transitSession.ts';
import { TRANSIT_SOURCE } from './transitStats.ts';
import { describeVehicle, transitAnalystRecord } from './transitTexts.ts';
import { createClocks } from './transitVehicle.ts';

export type TransitLayerOptions = Omit<TransitSessionOptions, 'clocks' | 'onStatus'>;

/** The buses, trams, trains and ferries of the feeds near the view, played back a little behind real time. */
export function createTransitLayer(options: TransitLayerOptions) {
  let initialised: Lifetime | null = null;
  let session: TransitSession | null = null;
  let dataManager: DataManager | null = null;
  let style = 'normal';

  function setStyle(next: string): void {
    style = next;
    session?.setStyle(style);
  }

  function disable(): void {
    const ending = session;
    session = null;
    ending?.destroy();
  }

  return {
    id: 'transit',
    name: 'Transit',
    icon: '🚌',
    source: TRANSIT_SOURCE,
    updateInterval: 15_000,

    init() {
      initialised = new Lifetime();
      watchVisualStyle(initialised, setStyle, { vision: true });
      console.info(`[Data:Transit] Initialized with ${TRANSIT_FEEDS.length} GTFS-RT feeds`);
    },
    enable(viewer) {
      disable();
      session = new TransitSession(viewer, {
        ...options,
        clocks: createClocks(),
        onStatus: () => dataManager?.refreshLayerStats(),
      });
      session.setStyle(style);
    },
    update: () => session?.fleet.pollAll(),
    disable,
    destroy() {
      disable();
      initialised?.destroy();
    },
    attachDataManager(manager) {
      dataManager = manager;
    },

    getLoadedArea: () => transitArea(session?.fleet.loadedFeedIds ?? []),
    getStats: () => session?.getStats() ?? { count: 0, lastUpdate: null, error: null, source: TRANSIT_SOURCE },
    getDetectableObjects: (request = {}) => session?.getDetectableObjects(request) ?? [],
    getAnalystRecords: (limit) =>
      [...(session?.fleet.vehicles.values() ?? [])]
        .slice(0, wholeLimit(limit, Number.POSITIVE_INFINITY))
        .map(transitAnalystRecord),
    describeThing(id) {
      const vehicle = session?.fleet.vehicles.get(id);
      return vehicle && describeVehicle(vehicle);
    },
    clearSelection: () => session?.select(null),
  } satisfies DataLayer;
}
