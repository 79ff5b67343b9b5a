import { messageOf } from '../../contract/messageOf.ts';
import type { LayerStats } from './dataLayer.ts';

/** How a layer's feed is doing, in one word. */
export type FeedState = 'nominal' | 'loading' | 'degraded' | 'stale' | 'partial' | 'fallback' | 'unavailable';

export const FEED_STATE_LABELS: Readonly<Record<FeedState, string>> = Object.freeze({
  nominal: 'ON',
  loading: 'LOADING',
  degraded: 'DEGRADED',
  stale: 'STALE',
  partial: 'PARTIAL',
  fallback: 'FALLBACK',
  unavailable: 'UNAVAILABLE',
});

/** Worst first. */
const FEED_STATE_SEVERITY: Readonly<Record<string, number>> = Object.freeze({
  unavailable: 0,
  loading: 1,
  degraded: 2,
  stale: 3,
  partial: 4,
  fallback: 5,
  nominal: 6,
  off: 7,
});

/** Statuses of a healthy layer that has nothing to show. */
export const QUIET_FEED_STATUSES: readonly string[] = Object.freeze(['zoom-in', 'empty', 'idle']);
export const DOWN_FEED_STATUSES: readonly string[] = Object.freeze(['unavailable', 'offline', 'down', 'error']);
/** The military layer's source, which the flights layer falls back to when its own is down. */
const FALLBACK_SOURCE = /\badsb\.lol\b/i;

/** Derives the feed state from a layer's stats. The first matching rule decides. */
export function normalizeFeedState(stats?: LayerStats | null): FeedState {
  const { count, lastUpdate, fallback, mode, source, coverage, loading, stale, degraded, partial } = stats ?? {};
  const status = feedStatus(stats);
  const isQuiet = QUIET_FEED_STATUSES.includes(status);
  const hasData = (count ?? 0) > 0 || Boolean(lastUpdate);
  const hasFailed = feedError(stats) !== '' || stats?.unavailable === true || stats?.available === false;
  const feed = `${source ?? ''} ${coverage ?? ''}`;

  if (DOWN_FEED_STATUSES.includes(status) || (hasFailed && !hasData && !isQuiet)) return 'unavailable';
  if (loading) return 'loading';
  if (isQuiet) return stale ? 'stale' : 'nominal';
  if (fallback === true || status === 'fallback' || mode === 'sim' || /\bfallback\b/i.test(feed)) return 'fallback';
  if (typeof fallback !== 'boolean' && FALLBACK_SOURCE.test(feed)) return 'fallback';
  if (stale || status === 'stale') return 'stale';
  if (degraded || hasFailed) return 'degraded';
  return partial === true ? 'partial' : 'nominal';
}

/** Null when none of the states has a severity. */
export function worstFeedState(states: Iterable<string>): string | null {
  const ranked = [...states].filter((state) => Object.hasOwn(FEED_STATE_SEVERITY, state));
  return ranked.sort((a, b) => FEED_STATE_SEVERITY[a]! - FEED_STATE_SEVERITY[b]!)[0] ?? null;
}

export function feedStatus(stats?: LayerStats | null): string {
  return typeof stats?.status === 'string' ? stats.status.toLowerCase() : '';
}

/** What went wrong, for the user; empty when nothing did. */
export function feedError(stats?: LayerStats | null): string {
  const errors = [stats?.error, stats?.lastError, stats?.managerRefreshError];
  return errors.map((error) => messageOf(error)).find(Boolean) ?? '';
}
