import { messageOf } from '../../../contract/messageOf.ts';
import { FOLLOWED_LAYERS, followedLayer } from '../../app/followedLayers.ts';
import { type SafeStorage, safeStorage } from '../../lib/storage.ts';
import type { DataManager } from '../manager/dataManager.ts';
import type { CancellationReason, DataChangeEvent, LayerRestoreResult } from '../manager/managerEvents.ts';
import {
  cloneLayerState,
  createDefaultLayerState,
  LAYER_STATE_STORAGE_KEY,
  type LayerOptions,
  type LayerState,
  layerOptionsForRestore,
  normalizeLayerState,
  parseStoredLayerState,
  serializeStoredLayerState,
} from './layerStateCodec.ts';
import { type OptionValue, optionSpecs } from './optionSpecs.ts';
import {
  isExplicitLayerStateOrigin,
  LAYER_RESTORE_ORIGINS,
  LAYER_STATE_REGISTRY,
  type LayerStateRow,
  REGISTRY_BY_ID,
} from './registry.ts';
import { createSharedTracking, type SharedTracking, type TrackingRestoreStatus } from './sharedTracking.ts';

/** Where the layer state of this page came from. A link without usable layers gives the defaults. */
export type LayerStateSource = 'defaults' | 'share' | 'local' | 'legacy-share';

/** Whoever writes the layer state into the page's address. */
export interface LayerStateLinks {
  setLayerStateProvider(read: (() => LayerState) | null): void;
  onLayerStateChange(): void;
}

/** A context mode shows its own layers, and only puts those of the user aside. */
export interface ShownMode {
  /** The layers that links carry in place of the user's own; null outside a mode. */
  readLayerIds(): readonly string[] | null;
  /** The user's own layers, when the page was reloaded in a mode. */
  readonly reloadedLayers: LayerState | null;
  /** Told of every change of the user's own layers. */
  keepLayers(state: LayerState): void;
}

export interface LayerStateCoordinatorOptions {
  storage?: SafeStorage;
  onDurableStateChange?: (state: LayerState) => void;
  onTrackingRestoreStatus?: (status: TrackingRestoreStatus) => void;
  shownMode?: ShownMode;
  /** The browser refused to keep a change. */
  onSaveFailed?: () => void;
  now?: () => number;
  setTimer?: (callback: () => void, ms: number) => unknown;
  clearTimer?: (id: unknown) => void;
}

/** What became of one layer at a restore; some never reach the data manager. */
export type RestoredLayer = Omit<LayerRestoreResult, 'phase' | 'cancellationReason'> & {
  readonly phase: LayerRestoreResult['phase'] | 'coordinator';
  readonly cancellationReason?: CancellationReason | 'destroyed' | null;
};

type RestoreOrigin = (typeof LAYER_RESTORE_ORIGINS)[keyof typeof LAYER_RESTORE_ORIGINS];

interface RestoreTarget {
  readonly options: LayerOptions;
  readonly enabled: boolean;
  readonly origin: RestoreOrigin;
}

/**
 * Owns the layers and options that the user wants: restores them from a link or from the browser when the page opens,
 * and keeps every change that a person makes. Restores and programmatic changes alter neither link nor storage.
 */
export class LayerStateCoordinator {
  /** The running or last restore. */
  restorePromise: Promise<RestoredLayer[]> = Promise.resolve([]);
  lastRestoreResults: RestoredLayer[] = [];

  readonly #dataManager: DataManager;
  readonly #links: LayerStateLinks | null | undefined;
  readonly #options: LayerStateCoordinatorOptions;
  readonly #storage: SafeStorage;
  readonly #tracking: SharedTracking;
  readonly #unsubscribes: (() => void)[];
  readonly #restoreControllers = new Map<string, AbortController>();
  #durableState = createDefaultLayerState();
  /** What a reloaded context mode followed, until it is followed again. The user's own layers may be without it. */
  #modeFollow: LayerState | null = null;
  #source: LayerStateSource = 'defaults';
  #shareCreatedAtMs: number | null = null;
  /** What the browser keeps is the state of this page, and follows it. */
  #hasOwnChanges = false;
  #destroyed = false;

