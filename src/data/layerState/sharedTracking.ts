import { messageOf } from '../../../contract/messageOf.ts';
import { FOLLOWED_LAYERS, type FollowedLayer } from '../../app/followedLayers.ts';
import { joinSignals } from '../../lib/abort.ts';
import type { DataManager } from '../manager/dataManager.ts';
import type { TrackingTargetResult } from '../manager/managerEvents.ts';
import type { LayerState } from './layerStateCodec.ts';

interface ShareTrackingTarget extends FollowedLayer {
  readonly targetId: string | number;
}

type TrackingClassification =
  | 'pending'
  | 'followed'
  | 'cancelled'
  /** The link is older than the wait. */
  | 'expired'
  | 'unavailable'
  | 'source-unavailable';

/** How the restore of a shared follow stands. */
export interface TrackingRestoreStatus
  extends Partial<Omit<TrackingTargetResult, 'status' | 'targetId'>>,
    Partial<Omit<ShareTrackingTarget, 'layerId'>> {
  readonly status: TrackingTargetResult['status'] | 'pending' | 'skipped';
  readonly classification?: TrackingClassification;
  readonly reason?: string;
  /** The follow was taken out of the layer state. */
  readonly cleared?: boolean;
}

const TRACKING_WATCH_INTERVAL_MS = 1000;

export interface SharedTrackingOptions {
  readonly dataManager: DataManager;
  /** The state that a link or the browser's storage brought; null when there was none. */
  readonly readRestoredState: () => LayerState | null;
  /** Takes the new state into the link. */
  readonly replaceState: (state: LayerState) => void;
  readonly readCreatedAtMs: () => number | null;
  readonly onStatus: (status: TrackingRestoreStatus) => void;
  readonly now: () => number;
  readonly setTimer: (callback: () => void, ms: number) => unknown;
  readonly clearTimer: (id: unknown) => void;
}

export interface SharedTracking {
  restore(options?: { signal?: AbortSignal | null }): Promise<TrackingRestoreStatus>;
  waitForLayer(): Promise<void>;
  /** Ends the attempt that is running, if any. */
  revoke(reason: string): void;
  cancel(reason: string, options?: { clearSelection?: boolean }): boolean;
}

interface Watch {
  readonly target: ShareTrackingTarget;
  readonly probe: TrackingTargetResult;
  timer: unknown;
  dropAbortListener(): void;
}

/**
 * Follows the aircraft or satellite that a link names, or that was followed at the last visit. It may not be in the first answer of its feed, so the layer is
 * watched for a while; then the follow is given up. Whatever the user does with the layer or the camera ends it at once.
 */
