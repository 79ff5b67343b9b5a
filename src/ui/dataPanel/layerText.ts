import { providerKeyRequirement } from '../../../contract/keySetupCore.ts';
import { trimmedText } from '../../app/sources/readers.ts';
import type { LayerStats } from '../../data/dataLayer.ts';
import { formatAge } from '../../data/feedProvenance.ts';
import {
  FEED_STATE_LABELS,
  feedError,
  feedStatus,
  normalizeFeedState,
  QUIET_FEED_STATUSES,
} from '../../data/feedState.ts';
import type { LayerRow } from '../../data/manager/managerEvents.ts';
import { dataPanelDisplayName } from './layerGroups.ts';

/** The line under a layer's name: what it is, where it comes from and how old it is. */
export function describeLayer({ source: provider, lifecycleState, lifecycleUncertain, stats }: LayerRow): string {
  const source = trimmedText(stats.source) || provider;
  const status = trimmedText(stats.statusMessage);
  const loading = trimmedText(stats.loadingLabel);
  const state = normalizeFeedState(stats);
  const label = FEED_STATE_LABELS[state];
  const age = describeAge(stats.lastUpdate);
  const error = feedError(stats);
  const retryInSec = Number(stats.retryInSec);
  const join = (...parts: (string | undefined | false)[]) => parts.filter(Boolean).join(' · ');

  if (isMoving(lifecycleState)) return join(lifecycleState.toUpperCase(), source);
  if (lifecycleUncertain) return join('UNCERTAIN', source, 'lifecycle state requires reconciliation');
  if (error) {
    const isOld = state === 'degraded' && Boolean(stats.lastUpdate);
    return join(label, source, error, isOld && `data from ${age}`, retryInSec > 0 && `retry ${retryInSec}s`);
  }
  if (QUIET_FEED_STATUSES.includes(feedStatus(stats)) && status) return join(source, status);
  if (stats.loading) return join(source, loading || 'loading...');
  if (state === 'fallback') return join(label, source, loading || trimmedText(stats.coverage) || age);
  if (state === 'partial') return join(label, source, describeAccepted(stats), age);
  if (state === 'stale') return join(label, source, age, retryInSec > 0 && `retrying in ${retryInSec}s`);
  return join(source, loading || age);
}

/** How the layer's switch looks and reads. */
export function describeToggle(layer: LayerRow) {
  const { enabled, lifecycleState, lifecycleUncertain: uncertain, stats } = layer;
  const isGone = stats.sourceUnavailable === true;
  const moving = isMoving(lifecycleState);
  const feed = isGone ? 'unavailable' : enabled ? normalizeFeedState(stats) : null;
  const label = moving
    ? lifecycleState.toUpperCase()
    : uncertain
      ? 'UNCERTAIN'
      : feed === null
        ? 'OFF'
        : FEED_STATE_LABELS[feed];
  const title = isGone ? feedError(stats) || 'Data source unavailable' : layerKeyHint(layer);
  const classes = [
    'data-toggle-btn',
    enabled && 'active',
    moving && `transitioning ${lifecycleState}`,
    uncertain && 'lifecycle-uncertain',
    !uncertain && feed && `feed-${feed}`,
  ];
  return {
    label,
    title,
    accessibleName: `${dataPanelDisplayName(layer)}: ${label}${title && `. ${title}`}`,
    classes: classes.filter(Boolean).join(' '),
    state: moving ? lifecycleState : uncertain ? 'uncertain' : (feed ?? 'off'),
    isMoving: moving,
    /** A layer that lost its source can still be switched off. */
    isDisabled: moving || (isGone && !enabled),
  };
}

/** What the user can do about a missing provider key; empty when none is missing. */
function layerKeyHint({ requiresKeyId, stats }: Pick<LayerRow, 'requiresKeyId' | 'stats'>): string {
  return stats.keyRequired === true && requiresKeyId?.trim() ? providerKeyRequirement(requiresKeyId) : '';
}

export function formatLayerCount({ countLabel, count }: LayerStats): string {
  return trimmedText(countLabel) || (count ? formatCount(count) : '—');
}

export function formatCount(count: number): string {
  return count >= 1000 ? `${(count / 1000).toFixed(1)}K` : String(count);
}

function describeAge(time: number | null): string {
  return time ? formatAge(Math.floor((Date.now() - time) / 1000)) : 'never';
}

function describeAccepted({ acceptedRowCount: accepted, rawRowCount: received }: LayerStats): string {
  const isKnown = Number.isInteger(accepted) && Number.isInteger(received);
  return isKnown && Number(accepted) >= 0 && Number(received) > Number(accepted)
    ? `${accepted} of ${received} records accepted`
    : 'incomplete snapshot';
}

function isMoving(lifecycleState: LayerRow['lifecycleState']): boolean {
  return lifecycleState === 'enabling' || lifecycleState === 'disabling';
}
