import { LiveSourceError } from '../../../app/sources/liveSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { isAbort, joinSignals } from '../../../lib/abort.ts';
import type { AircraftQuery, AircraftSnapshot } from '../contacts.ts';
import { beginRefresh } from './feedRecord.ts';
import type { FleetTracking } from './fleetParts.ts';
import type { FleetState } from './fleetState.ts';
import type { ApplySnapshot } from './snapshotApplier.ts';

const FAILURE_BACKOFF_MS = 20_000;
const MINUTE_MS = 60_000;
const REGIONAL_HINT = 'For the moment aircraft load only around the view: fly there to see them';

export interface IngestionOptions {
  state: FleetState;
  /** What to ask the feed for. */
  getQuery: (viewer: GlobeViewer | null) => AircraftQuery;
  applySnapshot: ApplySnapshot;
  /** In place of a stale snapshot's age. */
  describeProblem?: (snapshot: AircraftSnapshot) => string | null;
  /** Names the source in the layer's row. */
  setSourceLabel: (source: string) => void;
  tracking: Pick<FleetTracking, 'applyPendingTrackingRestore'>;
}

/** Asks the feed for news. What goes wrong is kept for the layer's row, and the fleet flies on. */
export function createIngestion({
  state,
  getQuery,
  applySnapshot,
  setSourceLabel,
  tracking,
  describeProblem = describeAge,
}: IngestionOptions) {
  const { feed, rules, now } = state;
  /** The refresh whose answer came last; an answer to an earlier one is old. */
  let latestAnswered = 0;

  /** Rejects only when it was cancelled. */
  async function update(viewer: GlobeViewer | null, { signal: caller }: { signal?: AbortSignal | null } = {}) {
    const epoch = beginRefresh(feed);
    if (now() < feed.retryAt) {
      feed.backoff = true;
      return;
    }
    const controller = new AbortController();
    feed.activeUpdateControllers.add(controller);
    const signal = joinSignals(controller.signal, caller)!;
    try {
      signal.throwIfAborted();
      const snapshot = await feed.source.getSnapshot(getQuery(viewer), { signal });
      signal.throwIfAborted();
      if (epoch < latestAnswered) return;
      latestAnswered = epoch;
      accept(snapshot, viewer, epoch);
    } catch (error) {
      if (signal.aborted || isAbort(error)) throw new DOMException(`${rules.name} update aborted`, 'AbortError');
      if (epoch < latestAnswered) return;
      latestAnswered = epoch;
      fail(error);
    } finally {
      feed.activeUpdateControllers.delete(controller);
    }
  }

  function accept(snapshot: AircraftSnapshot, viewer: GlobeViewer | null, epoch: number): void {
    const { source, coverage, region, status, ageMs } = snapshot;
    feed.lastStatus = status ?? 200;
    feed.backoff = snapshot.stale || snapshot.freshness === 'unknown';
    feed.retryAt = 0;
    feed.lastError = describeProblem(snapshot);
    feed.lastSource = source;
    feed.lastCoverage = coverage;
    feed.loadedArea = region ? { parts: [region], hint: REGIONAL_HINT } : { parts: 'world' };
    setSourceLabel(source);

    const { count, ids } = applySnapshot(snapshot, viewer);
    feed.count = count;
    feed.lastUpdate = ageMs === null ? null : now() - ageMs;
    feed.refreshOutcome = { epoch, status: 'accepted', ids, source, coverage };
    console.info(`[Data:${rules.name}] Updated: ${count} aircraft`);
    tracking.applyPendingTrackingRestore();
  }

  function fail(error: unknown): void {
    console.warn(`[Data:${rules.name}] Fetch error:`, error);
    const known = error instanceof LiveSourceError ? error : null;
    feed.backoff = true;
    feed.retryAt = now() + (known?.retryAfterMs ?? FAILURE_BACKOFF_MS);
    feed.lastStatus = known?.status ?? null;
    feed.lastError = known?.message ?? 'Live data unavailable';
  }

  return Object.freeze({
    update,
    /** For news between the data manager's polls; nobody waits for it. */
    refreshSoon(viewer: GlobeViewer | null): void {
      update(viewer).catch(() => {}); // cancelled
    },
    abortActiveUpdates(): void {
      for (const controller of feed.activeUpdateControllers) controller.abort();
      feed.activeUpdateControllers.clear();
    },
  });
}

function describeAge({ ageMs, reason, stale, freshness }: AircraftSnapshot): string | null {
  if (!stale && freshness !== 'unknown') return null;
  const minutes = Math.max(2, Math.round((ageMs ?? 0) / MINUTE_MS));
  const age = ageMs === null ? 'Source snapshot time unavailable' : `Source snapshot ${minutes} min old`;
  return reason ? `${age} · ${reason}` : age;
}
