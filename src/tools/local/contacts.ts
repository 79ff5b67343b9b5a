/** What the tools know of the layers whose things can be followed. */

import type { DataLayer } from '../../data/dataLayer.ts';
import { type FeedStateSnapshot, feedStateSnapshots } from '../../data/feedProvenance.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { textOf } from './args.ts';

/** In the order in which they are searched. */
export const TRACKABLE_LAYERS = [
  { layerId: 'flights', kind: 'aircraft' },
  { layerId: 'military', kind: 'aircraft' },
  { layerId: 'ais-live-vessels', kind: 'vessel' },
  { layerId: 'satellites', kind: 'satellite' },
] as const;

/** What a layer says of one of its things; each layer has its own fields. */
export type LayerRecord = Readonly<Record<string, unknown>>;

export function layerOf<Layer = DataLayer>(dataManager: DataManager, layerId: string): Layer | undefined {
  return dataManager.layers.get(layerId)?.module as Layer | undefined;
}

export function findInLayer(dataManager: DataManager, layerId: string, query: string): LayerRecord | undefined {
  return (layerOf(dataManager, layerId)?.findByQuery?.(query) ?? undefined) as LayerRecord | undefined;
}

export function entityDisplayLabel(record: LayerRecord | undefined, fallback: string): string {
  const names = ['callsign', 'registration', 'name', 'icao24', 'mmsi', 'noradId'].map((key) => textOf(record?.[key]));
  return names.find(Boolean) ?? fallback;
}

export function feedOf(dataManager: DataManager, layerId: string): FeedStateSnapshot | undefined {
  return feedStateSnapshots(dataManager.getAll().filter(({ id }) => id === layerId))[0];
}

/** A sentence for a layer that is on while its feed is down, so that "nothing there" is not said of it. */
export function feedOutage(dataManager: DataManager, layerId: string): string | undefined {
  const feed = feedOf(dataManager, layerId);
  if (feed?.feedState !== 'unavailable') return undefined;
  return `${feed.name} is enabled, but ${feed.source ?? 'its feed'} is unavailable`;
}
