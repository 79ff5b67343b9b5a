import { CustomDataSource } from '@cesium/engine';
import type { DataLayer } from '../../data/dataLayer.ts';
import { type AnalystRecord, wholeLimit } from '../../data/layerHooks.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import { createPolledFeed } from '../../data/polledFeed.ts';
import { showDataSource } from '../../data/showDataSource.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { earthquakeEntity, earthquakeLabelEntry } from './earthquakeLook.ts';
import type { EarthquakeEvent, EarthquakeSource } from './earthquakeSource.ts';

const EARTHQUAKE_OVERLAY_SOURCE_ID = 'earthquakes';

export interface EarthquakesLayerOptions extends Pick<LayerServices, 'overlay' | 'render'> {
  source: EarthquakeSource;
}

/** The earthquakes of the last day, each a disc with its magnitude, depth and age above it. */
export function createEarthquakesLayer({ source, overlay, render }: EarthquakesLayerOptions) {
  const discs = new CustomDataSource('earthquakes');
  const feed = createPolledFeed({ name: 'Earthquakes', load: (signal) => source.getSnapshot({ signal }), show });
  /** All that the layer holds while it is on. */
  let on: Lifetime | null = null;
  let drawn: readonly EarthquakeEvent[] = [];

  function show(events: readonly EarthquakeEvent[]): number {
    // Most polls bring nothing new, and discs that are made anew flicker.
    if (JSON.stringify(events) !== JSON.stringify(drawn)) {
      discs.entities.removeAll();
      for (const event of events) discs.entities.add(earthquakeEntity(event));
      drawn = events;
    }
    const labels = events.map((event) => earthquakeLabelEntry(event));
    overlay.setEntries(EARTHQUAKE_OVERLAY_SOURCE_ID, labels, { cohortLimit: 96, collisionCapacity: 48, moving: false });
    console.info(`[Data:Earthquakes] Updated: ${events.length} events (M2.5+)`);
    return events.length;
  }

  function disable(): void {
    on?.destroy();
    on = null;
  }

  return {
    id: 'earthquakes',
    name: 'Earthquakes (24h)',
    icon: '🌋',
    source: 'USGS',
    updateInterval: 60_000,

    enable(viewer) {
      disable();
      on = new Lifetime();
      on.add(showDataSource(viewer, discs, render));
      on.add(() => overlay.clearSource(EARTHQUAKE_OVERLAY_SOURCE_ID));
      on.add(feed.cancel);
    },
    /** Never refuses: a failure stands in the stats, and the manager asks again. */
    async update(_viewer, { signal }) {
      if (on) await feed.update(signal);
    },
    disable,
    destroy() {
      disable();
      feed.reset();
    },

    getStats: feed.getStats,
    getAnalystRecords: (limit) => (on ? drawn.slice(0, wholeLimit(limit)).map(earthquakeAnalystRecord) : []),
  } satisfies DataLayer;
}

function earthquakeAnalystRecord(event: EarthquakeEvent, index: number): AnalystRecord<'earthquakes'> {
  const { usgsId, lat, lon, mag, depthKm, time, place } = event;
  const id = usgsId?.trim() || `QUAKE-${String(index).padStart(4, '0')}`;
  return { id, lat, lon, magnitude: mag, depthKm, timeMs: time, place: place?.trim() || null };
}
