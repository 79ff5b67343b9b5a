import { providerKeyRequirement } from '../../../contract/keySetupCore.ts';
import { messageOf } from '../../../contract/messageOf.ts';
import { DOWN_FEED_STATUSES, QUIET_FEED_STATUSES } from '../../data/feedState.ts';
import type { DataChangeEvent, LayerRow } from '../../data/manager/managerEvents.ts';

/** Loads shorter than this are not worth a word. */
const LOADING_SHOW_DELAY_MS = 160;
const LOADING_OUTCOME_HIDE_MS = 2200;
const LOADING_ERROR_HIDE_MS = 5000;
const READING_MS_PER_LETTER = 75;
const LOADING_LONG_MS = 30_000;

const CAMERAS = 'alpr-cameras';
const INSTALLATIONS = 'military-installations';

/** What the status line needs to know of one layer. */
export interface LayerLoad {
  readonly id: string;
  readonly label: string;
  readonly isOn: boolean;
  readonly isLoading: boolean;
  readonly isEnabling: boolean;
  readonly isDisabling: boolean;
  /** It loads, but shows data already. */
  readonly isRefresh: boolean;
  readonly error: string | null;
  /** Something stands in the way: an error, a service that is down, a missing key. */
  readonly isFailing: boolean;
  /** Which key it lacks, in words; null when that is not its trouble. */
  readonly keyNeed: string | null;
  /** For searches of the map, which wait after a refusal and say so. */
  readonly search: SearchState | null;
}

interface SearchState {
  /** Milliseconds since 1970; 0 when it doesn't wait. */
  readonly retryAt: number;
  readonly isRetrying: boolean;
  readonly message: string | null;
}

type LoadOutcome = 'complete' | 'cancelled' | 'needs-key' | 'error';
type LoadOperation = 'loading' | 'refresh' | 'disabling';

/** Layers that load at the same time are told of together. */
export type LoadBatch =
  | { readonly phase: 'idle' }
  | (BatchSoFar & { readonly phase: 'loading' })
  | (BatchSoFar & { readonly phase: 'ended'; readonly outcome: LoadOutcome; readonly hideAt: number });

interface BatchSoFar {
  readonly startedAt: number;
  /** Every layer that loaded since, in the order in which they began. */
  readonly ids: readonly string[];
  /** Those of them that were being switched on. */
  readonly enablingIds: readonly string[];
  /** How each layer fared last: a retry that succeeds makes up for the failure before it. */
  readonly outcomes: Readonly<Record<string, LoadOutcome>>;
  readonly operation: LoadOperation;
}

export interface StatusView {
  readonly state: string;
  readonly label: string;
  readonly detail: string;
}

export interface StatusNotice extends StatusView {
  /** Stays until it is replaced or withdrawn. */
  readonly persistent: boolean;
  /** Null until it is first seen: a notice that had to wait keeps its full time. */
  hideAt: number | null;
}

export const IDLE_BATCH: LoadBatch = { phase: 'idle' };

export function describeLayerLoad({ id, name, enabled, lifecycleState, requiresKeyId, stats }: LayerRow): LayerLoad {
  const status = String(stats.status ?? '').toLowerCase();
  const isDisabling = lifecycleState === 'disabling';
  const isLoading = isDisabling || lifecycleState === 'enabling' || stats.loading || stats.refreshing;
  const isSearch = id === CAMERAS || id === INSTALLATIONS;
  // A search that is being switched off breaks off, which is no failure.
  const error = isSearch && isDisabling ? null : errorText(stats, QUIET_FEED_STATUSES.includes(status));
  const isDown = stats.unavailable === true || stats.available === false || DOWN_FEED_STATUSES.includes(status);
  const needsKey = stats.keyRequired === true || stats.missingKey === true;
  return {
    id,
    label: name || id,
    isOn: enabled,
    isLoading,
    isEnabling: lifecycleState === 'enabling',
    isDisabling,
    isRefresh: isLoading && enabled && (stats.refreshing || stats.lastUpdate != null || stats.count > 0),
    error,
    isFailing: error !== null || (isDown && !(isSearch && isDisabling)) || needsKey,
    keyNeed: needsKey ? providerKeyRequirement(requiresKeyId ?? '') || `${name || id} needs a key` : null,
    search:
      isSearch && enabled && !isDisabling
        ? {
            retryAt: Number(stats.retryAt) || 0,
            isRetrying: stats.retrying === true,
            message: stats.statusMessage ?? null,
          }
        : null,
  };
}

