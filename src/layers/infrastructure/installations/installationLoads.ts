import { wrapLongitude } from '../../../../contract/geo.ts';
import { messageOf } from '../../../../contract/messageOf.ts';
import { isFeatureSourceUnavailable } from '../../../app/serverClient/featureOutcome.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import type { LoadedArea } from '../../../data/loadedArea.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import {
  type InstallationRecord,
  installationWithinViewport,
  isInBox,
  mergeNamedPoints,
} from './installationRecord.ts';
import { type InstallationsSource, isWideBox, type MappedSites } from './installationsSource.ts';
import type { Coverage, LoadArea } from './loadArea.ts';
import { placeCandidates, searchCircleOf, withoutMapped } from './placeCandidates.ts';

const FIRST_RETRY_MS = 30_000;
const MAX_RETRY_MS = 240_000;
const HINT = 'Bases load closer to the ground';
const SEARCH_FAILED = 'Google Places search unavailable; showing mapped sites';

const REASONS: Readonly<Record<string, string>> = {
  rate_limited: 'Overpass rate-limited',
  timeout: 'Overpass timed out',
  query_failed: 'Overpass could not complete the query',
  tiles_unavailable: 'Map tiles temporarily unavailable',
  names_unavailable: 'Mapped names temporarily unavailable',
};

export interface InstallationState {
  records: readonly InstallationRecord[];
  status: 'idle' | 'loading' | 'zoom-in' | 'ready' | 'stale' | 'empty' | 'unavailable';
  /** A failure, or a note on the answer. */
  error: string | null;
  failureReason: string | null;
  /** Milliseconds since 1970; 0 when no retry waits. */
  retryAt: number;
  lastUpdate: number | null;
  coverage: Coverage;
  /** Where the records are all that the source has. */
  loadedArea: LoadedArea;
  /** The answer that the records come from. */
  answer: MappedSites | null;
  hasSearchFailed: boolean;
}

export interface InstallationLoadsOptions {
  source: InstallationsSource;
  /** Null while the camera sees no ground. */
  getArea(): LoadArea | null;
  /** No exact list is asked for then: each view on the way would need a query of its own. */
  isCameraMoving?(): boolean;
  /** The records have changed, and should be drawn. */
  onRecords(): void;
  /** May hold a result back for a moment, until the ground under it is known. */
  prepare?(records: readonly InstallationRecord[]): Promise<unknown>;
}

