import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { ChangeOrigin, DataLayer, LayerParams, SourceAvailability } from '../dataLayer.ts';
import type {
  BeforeDestroyEvent,
  ClearSelectedLayersResult,
  DataActivityEvent,
  DataChangeEvent,
  LayerLifecycleState,
  LayerRestoreResult,
  LayerRow,
  TrackingTargetResult,
  VisibilityGuard,
  VisibilityIntentOutcome,
  VisibilityRequestedEvent,
} from './managerEvents.ts';

export interface DataManagerOptions {
  allowQaRegistration?: boolean;
  getSourceAvailability?: (layerId: string) => SourceAvailability | null | undefined;
}

export interface VisibilityRequestOptions {
  origin?: ChangeOrigin;
  /** Withdraws the request. */
  signal?: AbortSignal | null;
  /** Returned with every event of this request. */
  notificationToken?: unknown;
}

export interface SerializationEntry {
  readonly id: string;
  readonly disposition: SerializationDisposition;
}

export type SerializationDisposition = 'enabled-only' | 'enabled+options' | 'enabled+mirrored-options' | 'local-only';

/** Owns every data layer: switches them, refreshes them, and tells everyone what became of it. */
export declare class DataManager {
  constructor(viewer: GlobeViewer, options?: DataManagerOptions);

  readonly viewer: GlobeViewer;
  /** In registration order. */
  readonly layers: ReadonlyMap<string, { readonly module: DataLayer }>;
  get registrationsFinalized(): boolean;

  register(layer: DataLayer): void;
  finalizeRegistrations(registry: readonly SerializationEntry[]): true;
  registerForQa(layer: DataLayer): string;
  unregisterForQa(layerId: string): Promise<boolean>;

  subscribe(listener: (event: DataChangeEvent) => void): () => void;
  subscribeVisibilityRequests(listener: (event: VisibilityRequestedEvent) => void): () => void;
  subscribeActivity(listener: (event: DataActivityEvent) => void): () => void;
  /** The layer is destroyed after every listener's promise. */
  subscribeBeforeDestroy(listener: (event: BeforeDestroyEvent) => unknown): () => void;
  addVisibilityGuard(guard: VisibilityGuard): () => void;

  getAll(): LayerRow[];
  isEnabled(layerId: string): boolean;
  /** The state the layer is heading for. */
  isEffectivelyEnabled(layerId: string): boolean;
  getEnabledLayerIds(): Set<string>;
  getLayerLifecycleState(layerId: string): LayerLifecycleState | null;
  refreshLayerStats(): void;

  /** True when the layer reached the state; never rejects. */
  setEnabled(layerId: string, enabled: boolean, options?: VisibilityRequestOptions): Promise<boolean | undefined>;
  toggle(layerId: string, options?: Omit<VisibilityRequestOptions, 'signal'>): Promise<boolean>;
  waitForLayerSettled(layerId: string): Promise<void>;
  clearSelectedLayers(options?: Omit<VisibilityRequestOptions, 'signal'>): Promise<ClearSelectedLayersResult>;
  _setEnabledWithIntent(
    layerId: string,
    enabled: boolean,
    options?: VisibilityRequestOptions,
  ): { intentEpoch: number | null; promise: Promise<boolean | undefined> };
  _waitForVisibilityIntent(layerId: string, intentEpoch: number): Promise<VisibilityIntentOutcome | null>;

  /** Runs one refresh that starts after this call; true when it succeeded. */
  refreshLayer(layerId: string, options?: { signal?: AbortSignal | null }): Promise<boolean>;
  resolveLayerTrackingTarget(
    layerId: string,
    targetId: string,
    options?: { signal?: AbortSignal | null; origin?: ChangeOrigin },
  ): Promise<TrackingTargetResult>;

  setLayerParams(layerId: string, params: LayerParams, options?: { origin?: ChangeOrigin }): boolean;
  getLayerParams(layerId: string): LayerParams | null;
  adoptLayerParams(layerId: string, params: LayerParams, options?: { origin?: ChangeOrigin }): boolean;
  adoptLayerVisibility(
    layerId: string,
    enabled: boolean,
    options?: { origin?: ChangeOrigin; adoptedFromSelection?: boolean },
  ): boolean;
  cancelPendingLayerRestore(layerId: string, options?: { origin?: ChangeOrigin; reason?: string }): boolean;

  /** Switches every layer to the state the list gives; throws when one didn't get there. */
  restoreEnabledLayerIds(
    layerIds: Iterable<string>,
    options?: VisibilityRequestOptions & { excludeLayerIds?: Iterable<string> },
  ): Promise<void>;
  restoreLayerState(
    layerId: string,
    state: { enabled?: boolean; params?: LayerParams | null },
    options?: { origin?: ChangeOrigin; signal?: AbortSignal | null },
  ): Promise<LayerRestoreResult>;

  destroyLayer(layerId: string): Promise<boolean>;
  destroyAll(): Promise<void>;
}