export function createSharedTracking({
  dataManager,
  readRestoredState,
  replaceState,
  readCreatedAtMs,
  onStatus,
  now,
  setTimer,
  clearTimer,
}: SharedTrackingOptions): SharedTracking {
  const origin = 'share-restore';
  let controller = new AbortController();
  /** Raised by each attempt and each end of one. */
  let generation = 0;
  let watch: Watch | null = null;
  /** The first look for the followed thing is over; only a watch may go on. */
  let isSettled = false;

  async function restore({ signal = null }: { signal?: AbortSignal | null } = {}): Promise<TrackingRestoreStatus> {
    const target = readTarget();
    const status = target ? await seek(target, signal) : ({ status: 'skipped', reason: 'no-shared-target' } as const);
    isSettled = true;
    return status;
  }

  async function seek(target: ShareTrackingTarget, callerSignal: AbortSignal | null): Promise<TrackingRestoreStatus> {
    revoke('superseded-by-newer-restore');
    controller = new AbortController();
    const signal = joinSignals(controller.signal, callerSignal)!;
    const attempt = generation;

    const probe = await findTarget(target, signal);
    if (attempt !== generation || signal.aborted) {
      return { ...probe, status: 'cancelled', reason: reasonOf(signal, 'superseded') } as const;
    }
    switch (probe.status) {
      case 'found':
        return publish({ ...probe, ...target, classification: 'followed', cleared: false });
      case 'cancelled':
      case 'superseded':
      case 'destroyed':
        return probe;
      case 'missing':
      case 'source-unavailable':
        return beginWatch(target, probe, signal);
      default:
        return publish({ ...probe, ...target, classification: 'source-unavailable', cleared: clear(target) });
    }
  }

  async function waitForLayer(): Promise<void> {
    const target = readTarget();
    if (target) await dataManager.waitForLayerSettled(target.layerId);
  }

  async function findTarget(target: ShareTrackingTarget, signal: AbortSignal): Promise<TrackingTargetResult> {
    const { layerId } = target;
    const targetId = String(target.targetId);
    try {
      return await dataManager.resolveLayerTrackingTarget(layerId, targetId, { signal, origin });
    } catch (error) {
      const base = { layerId, targetId, origin, refreshSucceeded: false } as const;
      if (signal.aborted) return { ...base, status: 'cancelled', reason: reasonOf(signal, 'aborted') };
      return { ...base, status: 'source-unavailable', reason: messageOf(error) };
    }
  }

  /** The layer begins to follow by itself as soon as the object shows up; this waits until it does. */
  function beginWatch(
    target: ShareTrackingTarget,
    probe: TrackingTargetResult,
    signal: AbortSignal,
  ): TrackingRestoreStatus {
    const { layerId, optionKey, targetId, expiryWindowMs } = target;
    const attempt = generation;
    const startedAt = now();
    const record = { ...probe, ...target };
    let latched = false;
    let refusal = 'tracking restore latch rejected';
    try {
      latched = dataManager.setLayerParams(layerId, { [optionKey]: targetId }, { origin }) === true;
    } catch (error) {
      refusal = messageOf(error);
    }
    if (attempt !== generation || signal.aborted) {
      const reason = reasonOf(signal, 'superseded');
      if (latched) dataManager.cancelPendingLayerRestore(layerId, { origin, reason });
      return { ...record, status: 'cancelled', classification: 'cancelled', reason, cleared: false };
    }
    if (!latched) {
      const status = 'source-unavailable';
      return publish({ ...record, status, classification: status, reason: refusal, cleared: clear(target) });
    }

    const deadline = now() + expiryWindowMs;
    const onAbort = () => watch === current && revoke(reasonOf(signal, 'aborted'));
    signal.addEventListener('abort', onAbort, { once: true });
    const current: Watch = {
      target,
      probe,
      timer: setTimer(look, TRACKING_WATCH_INTERVAL_MS),
      dropAbortListener: () => signal.removeEventListener('abort', onAbort),
    };
    watch = current;
    return publish({ ...record, status: 'pending', classification: 'pending', cleared: false });

    function look(): void {
      if (watch !== current) return;
      if (!dataManager.isEffectivelyEnabled(layerId)) {
        revoke('owner-layer-disabled');
      } else if (isFollowed(target)) {
        endWatch();
        publish({ ...record, status: 'found', classification: 'followed', cleared: false });
      } else if (now() >= deadline) {
        endWatch();
        const classification = probe.status === 'missing' ? classifyMissing(target, startedAt) : 'source-unavailable';
        publish({ ...record, classification, cleared: clear(target) });
      } else {
        current.timer = setTimer(look, TRACKING_WATCH_INTERVAL_MS);
      }
    }
  }

  function classifyMissing({ expiryWindowMs }: ShareTrackingTarget, at: number): TrackingClassification {
    const createdAtMs = readCreatedAtMs();
    return createdAtMs !== null && at - createdAtMs > expiryWindowMs ? 'expired' : 'unavailable';
  }

  function endWatch(): Watch | null {
    const ended = watch;
    watch = null;
    if (ended) clearTimer(ended.timer);
    ended?.dropAbortListener();
    return ended;
  }

  function revoke(reason: string): void {
    const ended = endWatch();
    generation += 1;
    controller.abort(reason);
    if (!ended) return;
    const { target, probe } = ended;
    dataManager.cancelPendingLayerRestore(target.layerId, { origin, reason });
    publish({ ...probe, ...target, status: 'cancelled', classification: 'cancelled', reason, cleared: false });
  }

  /** A follow that has begun ends with the move that takes the camera from it: not every search finds a place. */
  function cancel(reason: string, { clearSelection = false } = {}): boolean {
    const target = clearSelection ? readTarget() : null;
    revoke(reason);
    isSettled = true;
    return target !== null && !isFollowed(target) && clear(target);
  }

  function isFollowed({ layerId, optionKey, targetId }: ShareTrackingTarget): boolean {
    return String(dataManager.getLayerParams(layerId)?.[optionKey] ?? '') === String(targetId);
  }

  /** Null once nothing is sought any more: what the state names from then on is the user's own choice. */
  function readTarget(): ShareTrackingTarget | null {
    const state = isSettled && !watch ? null : readRestoredState();
    for (const layer of FOLLOWED_LAYERS) {
      const targetId = state?.options[layer.optionOwner]?.[layer.optionKey];
      if (typeof targetId === 'string' || typeof targetId === 'number') return { ...layer, targetId };
    }
    return null;
  }

  /** Gives the follow up; false when the state follows something else by now. */
  function clear({ layerId, targetId, optionOwner, optionKey }: ShareTrackingTarget): boolean {
    const state = readRestoredState();
    const options = state?.options[optionOwner];
    if (!state || !options || String(options[optionKey] ?? '') !== String(targetId)) return false;
    replaceState({ ...state, options: { ...state.options, [optionOwner]: { ...options, [optionKey]: null } } });
    dataManager.setLayerParams(layerId, { [optionKey]: null }, { origin });
    return true;
  }

  function publish(status: TrackingRestoreStatus): TrackingRestoreStatus {
    onStatus(status);
    return status;
  }

  return { restore, waitForLayer, revoke, cancel };
}

function reasonOf(signal: AbortSignal, otherwise: string): string {
  return signal.aborted ? messageOf(signal.reason ?? otherwise) : otherwise;
}
