import type { ChangeOrigin, LayerParams, LayerStats } from '../dataLayer.ts';

export type LifecycleState = 'disabled' | 'enabling' | 'enabled' | 'disabling';

/** Where a transition stood when it ended, or what it was doing when it failed. */
export type VisibilityPhase =
  | 'queued'
  | 'adoption'
  | 'guard'
  | 'init'
  | 'params'
  | 'enable'
  | 'update'
  | 'settle'
  | 'disable'
  | 'cancel-enable-cleanup'
  | 'cancel-disable-compensation';

export type CancellationReason = 'superseded' | 'caller-abort' | 'resource-abort';

export interface VisibilityRequestOptions {
  origin?: ChangeOrigin;
  /** Withdraws the request. */
  signal?: AbortSignal | null;
  /** Returned with every event of this request. */
  notificationToken?: unknown;
}

/** What every event about one visibility request carries. */
export interface VisibilityChange {
  readonly layerId: string;
  /** The state asked for. */
  readonly enabled: boolean;
  readonly origin: ChangeOrigin;
  /** Counts the requests for this layer; the highest one decides. */
  readonly intentEpoch: number;
  /** Whatever the caller passed, so that it recognises its own request. */
  readonly notificationToken?: unknown;
}

export interface VisibilityCancellation {
  readonly intentEpoch: number;
  readonly phase: VisibilityPhase;
  readonly cancellationReason: CancellationReason;
  /** The newest request, when it is another one. */
  readonly successorIntentEpoch?: number;
  readonly successorEnabled?: boolean;
  readonly successorOrigin?: ChangeOrigin;
}

/** A request was made; sent before it is queued. */
export interface VisibilityRequestedEvent extends VisibilityChange {
  readonly type: 'visibility-requested';
}

export interface VisibilityWillChangeEvent extends VisibilityChange {
  readonly type: 'visibility-will-change';
}

interface ParamsChange {
  readonly layerId: string;
  readonly origin: ChangeOrigin;
  readonly paramsIntentEpoch: number;
}

interface RefreshChange {
  readonly layerId: string;
  readonly enabled: boolean;
  readonly refreshEpoch: number;
}

export type RefreshInvalidation = 'layer-disabled' | 'layer-destroyed' | 'invalidated';

/** What happened to one layer, step by step. */
export type DataChangeEvent =
  | VisibilityWillChangeEvent
  | (VisibilityChange & {
      readonly type: 'visibility-transition';
      readonly lifecycleState: 'enabling' | 'disabling';
      /** The state before. */
      readonly settledEnabled: boolean;
    })
  /** The layer is in the requested state. */
  | (VisibilityChange & {
      readonly type: 'visibility';
      /** The layer had changed by itself, and the change now counts as requested. */
      readonly adopted?: true;
      readonly adoptedFromSelection?: boolean;
    })
  | (VisibilityChange & { readonly type: 'visibility-blocked'; readonly reason: string })
  | (VisibilityChange & VisibilityCancellation & { readonly type: 'visibility-cancelled' })
  | (VisibilityChange & {
      readonly type: 'visibility-failed';
      readonly phase: VisibilityPhase;
      readonly error?: unknown;
    })
  | (RefreshChange & { readonly type: 'refresh-transition' | 'refresh' })
  | (RefreshChange & { readonly type: 'refresh-failed'; readonly phase: 'refresh'; readonly error: unknown })
  | (RefreshChange & { readonly type: 'refresh-cancelled'; readonly reason?: RefreshInvalidation })
  | (ParamsChange & { readonly type: 'params-requested'; readonly params: LayerParams })
  | (ParamsChange & {
      readonly type: 'params';
      /** All the layer's params afterwards. */
      readonly params: LayerParams;
      readonly requestedParams: LayerParams;
    })
  | (ParamsChange & {
      readonly type: 'params-cancelled';
      readonly cancellationReason: 'superseded';
      readonly successorParamsIntentEpoch: number;
      readonly successorOrigin: ChangeOrigin;
    })
  | (ParamsChange & { readonly type: 'params-failed'; readonly params: LayerParams; readonly error: unknown });

/** Coarse signals for whoever only draws. */
export type DataActivityEvent =
  | { readonly type: 'status' | 'destroy-all' }
  | { readonly type: 'data-updated' | 'visibility-settled' | 'params-settled'; readonly layerId: string };

