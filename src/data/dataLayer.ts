import type { MapStackController } from '../app/mapStacks/mapStackController.ts';
import type { SourceAvailability } from '../app/sources/sourceCatalog.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import type { LayerHooks } from './layerHooks.ts';
import type { DataManager } from './manager/dataManager.ts';
import type { RowControls } from './rowControls.ts';

/**
 * Who asked for a change. Explicit origins (user, voice, tool) win over restores, and only they change the saved state.
 */
export type ChangeOrigin =
  | 'programmatic'
  | 'user'
  | 'voice'
  | 'tool'
  | 'share-restore'
  | 'local-restore'
  | 'scene'
  | 'context-restore'
  | 'context-intent-replay'
  | 'teardown';

const UNASKED_ORIGINS: readonly ChangeOrigin[] = ['scene', 'share-restore', 'local-restore', 'context-restore'];

/** Whether somebody asked for the layer just now. Only then may its start move the camera. */
export function isAskedFor(origin: ChangeOrigin | undefined): boolean {
  return !origin || !UNASKED_ORIGINS.includes(origin);
}

export type LayerParamValue =
  string | number | boolean | null | readonly LayerParamValue[] | { readonly [key: string]: LayerParamValue };
export type LayerParams = Record<string, LayerParamValue>;

/** Exactly `false` rejects the step; anything else accepts it. */
type HookResult = unknown;

export interface LifecycleOptions {
  signal: AbortSignal | null;
  /** For `enable`: who asked for the layer. */
  origin?: ChangeOrigin;
}

/**
 * One layer of data on the globe: a plain object that the data manager owns, switches and refreshes.
 * Hooks of one layer never overlap. `disable` may be called twice, and without a completed `enable`.
 */
export interface DataLayer extends LayerHooks {
  /** Stable, kebab-case, unique. */
  readonly id: string;
  readonly name?: string;
  /** A character for the row's text. What the user sees in its place is named in `dataPanel.css`. */
  readonly icon?: string;
  readonly source?: string;
  /** Only `false` hides the row. */
  readonly showInTogglePanel?: boolean;
  /** The provider whose key the layer needs, such as "firms". */
  readonly requiresKeyId?: string | null;
  /** Milliseconds between polls; wins over `updateInterval` when positive. */
  readonly refreshInterval?: number;
  /** Milliseconds between polls; exactly 0 asks for a status tick instead. */
  readonly updateInterval?: number;
  /** For a layer that loads by itself and not by polls: after a failure, `update` is called at least this often. */
  readonly maxRetryInterval?: number;
  /** Milliseconds between status ticks. */
  readonly statsRefreshInterval?: number;

  init?(viewer: GlobeViewer, options: LifecycleOptions): HookResult;
  enable?(viewer: GlobeViewer, options?: LifecycleOptions): HookResult;
  update?(viewer: GlobeViewer, options: LifecycleOptions): HookResult;
  disable?(viewer: GlobeViewer, options?: LifecycleOptions): HookResult;
  destroy?(viewer: GlobeViewer): HookResult;

  setParams?(params: LayerParams, context: { origin: ChangeOrigin; paramsIntentEpoch: number }): HookResult;
  getParams?(): LayerParams | null;

  getStats?(): LayerStats;
  getSourceAvailability?(): SourceAvailability | null | undefined;
  setLifecyclePresentation?(presentation: LifecyclePresentation): void;

  cancelPendingRestore?(cancellation: RestoreCancellation): void;
  cancelPendingTrackingRestore?(cancellation: RestoreCancellation): void;
  resolveTrackingRestoreTarget?(
    targetId: string,
    options: { signal?: AbortSignal | null; origin: ChangeOrigin; refreshSucceeded: boolean },
  ): TrackingRestoreResult | Promise<TrackingRestoreResult>;

  getRowControls?(): RowControls | null;
  setRowControlsListener?(listener: (() => void) | null): void;

  attachDataManager?(manager: DataManager): void;
  attachMapStackController?(controller: MapStackController): void;
}

/** A layer's status. Further fields pass through to the panels untouched. */
export interface LayerStats {
  count?: number;
  /** Milliseconds since 1970. */
  lastUpdate?: number | null;
  error?: unknown;
  lastError?: unknown;
  unavailable?: boolean;
  available?: boolean;
  loading?: boolean;
  refreshing?: boolean;
  /** A word for how the layer is doing, or the last HTTP status. */
  status?: string | number | null;
  /** Set by the data manager. */
  sourceUnavailable?: boolean;
  /** Set by the data manager. */
  managerRefreshError?: string | null;
  stale?: boolean;
  degraded?: boolean;
  partial?: boolean;
  fallback?: boolean;
  mode?: string;
  source?: string;
  coverage?: string;
  statusMessage?: string;
  [field: string]: unknown;
}

export interface LifecyclePresentation {
  lifecycleState: string;
  enabled: boolean;
  uncertain: boolean;
}

export interface RestoreCancellation {
  origin: ChangeOrigin;
  reason: string;
}

export interface TrackingRestoreResult {
  status: 'found' | 'missing' | 'source-unavailable' | 'cancelled' | 'superseded' | 'destroyed';
  [field: string]: unknown;
}