  constructor(
    dataManager: DataManager,
    shareLinkManager?: LayerStateLinks | null,
    options: LayerStateCoordinatorOptions = {},
  ) {
    if (dataManager.registrationsFinalized !== true) {
      throw new Error('Layer state requires finalized data-layer registrations');
    }
    this.#dataManager = dataManager;
    this.#links = shareLinkManager;
    this.#options = options;
    this.#storage = options.storage ?? safeStorage();
    this.#tracking = createSharedTracking({
      dataManager,
      readRestoredState: () => {
        const isRestored = this.#source === 'share' || this.#source === 'local';
        return isRestored && !this.#destroyed ? (this.#modeFollow ?? this.#durableState) : null;
      },
      replaceState: (state) => {
        if (this.#modeFollow) this.#endModeFollow();
        else this.#replaceState(state);
      },
      readCreatedAtMs: () => this.#shareCreatedAtMs,
      onStatus: (status) => {
        if (status.classification !== 'pending') this.#endModeFollow();
        // Its feed has answered without it.
        const isGone = status.classification === 'unavailable' || status.classification === 'expired';
        if (isGone && status.cleared && this.#hasOwnChanges) this.#commit(this.#durableState);
        tell(() => options.onTrackingRestoreStatus?.(status));
      },
      now: options.now ?? Date.now,
      setTimer: options.setTimer ?? setTimeout,
      clearTimer: options.clearTimer ?? ((id) => clearTimeout(id as number)),
    });
    this.#unsubscribes = [
      dataManager.subscribe((event) => this.#onChange(event)),
      dataManager.subscribeVisibilityRequests(({ layerId, origin }) => {
        if (isExplicitLayerStateOrigin(origin)) this.#giveWay(layerId, 'superseded-by-explicit-visibility');
      }),
    ];
  }

  get source(): LayerStateSource {
    return this.#source;
  }