/** Follows the batch through one look at the layers and, when there was one, one event. */
export function stepLoadBatch(
  batch: LoadBatch,
  layers: readonly LayerLoad[],
  now: number,
  event: DataChangeEvent | null = null,
): LoadBatch {
  const active = layers.filter(({ isLoading }) => isLoading);
  const running = batch.phase === 'loading' ? batch : null;
  if (active.length === 0 && !running) return batch.phase === 'ended' && now < batch.hideAt ? batch : IDLE_BATCH;

  const ids = [...new Set([...(running?.ids ?? []), ...active.map(({ id }) => id)])];
  const enablingIds = ids.filter(
    (id) => running?.enablingIds.includes(id) || active.some((layer) => layer.id === id && layer.isEnabling),
  );
  // A missing key is told when its layer is switched on, and not again at every poll.
  const failureOf = (id: string): LoadOutcome | null => {
    if (!layers.some((layer) => layer.id === id && layer.keyNeed)) return 'error';
    return enablingIds.includes(id) ? 'needs-key' : null;
  };
  const told = event && ids.includes(event.layerId) ? outcomeOf(event) : null;
  const eventOutcome = told === 'error' ? failureOf(event!.layerId) : told;
  // While a layer loads, its error is still that of the attempt before.
  // One that was switched off keeps it too, but went off as asked.
  const failing = layers.filter(
    ({ id, isFailing, isLoading, isOn }) =>
      isFailing && !isLoading && ids.includes(id) && (isOn || enablingIds.includes(id)),
  );
  const outcomes = { ...running?.outcomes };
  for (const { id } of failing) outcomes[id] = failureOf(id) ?? 'complete';
  if (eventOutcome) outcomes[event!.layerId] = eventOutcome;
  const soFar = { startedAt: running?.startedAt ?? now, ids, enablingIds, outcomes };
  if (active.length > 0) return { ...soFar, phase: 'loading', operation: operationOf(active) };

  const ended = worstOutcome(Object.values(outcomes));
  if (ended === 'complete' && now < soFar.startedAt + LOADING_SHOW_DELAY_MS) return IDLE_BATCH;
  return {
    ...soFar,
    phase: 'ended',
    operation: running!.operation,
    outcome: ended,
    hideAt: now + (ended === 'error' || ended === 'needs-key' ? LOADING_ERROR_HIDE_MS : LOADING_OUTCOME_HIDE_MS),
  };
}

/** Null when there is nothing to tell. `clock` is the wall clock, against which searches count down. */
export function loadingStatusView(
  batch: LoadBatch,
  layers: readonly LayerLoad[],
  now: number,
  clock = Date.now(),
): StatusView | null {
  const active = layers.filter(({ isLoading }) => isLoading);
  const waiting = active.length === 0 && waitingSearch(batch, layers, clock);
  if (waiting) return waiting;
  if (batch.phase === 'idle') return null;
  if (batch.phase === 'ended' && batch.outcome === 'needs-key') {
    // All that can load has loaded, so this is a hint and no failure.
    const needs = layers.flatMap(({ id, keyNeed }) => (keyNeed && batch.ids.includes(id) ? [keyNeed] : []));
    return needs.length > 0 ? { state: 'retry', label: 'KEY REQUIRED', detail: needs.join(' · ') } : null;
  }
  if (batch.phase === 'ended') return { state: batch.outcome, label: endingOf(batch), detail: '' };
  if (now < batch.startedAt + LOADING_SHOW_DELAY_MS) return null;

  const only = active.length === 1 && batch.operation !== 'disabling' ? active[0]! : null;
  if (only && (only.id === CAMERAS || only.id === INSTALLATIONS)) {
    const what = only.id === CAMERAS ? 'ALPR CAMERAS' : 'MAPPED SITES';
    const label = `${only.search?.isRetrying ? 'RETRYING' : 'FETCHING'} ${what}`;
    return { state: 'loading', label, detail: 'OpenStreetMap · Overpass' };
  }
  const more = active.length > 2 ? ` +${active.length - 2}` : '';
  return {
    state: now >= batch.startedAt + LOADING_LONG_MS ? 'long' : batch.operation,
    label: OPERATION_LABELS[batch.operation],
    detail: active.slice(0, 2).map(({ label }) => label).join(' · ') + more, // biome-ignore format: reads as one text
  };
}

