import type { SourceAvailability } from '../../app/sources/sourceCatalog.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Listeners } from '../../lib/listeners.ts';
import type { ChangeOrigin, DataLayer, LayerParams } from '../dataLayer.ts';
import type { Timers } from './hookCalls.ts';
import { cancelPendingRestore, cancelRestoreFor } from './layerParams.ts';
import type { ManagerSetting } from './layerRecord.ts';
import { clearLayers, resolveTrackingTarget, restoreEnabledLayers, restoreLayer } from './layerRestore.ts';
import { completeStats } from './layerStats.ts';
import { type ManagedLayer, manageLayer } from './managedLayer.ts';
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
  VisibilityRequestOptions,
} from './managerEvents.ts';

/** The ways in which a layer's state can be saved. */
const SERIALIZATION_DISPOSITIONS = [
  'enabled-only',
  'enabled+options',
  'enabled+mirrored-options',
  'local-only',
] as const;
type SerializationDisposition = (typeof SERIALIZATION_DISPOSITIONS)[number];

export interface SerializationEntry {
  readonly id: string;
  readonly disposition: SerializationDisposition;
}

export interface DataManagerOptions {
  allowQaRegistration?: boolean;
  getSourceAvailability?: (layerId: string) => SourceAvailability | null | undefined;
  /**
   * Cancels the camera's lift after a flight to a place, since the objects that it avoids may be about to disappear.
   */
  cancelClearanceLift?: (viewer: GlobeViewer) => void;
  /** Longest wait for any one step of a layer. */
  hookLimitMs?: number;
  timers?: Timers;
}

/** Owns every data layer: switches and refreshes them, and sends an event for each change. */
export class DataManager {
  readonly viewer: GlobeViewer;

  readonly #layers = new Map<string, ManagedLayer>();
  readonly #setting: ManagerSetting;
  readonly #allowsQa: boolean;
  readonly #qaLayerIds = new Set<string>();
  #isFinalized = false;