  getDurableState(): LayerState {
    return cloneLayerState(this.#durableState);
  }

  /**
   * Restores the layers of a link, else those that this browser had last. Without either the layers stay as they are.
   * A page opened from a link doesn't allow the browser's own, so that the two never mix.
   */
  start({
    shareLayerState = null,
    allowLocalState = true,
    shareCreatedAtMs = null,
  }: {
    shareLayerState?: LayerState | null;
    allowLocalState?: boolean;
    shareCreatedAtMs?: number | null;
  } = {}): Promise<RestoredLayer[]> {
    if (this.#destroyed) throw new Error('Layer-state coordinator is destroyed');
    const kept = this.#storage.read(LAYER_STATE_STORAGE_KEY);
    const stored = !shareLayerState && allowLocalState ? parseStoredLayerState(kept) : null;
    if (shareLayerState) {
      this.#source = 'share';
      this.#shareCreatedAtMs = Number.isFinite(shareCreatedAtMs) ? shareCreatedAtMs : null;
    } else if (stored) {
      this.#source = 'local';
    } else if (!allowLocalState) {
      this.#source = 'legacy-share';
    }
    const shown = shareLayerState ?? stored ?? createDefaultLayerState();
    const reloaded = shareLayerState && (this.#options.shownMode?.reloadedLayers ?? null);
    if (reloaded) this.#modeFollow = normalizeLayerState(shown);
    this.#links?.setLayerStateProvider(() => this.#readLinkState());
    this.#replaceState(reloaded ?? shown);
    // Also after a reload, when the page's own address counts as a link.
    this.#hasOwnChanges = stored !== null || kept === serializeStoredLayerState(this.#durableState);
    if (shareLayerState) this.restorePromise = this.#restore(shown, LAYER_RESTORE_ORIGINS.share);
    else if (stored) this.restorePromise = this.#restore(shown, LAYER_RESTORE_ORIGINS.local);
    return this.restorePromise;
  }

  cancelPendingRestores(reason = 'superseded-by-explicit-navigation'): void {
    for (const controller of this.#restoreControllers.values()) controller.abort(reason);
    this.#tracking.revoke(reason);
  }

  /** Until the layer of the link's follow is no longer being switched on; at once without a follow. */
  waitForFollowedLayer(): Promise<void> {
    return this.#tracking.waitForLayer();
  }

  /** Follows what the link follows; for the time after the shared camera has landed. */
  restoreShareTrackingSelection(options?: { signal?: AbortSignal | null }): Promise<TrackingRestoreStatus> {
    return this.#tracking.restore(options);
  }

  /** True when a shared follow was taken out of the layer state. */
  cancelPendingShareTracking(
    reason = 'superseded-by-explicit-navigation',
    options?: { clearSelection?: boolean },
  ): boolean {
    const isCleared = this.#tracking.cancel(reason, options);
    // The browser forgets only what the user ends. After an outage the follow is there again at the next visit.
    if (isCleared && this.#hasOwnChanges) this.#commit(this.#durableState);
    return isCleared;
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.cancelPendingRestores('coordinator-destroyed');
    this.#restoreControllers.clear();
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
    this.#links?.setLayerStateProvider(null);
  }

  /** In a context mode: the layers that it shows, and whoever is followed, even if the mode chose them. */
  #readLinkState(): LayerState {
    const enabledLayerIds = this.#options.shownMode?.readLayerIds();
    const state = this.getDurableState();
    if (!enabledLayerIds) return state;
    for (const { layerId, optionOwner, optionKey } of FOLLOWED_LAYERS) {
      const followed = this.#dataManager.getLayerParams(layerId)?.[optionKey];
      const awaited = this.#modeFollow?.options[optionOwner]?.[optionKey];
      state.options[optionOwner]![optionKey] = (followed as OptionValue | undefined) ?? awaited ?? null;
    }
    return normalizeLayerState({ ...state, enabledLayerIds });
  }

  #endModeFollow(): void {
    if (!this.#modeFollow) return;
    this.#modeFollow = null;
    this.#links?.onLayerStateChange();
  }

  async #restore(shown: LayerState, origin: RestoreOrigin): Promise<RestoredLayer[]> {
    // Layers that this build lacks keep their place in links and storage.
    const rows = LAYER_STATE_REGISTRY.filter(({ id }) => this.#dataManager.layers.has(id));
    for (const { id } of rows) this.#restoreControllers.set(id, new AbortController());
    try {
      await null; // `restorePromise` stands before the first layer changes
      const restoring = Promise.all(
        rows.map((row) => {
          const enabled = shown.enabledLayerIds.includes(row.id);
          const target = { options: layerOptionsForRestore(shown, row.id) ?? {}, enabled, origin };
          return this.#restoreLayer(row, target).catch((error) => this.#failedRestore(row, target, error));
        }),
      );
      // A link's follow waits for the shared camera, too.
      if (origin === LAYER_RESTORE_ORIGINS.local)
        void this.#tracking.waitForLayer().then(() => this.#tracking.restore());
      this.lastRestoreResults = await restoring;
      return this.lastRestoreResults.map((result) => ({ ...result }));
    } finally {
      this.#restoreControllers.clear();
      this.#notify();
    }
  }

  async #restoreLayer({ id }: LayerStateRow, target: RestoreTarget): Promise<RestoredLayer> {
    const { options, enabled, origin } = target;
    const signal = this.#restoreControllers.get(id)?.signal;
    if (this.#destroyed || !signal || signal.aborted) {
      return {
        ...this.#unfinishedRestore(id, target),
        phase: 'reserved',
        cancellationReason: this.#destroyed ? 'destroyed' : 'superseded',
        errorClass: 'cancelled',
      };
    }
    for (const { optionKey } of FOLLOWED_LAYERS) delete options[optionKey];
    const accepted =
      Object.keys(options).length === 0 || this.#dataManager.setLayerParams(id, options, { origin }) === true;
    const result = await this.#dataManager.restoreLayerState(id, { enabled, params: null }, { origin, signal });
    return {
      ...result,
      appliedOptions: accepted ? options : {},
      errorClass: accepted ? result.errorClass : 'ParamsRejected',
      succeeded: accepted && result.succeeded,
    };
  }

  #failedRestore({ id }: LayerStateRow, target: RestoreTarget, error: unknown): RestoredLayer {
    return {
      ...this.#unfinishedRestore(id, target),
      phase: 'coordinator',
      cancellationReason: null,
      errorClass: error instanceof Error ? error.name : 'Error',
      error: messageOf(error),
    };
  }

  #unfinishedRestore(layerId: string, { enabled, origin }: RestoreTarget) {
    const lifecycle = this.#dataManager.getLayerLifecycleState(layerId);
    return {
      layerId,
      targetEnabled: enabled,
      origin,
      settledEnabled: lifecycle?.enabled ?? false,
      lifecycleState: lifecycle?.lifecycleState ?? 'missing',
      lifecycleUncertain: lifecycle?.uncertain ?? false,
      appliedOptions: {},
      persistenceWrite: false,
      succeeded: false,
    } as const;
  }

  #onChange(event: DataChangeEvent): void {
    const { layerId } = event;
    if (event.type === 'visibility' && !event.enabled && followedLayer(layerId)) {
      this.#tracking.revoke('owner-layer-disabled');
    }
    if (!('origin' in event) || !isExplicitLayerStateOrigin(event.origin)) return;
    if (event.type === 'params-requested') {
      const followed = followedLayer(layerId);
      if (!followed) return;
      this.#tracking.revoke('superseded-by-explicit-params');
      if (Object.hasOwn(event.params, followed.optionKey)) this.#endModeFollow();
    } else if (event.type === 'visibility') {
      this.#giveWay(layerId, 'superseded-by-explicit-visibility');
      if (!REGISTRY_BY_ID.has(layerId)) return;
      const { enabledLayerIds } = this.#durableState;
      // Leaving a context mode tells of layers that are off. That alone must not make a shared view the user's own.
      if (!event.enabled && !enabledLayerIds.includes(layerId) && !this.#hasOwnChanges) return;
      const others = enabledLayerIds.filter((id) => id !== layerId);
      this.#commit({ ...this.#durableState, enabledLayerIds: event.enabled ? [...others, layerId] : others });
    } else if (event.type === 'params') {
      this.#keepParams(event);
    }
  }

  /** Keeps what the layer made of a change, not what was asked of it. */
  #keepParams({ layerId, origin, params, requestedParams }: Extract<DataChangeEvent, { type: 'params' }>): void {
    const owner = REGISTRY_BY_ID.get(layerId)?.optionOwner;
    if (!owner) return;
    const kept = this.#durableState.options[owner]!;
    const changes: Record<string, OptionValue> = {};
    for (const spec of optionSpecs(owner)) {
      const { key } = spec;
      const isOwnFollow = key === followedLayer(layerId)?.optionKey;
      const value =
        isOwnFollow || Object.hasOwn(requestedParams, key)
          ? params[key]
          : spec.patchRequested?.(kept[key], params[key], requestedParams);
      if (value === undefined) continue;
      const normalized = spec.normalize(value);
      const isCleared = isOwnFollow || (value === null && spec.defaultValue === null);
      if ((normalized !== null || isCleared) && normalized !== kept[key]) changes[key] = normalized;
    }
    // Every camera move ends follows, also those that never began. That alone must not make a shared view the user's own.
    if (Object.keys(changes).length === 0 && !this.#hasOwnChanges) return;
    const isMove = origin === 'tool' && Object.values(changes).every((value) => value === null);
    const { options } = this.#durableState;
    const state = { ...this.#durableState, options: { ...options, [owner]: { ...kept, ...changes } } };
    if (isMove && !this.#hasOwnChanges) this.#replaceState(state);
    else this.#commit(state);
  }

  /** The user's word on a layer ends what a restore still does with it. */
  #giveWay(layerId: string, reason: string): void {
    this.#restoreControllers.get(layerId)?.abort(reason);
    if (!followedLayer(layerId)) return;
    this.#tracking.revoke(reason);
    this.#endModeFollow();
  }

  #commit(state: LayerState): void {
    this.#hasOwnChanges = true;
    const text = serializeStoredLayerState(state);
    if (this.#storage.read(LAYER_STATE_STORAGE_KEY) !== text && !this.#storage.write(LAYER_STATE_STORAGE_KEY, text)) {
      tell(() => this.#options.onSaveFailed?.());
    }
    this.#replaceState(state);
  }

  #replaceState(state: LayerState): void {
    this.#durableState = normalizeLayerState(state);
    this.#links?.onLayerStateChange();
    this.#notify();
  }

  #notify(): void {
    if (this.#destroyed) return;
    tell(() => this.#options.onDurableStateChange?.(this.getDurableState()));
    tell(() => this.#options.shownMode?.keepLayers(this.getDurableState()));
  }
}

/** A listener's fault is its own. */
function tell(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.error('[Data] layer state listener error:', error);
  }
}