/** When the sites are loaded, what is kept of each answer, and when a failed load is tried again. */
export function createInstallationLoads({
  source,
  getArea,
  isCameraMoving = () => false,
  onRecords,
  prepare,
}: InstallationLoadsOptions) {
  const state: InstallationState = {
    records: [],
    status: 'idle',
    error: null,
    failureReason: null,
    retryAt: 0,
    lastUpdate: null,
    coverage: { kind: 'viewport' },
    loadedArea: { parts: [], hint: HINT },
    answer: null,
    hasSearchFailed: false,
  };
  const request = new NewestRequest();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let retryDelayMs = 0;
  let followedKey = '';
  /** Of the load that runs, or has failed and will be repeated. */
  let askedBox: Bounds | null = null;
  /** Of the newest answer. */
  let shownBox: Bounds | null = null;
  /** What the last place search has found. */
  let candidates: readonly InstallationRecord[] = [];

  function interrupt(): void {
    request.cancel();
    askedBox = null;
    clearTimeout(timer);
    state.retryAt = 0;
  }

  async function load({ withSearch = false } = {}): Promise<void> {
    interrupt();
    const area = getArea();
    if (!area) {
      retryDelayMs = 0;
      Object.assign(state, { status: 'zoom-in', error: null });
      return;
    }
    const { signal } = request.start();
    const { box } = area;
    askedBox = box;
    // Behind an aircraft one load follows another, and the row would flicker.
    const isShown = ['ready', 'stale', 'empty'].includes(state.status) && shareIn(shownBox, box) > 0.9;
    if (withSearch || !isShown) state.status = 'loading';
    Object.assign(state, { error: null, hasSearchFailed: false });
    try {
      let answer = await source.getMappedSites(box, { signal });
      const isCut = answer.saturated && !answer.tileSource;
      const staysCut = isCut && !withSearch && isCameraMoving();
      if (isCut && !staysCut) answer = await source.getMappedSites(box, { exact: true, signal });
      const inView = ({ wide, records }: Pick<MappedSites, 'records' | 'wide'>) =>
        wide ? records : records.filter((record) => installationWithinViewport(record, box));
      let mapped = inView(answer);
      // The exact list of a moment ago may still have more of them.
      if (staysCut) {
        const known = inView(state).filter(({ pointOnly }) => !pointOnly);
        mapped = [...new Map([...known, ...mapped].map((site) => [site.id, site])).values()];
      }
      const search = withSearch && (await source.searchNearby(searchCircleOf(box), { signal }).catch(() => null));
      const searched = search ? placeCandidates(search.places) : candidates.filter((place) => isInBox(place, box));
      const found = withoutMapped(searched, mapped);
      await prepare?.([...mapped, ...found]);
      if (signal.aborted) return;
      if (search) candidates = searched;
      state.hasSearchFailed = search === null;
      apply(area, answer, [...mapped, ...found]);
      void answer.enrichment?.then(
        (named) => named && !signal.aborted && apply(area, named, [...inView(named), ...found]),
      );
    } catch (error) {
      if (!signal.aborted) fail(error);
    }
    if (!signal.aborted && state.retryAt === 0) askedBox = null;
  }

  function apply({ box, coverage }: LoadArea, answer: MappedSites, list: readonly InstallationRecord[]): void {
    const records = answer.wide ? list : mergeNamedPoints(state.records, list, box);
    const isStale = answer.status === 'stale';
    const notes = [
      isStale && `Serving cached mapped context · ${records[0]?.retrievedAt ?? 'date unknown'}`,
      answer.saturated && 'Too many mapped sites in view to list them all',
    ];
    retryDelayMs = 0;
    shownBox = box;
    const loadedArea = { parts: answer.wide || answer.saturated ? [] : [box], hint: HINT };
    Object.assign(state, { records, answer, coverage, loadedArea, lastUpdate: Date.now(), failureReason: null });
    state.status = records.length === 0 ? 'empty' : isStale ? 'stale' : 'ready';
    state.error = notes.find(Boolean) || null;
    onRecords();
  }

  function fail(error: unknown): void {
    const { failureReason = 'unavailable', retryAfterMs = 0 } = error as {
      failureReason?: string;
      retryAfterMs?: number;
    };
    Object.assign(state, {
      status: 'unavailable',
      failureReason,
      error: messageOf(error) || 'Installation context unavailable',
    });
    if (isFeatureSourceUnavailable(error)) return;
    retryDelayMs = Math.max(retryAfterMs, retryDelayMs > 0 ? Math.min(2 * retryDelayMs, MAX_RETRY_MS) : FIRST_RETRY_MS);
    state.retryAt = Date.now() + retryDelayMs;
    timer = setTimeout(load, retryDelayMs);
  }

  return {
    state: state as Readonly<InstallationState>,
    load,
    /**
     * Loads, unless the same was asked for last time. A wide view can turn while its box stays. False while this must wait
     * for the load that runs: a camera that orbits or follows something would end each one before its answer came.
     */
    follow(pose: string): boolean {
      const { box, coverage } = getArea() ?? {};
      const sides = box ? Object.values(box).map((side) => side.toFixed(6)) : 'wide';
      const key = `${coverage?.kind}:${sides}:${box && isWideBox(box) ? pose : ''}`;
      if (key === followedKey && !state.error) return true;
      // A closer view needn't wait for the answer to a wide one. A retry takes the view as it is by then.
      const isAsked = box && askedBox && Math.min(shareIn(askedBox, box), shareIn(box, askedBox)) > 0.5;
      if (isAsked) return state.retryAt > 0;
      followedKey = key;
      void load();
      return true;
    },
    /** The records stay for the next time. */
    stop(): void {
      interrupt();
      retryDelayMs = 0;
      followedKey = '';
      Object.assign(state, { status: 'idle', error: null, failureReason: null, coverage: { kind: 'viewport' } });
    },
  };
}

/** How much of a view lies in the box. */
function shareIn(box: Bounds | null, view: Bounds): number {
  if (!box) return 0;
  // Across the date line, east is less than west.
  const widthOf = ({ west, east }: Bounds) => (east < west ? 360 : 0) + east - west;
  const offset = wrapLongitude(view.west - box.west);
  const width = Math.min(widthOf(box), offset + widthOf(view)) - Math.max(0, offset);
  const height = Math.min(box.north, view.north) - Math.max(box.south, view.south);
  return (Math.max(0, width) * Math.max(0, height)) / (widthOf(view) * (view.north - view.south));
}

export function installationStatusMessage(state: Readonly<InstallationState>, count: number, now = Date.now()): string {
  const { status, retryAt, failureReason, coverage } = state;
  const reason = REASONS[failureReason ?? ''] ?? 'Overpass temporarily unavailable';
  if (status === 'loading') return failureReason ? 'Retrying mapped sites…' : 'Fetching mapped sites…';
  if (retryAt > 0)
    return `${reason} — ${retryAt > now ? `retrying in ${Math.ceil((retryAt - now) / 1_000)}s` : 'retry pending'}`;
  if (status === 'unavailable') return reason;
  if (status === 'zoom-in') return 'Zoom in to search mapped installations';
  if (status === 'idle') return 'Mapped sites not loaded';
  if (state.hasSearchFailed) return SEARCH_FAILED;
  if (state.answer?.status === 'stale') return 'Showing cached mapped sites';
  const where =
    coverage.kind === 'subject' ? `within ${Math.round(coverage.radiusM / 1_000)} km of the contact` : 'in view';
  return `${count || 'No'} mapped ${count === 1 ? 'site' : 'sites'} ${where}`;
}
