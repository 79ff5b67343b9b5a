import type { LoadedArea } from '../../../data/loadedArea.ts';
import type { AircraftSnapshotSource } from '../contacts.ts';

/** How the feed is doing, for the layer's row and for whoever waits for an aircraft. */
export interface FeedState {
  source: AircraftSnapshotSource;
  /** Aircraft on the globe after the last accepted snapshot. */
  count: number;
  /** When that snapshot was taken. */
  lastUpdate: number | null;
  /** The feed failed, or its snapshot is old or undated. */
  backoff: boolean;
  /** Not asked again before, in milliseconds since 1970; 0 is now. */
  retryAt: number;
  lastError: string | null;
  lastStatus: number | null;
  lastSource: string;
  lastCoverage: string;
  loadedArea: LoadedArea;
  /** Of requests under way. */
  readonly activeUpdateControllers: Set<AbortController>;
  refreshOutcome: RefreshOutcome;
}

/** What the last refresh said about who is in the air. */
export interface RefreshOutcome {
  /** Counts the refreshes. */
  readonly epoch: number;
  readonly status: 'unavailable' | 'source-unavailable' | 'accepted' | 'destroyed';
  /** Everyone in the snapshot, also those left to another layer. */
  readonly ids: ReadonlySet<string>;
  readonly source: string;
  readonly coverage: string;
}

const WORLDWIDE = 'worldwide upstream snapshot';

export function createFeedState(source: AircraftSnapshotSource): FeedState {
  const lastSource = source.label || 'Aircraft';
  return {
    source,
    count: 0,
    lastUpdate: null,
    backoff: false,
    retryAt: 0,
    lastError: null,
    lastStatus: null,
    lastSource,
    lastCoverage: WORLDWIDE,
    loadedArea: { parts: [] },
    activeUpdateControllers: new Set(),
    refreshOutcome: { epoch: 0, status: 'unavailable', ids: new Set(), source: lastSource, coverage: WORLDWIDE },
  };
}

/** Back to the beginning, but for the count of refreshes and those under way. */
export function resetFeed(feed: FeedState): void {
  const { activeUpdateControllers: _, refreshOutcome: __, ...fresh } = createFeedState(feed.source);
  Object.assign(feed, fresh);
}

/** Counts a refresh and says how it stands. */
export function beginRefresh(feed: FeedState, status: RefreshOutcome['status'] = 'source-unavailable'): number {
  const epoch = feed.refreshOutcome.epoch + 1;
  feed.refreshOutcome = { epoch, status, ids: new Set(), source: feed.lastSource, coverage: feed.lastCoverage };
  return epoch;
}

/** What the data panel shows. */
export function feedStats(feed: FeedState, nowMs = Date.now()) {
  return {
    count: feed.count,
    lastUpdate: feed.lastUpdate,
    stale: feed.backoff,
    error: feed.lastError,
    status: feed.lastStatus,
    retryInSec: feed.retryAt === 0 ? 0 : Math.max(0, Math.ceil((feed.retryAt - nowMs) / 1000)),
    source: feed.lastSource,
    coverage: feed.lastCoverage,
  };
}