export function makeStatusNotice(
  text: string,
  { state = 'error', detail = '', persistent = false }: { state?: string; detail?: string; persistent?: boolean } = {},
): StatusNotice | null {
  const label = text.trim();
  return label ? { state, label, detail: detail.trim(), persistent, hideAt: null } : null;
}

/** Failures come before a notice, and a notice before the usual coming and going. */
export function composeStatusLine(
  notice: StatusNotice | null,
  status: StatusView | null,
  now: number,
): StatusView | null {
  if (!notice || status?.state === 'error' || status?.state === 'retry') return status;
  const readingMs = READING_MS_PER_LETTER * (notice.label.length + notice.detail.length);
  if (!notice.persistent) notice.hideAt ??= now + Math.max(LOADING_ERROR_HIDE_MS, readingMs);
  return isNoticeOver(notice, now) ? status : notice;
}

export function isNoticeOver(notice: StatusNotice, now: number): boolean {
  return notice.hideAt !== null && now >= notice.hideAt;
}

const OPERATION_LABELS: Record<LoadOperation, string> = {
  loading: 'LOADING LIVE DATA',
  refresh: 'REFRESHING LIVE DATA',
  disabling: 'TURNING OFF LIVE DATA',
};

function endingOf({ outcome, operation, ids }: Extract<LoadBatch, { phase: 'ended' }>): string {
  if (outcome === 'error') return 'LOAD FAILED';
  if (outcome === 'cancelled') return 'LOAD CANCELLED';
  if (operation === 'disabling') return 'LIVE DATA OFF';
  return ids.length === 1 && ids[0] === INSTALLATIONS ? 'MAPPED SITES LOADED' : 'LOAD COMPLETE';
}

/** A search of the map that waits for its next try, unless another layer's failure has to be told. */
function waitingSearch(batch: LoadBatch, layers: readonly LayerLoad[], clock: number): StatusView | null {
  const { ids, outcomes }: Pick<BatchSoFar, 'ids' | 'outcomes'> =
    batch.phase === 'idle' ? { ids: [], outcomes: {} } : batch;
  for (const searchId of [CAMERAS, INSTALLATIONS]) {
    const layer = layers.find(({ id, search }) => id === searchId && search && search.retryAt > 0);
    const isOther = (id: string) => id !== searchId;
    const othersFail =
      Object.keys(outcomes).some((id) => outcomes[id] === 'error' && isOther(id)) ||
      layers.some(({ id, isFailing }) => isFailing && isOther(id) && ids.includes(id));
    if (!layer || othersFail) continue;
    if (searchId === INSTALLATIONS) {
      const [label = '', detail = ''] = (layer.search!.message ?? '').split(' — ');
      return { state: 'retry', label: label.toUpperCase(), detail };
    }
    const seconds = Math.max(0, Math.ceil((layer.search!.retryAt - clock) / 1000));
    return {
      state: 'retry',
      label: (layer.error ?? 'Overpass temporarily unavailable').toUpperCase(),
      detail: `ALPR cameras · ${seconds > 0 ? `retrying in ${seconds}s` : 'retry pending'}`,
    };
  }
  return null;
}

function operationOf(active: readonly LayerLoad[]): LoadOperation {
  if (active.every(({ isDisabling }) => isDisabling)) return 'disabling';
  return active.every(({ isRefresh }) => isRefresh) ? 'refresh' : 'loading';
}

function outcomeOf(event: DataChangeEvent): LoadOutcome | null {
  if ('error' in event && event.error) return 'error';
  switch (event.type) {
    case 'visibility-failed':
    case 'refresh-failed':
      return 'error';
    case 'visibility-cancelled':
      return 'cancelled';
    case 'visibility':
    case 'refresh':
      return 'complete';
    default:
      return null;
  }
}

function worstOutcome(outcomes: readonly LoadOutcome[]): LoadOutcome {
  return (['error', 'needs-key', 'cancelled'] as const).find((outcome) => outcomes.includes(outcome)) ?? 'complete';
}

function errorText({ error, lastError, managerRefreshError }: LayerRow['stats'], isQuiet: boolean): string | null {
  const text = (!isQuiet && error) || lastError || managerRefreshError;
  return text ? String(messageOf(text)) : null;
}