  constructor(
    viewer: GlobeViewer,
    {
      allowQaRegistration = false,
      getSourceAvailability = () => null,
      cancelClearanceLift = () => {},
      hookLimitMs = 120_000,
      timers = globalThis,
    }: DataManagerOptions = {},
  ) {
    this.viewer = viewer;
    this.#allowsQa = allowQaRegistration === true;
    this.#setting = {
      viewer,
      timers,
      hookLimitMs,
      getSourceAvailability,
      cancelClearanceLift: () => cancelClearanceLift(viewer),
      changes: new Listeners('[Data] listener'),
      requests: new Listeners('[Data] visibility request listener'),
      activity: new Listeners('[Data] activity listener'),
      beforeDestroy: new Listeners('[Data] before-destroy listener'),
      guards: new Listeners('[Data] visibility guard'),
    };
  }

  /** In registration order. */
  get layers(): ReadonlyMap<string, { readonly module: DataLayer }> {
    return this.#layers;
  }

  get registrationsFinalized(): boolean {
    return this.#isFinalized;
  }

  register(layer: DataLayer): void {
    if (this.#isFinalized) throw new Error('Data-layer registrations are finalized');
    this.#add(layer);
  }

  /** Fixes the set of layers, and checks that the registry says how each one is saved. */
  finalizeRegistrations(registry: readonly SerializationEntry[]): true {
    if (this.#isFinalized) throw new Error('Data-layer registrations are already finalized');
    if (!Array.isArray(registry)) throw new TypeError('Layer serialization registry must be an array');
    const ids = new Set<string>();
    for (const { id, disposition } of registry as readonly SerializationEntry[]) {
      if (!id || !disposition) throw new Error('Layer serialization disposition is incomplete');
      if (ids.has(id)) throw new Error(`Duplicate layer serialization disposition: ${id}`);
      if (!SERIALIZATION_DISPOSITIONS.includes(disposition)) {
        throw new Error(`Invalid layer serialization disposition: ${id}`);
      }
      ids.add(id);
    }
    const missing = [...this.#layers.keys()].filter((id) => !ids.has(id));
    const extra = [...ids].filter((id) => !this.#layers.has(id));
    if (missing.length > 0 || extra.length > 0) {
      const list = (entries: string[]) => entries.join(', ') || 'none';
      throw new Error(`Layer serialization registry mismatch (missing: ${list(missing)}; extra: ${list(extra)})`);
    }
    this.#isFinalized = true;
    return true;
  }

  /** Adds a layer to a running page, for tests only. */
  registerForQa(layer: DataLayer): string {
    if (!this.#allowsQa || !this.#isFinalized) throw new Error('QA layer registration is not authorized');
    this.#add(layer);
    this.#qaLayerIds.add(layer.id);
    return layer.id;
  }

  async unregisterForQa(layerId: string): Promise<boolean> {
    return this.#allowsQa && this.#qaLayerIds.has(layerId) && this.destroyLayer(layerId);
  }

  subscribe(listener: (event: DataChangeEvent) => void): () => void {
    return this.#setting.changes.add(listener);
  }

  /** Hears of every request to switch a layer before it is queued. */
  subscribeVisibilityRequests(listener: (event: VisibilityRequestedEvent) => void): () => void {
    return this.#setting.requests.add(listener);
  }

  subscribeActivity(listener: (event: DataActivityEvent) => void): () => void {
    return this.#setting.activity.add(listener);
  }

  /** A layer is destroyed only when every listener's promise has settled. */
  subscribeBeforeDestroy(listener: (event: BeforeDestroyEvent) => unknown): () => void {
    return this.#setting.beforeDestroy.add(listener);
  }

  addVisibilityGuard(guard: VisibilityGuard): () => void {
    return this.#setting.guards.add(guard);
  }

  getAll(): LayerRow[] {
    return [...this.#layers.values()].map(({ module, record, refresh }) => ({
      id: module.id,
      name: module.name,
      icon: module.icon,
      source: module.source,
      showInTogglePanel: module.showInTogglePanel !== false,
      requiresKeyId: module.requiresKeyId ?? null,
      enabled: record.enabled,
      lifecycleState: record.lifecycleState,
      lifecycleUncertain: record.uncertain,
      stats: completeStats(record, this.#setting, refresh),
    }));
  }

  isEnabled(layerId: string): boolean {
    return this.#layers.get(layerId)?.record.enabled ?? false;
  }

  /** The state the layer is heading for. */
  isEffectivelyEnabled(layerId: string): boolean {
    return this.#layers.get(layerId)?.visibility.isHeadingOn ?? false;
  }

  /** Those that are on or about to be. */
  getEnabledLayerIds(): Set<string> {
    return new Set([...this.#layers.keys()].filter((id) => this.isEffectivelyEnabled(id)));
  }

  getLayerLifecycleState(layerId: string): LayerLifecycleState | null {
    return this.#layers.get(layerId)?.record.lifecycle ?? null;
  }

  /** Makes the panels read the layers' stats again. */
  refreshLayerStats(): void {
    this.#setting.activity.publish({ type: 'status' });
  }

  /** True when the layer reached the state; undefined when there is no such layer. Never rejects. */
  setEnabled(layerId: string, enabled: boolean, options?: VisibilityRequestOptions): Promise<boolean | undefined> {
    return this.setEnabledWithIntent(layerId, enabled, options).promise;
  }

  async toggle(layerId: string, options?: Omit<VisibilityRequestOptions, 'signal'>): Promise<boolean> {
    const layer = this.#layers.get(layerId);
    if (!layer || layer.record.destroying) return false;
    return layer.visibility.request(!layer.visibility.isHeadingOn, options, { announced: true }).promise;
  }

  /** The same as `setEnabled`, but also returns the request's epoch, with which its outcome can be looked up. */
  setEnabledWithIntent(
    layerId: string,
    enabled: boolean,
    options?: VisibilityRequestOptions,
  ): { intentEpoch: number | null; promise: Promise<boolean | undefined> } {
    const layer = this.#layers.get(layerId);
    return (
      layer?.visibility.request(Boolean(enabled), options) ?? { intentEpoch: null, promise: Promise.resolve(undefined) }
    );
  }

  async waitForVisibilityIntent(layerId: string, intentEpoch: number): Promise<VisibilityIntentOutcome | null> {
    return this.#layers.get(layerId)?.visibility.outcomeOf(intentEpoch) ?? null;
  }

  /** Waits for everything that was asked of the layer until now. */
  async waitForLayerSettled(layerId: string): Promise<void> {
    await this.#layers.get(layerId)?.visibility.settled();
  }

  clearSelectedLayers({
    origin = 'user',
    notificationToken = null,
  }: Omit<VisibilityRequestOptions, 'signal'> = {}): Promise<ClearSelectedLayersResult> {
    return clearLayers(this.#layers, { origin, notificationToken });
  }

  /** Runs one refresh that starts after this call; true when it succeeded. */
  async refreshLayer(layerId: string, { signal = null }: { signal?: AbortSignal | null } = {}): Promise<boolean> {
    return this.#layers.get(layerId)?.refresh.request(signal) ?? false;
  }

  /** True when the layer accepted the params. */
  setLayerParams(
    layerId: string,
    params: LayerParams,
    { origin = 'programmatic' }: { origin?: ChangeOrigin } = {},
  ): boolean {
    const control = this.#layers.get(layerId)?.params;
    const intent = control?.reserve(params ?? {}, origin);
    return Boolean(control && intent && control.apply(intent).succeeded);
  }

  /** A copy; null when the layer has none. */
  getLayerParams(layerId: string): LayerParams | null {
    return this.#layers.get(layerId)?.params.read() ?? null;
  }

  /** Records params that the layer took by itself, as when the user picks a contact on the globe. */
  adoptLayerParams(
    layerId: string,
    params: LayerParams,
    { origin = 'programmatic' }: { origin?: ChangeOrigin } = {},
  ): boolean {
    return this.#layers.get(layerId)?.params.adopt(params ?? {}, origin) ?? false;
  }

  /** Records the layer's present state as if it had been requested. */
  adoptLayerVisibility(
    layerId: string,
    enabled: boolean,
    {
      origin = 'programmatic',
      adoptedFromSelection = false,
    }: { origin?: ChangeOrigin; adoptedFromSelection?: boolean } = {},
  ): boolean {
    const layer = this.#layers.get(layerId);
    if (!layer || layer.record.enabled !== enabled || layer.record.uncertain) return false;
    cancelRestoreFor(layer.record, { origin, reason: 'superseded-by-explicit-visibility-adoption' });
    this.refreshLayerStats();
    const { epoch: intentEpoch } = layer.visibility;
    const change = { layerId, enabled, origin, intentEpoch };
    this.#setting.changes.publish({ ...change, type: 'visibility', adopted: true, adoptedFromSelection });
    return true;
  }

  /** True when the layer held a restore pending and dropped it. */
  cancelPendingLayerRestore(
    layerId: string,
    { origin = 'programmatic', reason = 'cancelled' }: { origin?: ChangeOrigin; reason?: string } = {},
  ): boolean {
    const layer = this.#layers.get(layerId);
    return layer !== undefined && cancelPendingRestore(layer.record, { origin, reason });
  }

  /** Switches every layer to the state the list gives; throws, with `failedLayerIds`, when one didn't get there. */
  async restoreEnabledLayerIds(
    layerIds: Iterable<string>,
    {
      origin = 'programmatic',
      excludeLayerIds = [],
      notificationToken = null,
      signal = null,
    }: VisibilityRequestOptions & { excludeLayerIds?: Iterable<string> } = {},
  ): Promise<void> {
    const wanted = new Set(layerIds);
    const excluded = new Set(excludeLayerIds);
    const targets = [...this.#layers.values()].filter(
      ({ record }) => !excluded.has(record.id) && (wanted.has(record.id) || !record.destroying),
    );
    await restoreEnabledLayers(targets, wanted, { origin, notificationToken, signal });
  }

  /** Restores one layer's params and visibility, and tells precisely what came of it. */
  async restoreLayerState(
    layerId: string,
    { enabled = false, params = null }: { enabled?: boolean; params?: LayerParams | null },
    { origin = 'programmatic', signal = null }: { origin?: ChangeOrigin; signal?: AbortSignal | null } = {},
  ): Promise<LayerRestoreResult> {
    if (!this.#isFinalized) throw new Error('Layer restore requires finalized registrations');
    const layer = this.#layers.get(layerId);
    if (layer) {
      const hasParams = params !== null && typeof params === 'object' && Object.keys(params).length > 0;
      return restoreLayer(layer, { enabled, params: hasParams ? params : null }, { origin, signal });
    }
    return {
      layerId,
      targetEnabled: enabled,
      origin,
      phase: 'missing',
      settledEnabled: false,
      lifecycleState: 'missing',
      lifecycleUncertain: false,
      appliedOptions: {},
      errorClass: 'UnknownLayer',
      persistenceWrite: false,
      succeeded: false,
    };
  }

  /** Refreshes the layer and asks it for a contact that is to be followed. Never rejects. */
  async resolveLayerTrackingTarget(
    layerId: string,
    targetId: string,
    { signal = null, origin = 'share-restore' }: { signal?: AbortSignal | null; origin?: ChangeOrigin } = {},
  ): Promise<TrackingTargetResult> {
    const layer = this.#layers.get(layerId);
    if (layer) return resolveTrackingTarget(layer, targetId, { origin, signal }, this.#setting);
    const base = { layerId, targetId, origin, refreshSucceeded: false };
    return { ...base, status: 'unavailable', reason: 'layer-unavailable' };
  }

  /** True when the layer is gone; one that refuses stays, and stays usable. */
  async destroyLayer(layerId: string): Promise<boolean> {
    const layer = this.#layers.get(layerId);
    if (!layer || !(await layer.visibility.destroy())) return false;
    this.#layers.delete(layerId);
    this.#qaLayerIds.delete(layerId);
    return true;
  }

  /** Tries every layer, one after the other. */
  async destroyAll(): Promise<void> {
    this.#setting.activity.publish({ type: 'destroy-all' });
    for (const id of [...this.#layers.keys()]) await this.destroyLayer(id);
  }

  /** Where each layer stands; reads well in `console.table`. */
  getDiagnostics() {
    return [...this.#layers.values()].map(({ record, visibility, refresh }) => ({
      id: record.id,
      ...record.lifecycle,
      intentEpoch: visibility.epoch,
      isHeadingOn: visibility.isHeadingOn,
      refreshing: refresh.refreshing,
      refreshError: refresh.error,
    }));
  }

  #add(layer: DataLayer): void {
    if (!layer || typeof layer.id !== 'string' || layer.id === '') {
      throw new Error('Data layer must provide a stable id');
    }
    if (this.#layers.has(layer.id)) throw new Error(`Duplicate data-layer id: ${layer.id}`);
    this.#layers.set(layer.id, manageLayer(layer, this.#setting));
  }
}