export interface BeforeDestroyEvent {
  readonly type: 'before-destroy';
  readonly layerId: string;
}

/** Answers a reason to refuse the change, as text or as `{ reason }`; anything else lets it pass. */
export type VisibilityGuard = (change: VisibilityWillChangeEvent) => unknown;

export interface LayerLifecycleState {
  readonly enabled: boolean;
  readonly lifecycleState: LifecycleState;
  /** A clean-up failed, so the layer may be in either state. */
  readonly uncertain: boolean;
}

/** One layer as the panels and the agent see it. */
export interface LayerRow {
  readonly id: string;
  readonly name: string | undefined;
  readonly icon: string | undefined;
  readonly source: string | undefined;
  readonly showInTogglePanel: boolean;
  readonly requiresKeyId: string | null;
  readonly enabled: boolean;
  readonly lifecycleState: LifecycleState;
  readonly lifecycleUncertain: boolean;
  readonly stats: CompletedLayerStats;
}

/** A layer's statistics with the manager's own findings laid over them. */
export interface CompletedLayerStats extends LayerStats {
  count: number;
  lastUpdate: number | null;
  loading: boolean;
  refreshing: boolean;
  managerRefreshError: string | null;
}

/** What became of one visibility request. */
export interface VisibilityIntentOutcome {
  readonly intentEpoch: number;
  readonly enabled: boolean;
  readonly origin: ChangeOrigin;
  readonly phase: VisibilityPhase;
  readonly result: boolean;
  readonly error?: unknown;
  readonly settledEnabled: boolean;
  readonly uncertain: boolean;
  /** The layer ended in the requested state, without doubt. */
  readonly succeeded: boolean;
  readonly cancellationReason: CancellationReason | null;
  readonly successorIntentEpoch: number | null;
  readonly successorEnabled: boolean | null;
  readonly successorOrigin: ChangeOrigin | null;
}

export interface ClearSelectedLayersResult {
  readonly targetIds: readonly string[];
  readonly items: readonly ClearedLayer[];
  readonly clearedIds: readonly string[];
  readonly notClearedIds: readonly string[];
}

export interface ClearedLayer {
  readonly id: string;
  readonly requested: false;
  readonly cleared: boolean;
  readonly result: boolean | undefined;
  readonly error: unknown;
  /** Somebody asked for something else meanwhile. */
  readonly superseded: boolean;
  readonly enabled: boolean;
  readonly lifecycleState: LifecycleState | 'missing';
  readonly uncertain: boolean;
}

export interface LayerRestoreResult {
  readonly layerId: string;
  readonly targetEnabled: boolean;
  readonly origin: ChangeOrigin;
  readonly phase: VisibilityPhase | 'reserved' | 'unknown' | 'missing';
  readonly completionPhase?: VisibilityPhase | null;
  readonly settledEnabled: boolean;
  readonly lifecycleState: LifecycleState | 'missing';
  readonly lifecycleUncertain: boolean;
  readonly appliedOptions: LayerParams;
  readonly intentEpoch?: number | null;
  /** The request that finally decided the layer's state. */
  readonly authoritativeIntentEpoch?: number | null;
  readonly authoritativeEnabled?: boolean | null;
  readonly authoritativeOrigin?: ChangeOrigin | null;
  readonly paramsIntentEpoch?: number | null;
  readonly cancellationReason?: CancellationReason | null;
  readonly successorIntentEpoch?: number | null;
  readonly successorEnabled?: boolean | null;
  readonly successorOrigin?: ChangeOrigin | null;
  readonly errorClass: string | null;
  readonly error?: string;
  readonly persistenceWrite: false;
  readonly succeeded: boolean;
}

export interface TrackingTargetResult {
  readonly layerId: string;
  readonly targetId: string;
  readonly origin: ChangeOrigin;
  readonly refreshSucceeded: boolean;
  readonly status:
    | 'found'
    | 'missing'
    | 'source-unavailable'
    | 'cancelled'
    | 'superseded'
    | 'destroyed'
    | 'unavailable'
    | 'unsupported';
  readonly reason?: string;
  readonly errorClass?: string;
  readonly [field: string]: unknown;
}
