import { TRANSIT_FEEDS } from '../../../../contract/transitFeeds.ts';
import type { LayerStats } from '../../../data/dataLayer.ts';
import type { TransitFeedStatus, TransitFleet } from './transitFleet.ts';

export const TRANSIT_GATE_M = 3_000_000;
/** Until an operator's feed is loaded. */
export const TRANSIT_SOURCE = 'Public transit';
export const TRANSIT_STALE_AFTER_MS = 90_000;

export function transitStats(
  { vehicles, statuses, lastUpdate }: TransitFleet,
  isGateOpen: boolean,
  now: number,
): LayerStats {
  const feeds = [...statuses.values()];
  const source = feeds.map(({ feed }) => feed.name).join(', ') || TRANSIT_SOURCE;
  const common = { source, count: vehicles.size, lastUpdate, error: null };
  if (feeds.length === 0) {
    const coverage = isGateOpen
      ? `No feed here yet · ${TRANSIT_FEEDS.length} regions available`
      : `Fly below ${(TRANSIT_GATE_M / 1000).toLocaleString()} km to a covered region`;
    return { ...common, status: 'zoom-in', coverage, statusMessage: coverage };
  }

  const ageMs = ({ upstreamAt }: TransitFeedStatus) => now - (upstreamAt ?? now);
  const isStale = (status: TransitFeedStatus) => status.stale || ageMs(status) > TRANSIT_STALE_AFTER_MS;
  const describe = (status: TransitFeedStatus) =>
    `${status.feed.name} ${status.count}${isStale(status) ? ` (${Math.round(ageMs(status) / 1000)}s old)` : ''}`;
  const failed = feeds.find(({ error }) => error);
  const stale = feeds.every(isStale);
  const isEmpty = vehicles.size === 0;
  return {
    ...common,
    coverage: feeds.map(describe).join(' · '),
    feeds: feeds.map(({ feed }) => feed.id),
    stale,
    degraded: !isEmpty && (failed !== undefined || (!stale && feeds.some(isStale))),
    loading: isEmpty && feeds.some(({ poll }) => poll),
    // The row says what is wrong also while the last vehicles are still shown.
    ...(!isEmpty && failed && { lastError: failed.error }),
    ...(isEmpty && failed && { error: failed.error, retryInSec: failed.retryInSec ?? undefined }),
  };
}
