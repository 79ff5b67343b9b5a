import { CONTEXT_ANCHOR_LAYERS } from '../../../app/contextAnchors.ts';
import type { LayerParams } from '../../../data/dataLayer.ts';
import { isExplicitLayerStateOrigin } from '../../../data/layerState/registry.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type {
  DataChangeEvent,
  VisibilityChange,
  VisibilityRequestOptions,
} from '../../../data/manager/managerEvents.ts';
import {
  adoptLayersOff,
  type ContextMode,
  contextError,
  contextModeAllowedLayers,
  failedLayerIdsOf,
  GLOBAL_CONTEXT,
  isContextUserOrigin,
  mergeContextFailures,
  RADIO,
} from './contextModes.ts';

const LAYERS_WITH_SAVED_PARAMS = [GLOBAL_CONTEXT, 'satellites'];

export type SwitchOptions = Omit<VisibilityRequestOptions, 'origin'>;
export type RestoreOptions = SwitchOptions & {
  excludeLayerIds?: readonly string[];
  /** The page ends: the next visit opens with the layers that were on. */
  isTeardown?: boolean;
};

/** A snapshot as text can hold it. */
export interface SavedSnapshot {
  readonly enabledLayerIds: readonly string[];
  readonly userAdded: readonly string[];
  readonly userRemoved: readonly string[];
  readonly params: Readonly<Record<string, LayerParams>>;
}

interface ContextSessionSnapshot {
  readonly enabledLayerIds: ReadonlySet<string>;
  readonly userAdded: Set<string>;
  readonly userRemoved: Set<string>;
  readonly params: Map<string, LayerParams>;
}

interface ContextRestoreState {
  /** Follows the user's changes while the restore runs. */
  readonly enabledLayerIds: Set<string>;
  readonly explicitLayerStates: Map<string, boolean>;
  cancelled: boolean;
}

/** Saves the user's layers before a mode takes over, and brings them back with whatever the user changed meanwhile. */
export class ContextSession {
  readonly #manager: DataManager;
  #snapshot: ContextSessionSnapshot | null = null;
  #restore: ContextRestoreState | null = null;
  #restoring: Promise<void> | null = null;

  constructor(manager: DataManager) {
    this.#manager = manager;
  }

  get hasSnapshot(): boolean {
    return this.#snapshot !== null;
  }

  /** Resolves when the running restore has ended, well or badly; null when none runs. */
  get restoring(): Promise<void> | null {
    return this.#restoring;
  }

  /** Whether the layer will be on when the saved ones are back. */
  willReturn(layerId: string): boolean {
    return this.#snapshot !== null && returningIds(this.#snapshot).has(layerId);
  }

  /** For a reload of the page; null without a snapshot. */
  save(): SavedSnapshot | null {
    if (!this.#snapshot) return null;
    const { enabledLayerIds, userAdded, userRemoved, params } = this.#snapshot;
    return {
      enabledLayerIds: [...enabledLayerIds],
      userAdded: [...userAdded],
      userRemoved: [...userRemoved],
      params: Object.fromEntries(params),
    };
  }

  resume({ enabledLayerIds, userAdded, userRemoved, params }: SavedSnapshot): void {
    this.#snapshot = {
      enabledLayerIds: new Set(enabledLayerIds),
      userAdded: new Set(userAdded),
      userRemoved: new Set(userRemoved),
      params: new Map(Object.entries(params)),
    };
  }

  /** Does nothing while a snapshot is held. */
  capture({ excludeLayerIds = [] }: Pick<RestoreOptions, 'excludeLayerIds'> = {}): void {
    if (this.#snapshot) return;
    const enabled = [...(this.#restore?.enabledLayerIds ?? this.#manager.getEnabledLayerIds())];
    const params = new Map<string, LayerParams>();
    for (const id of LAYERS_WITH_SAVED_PARAMS) {
      const own = this.#manager.getLayerParams(id);
      if (own) params.set(id, own);
    }
    this.#hold(new Set(enabled.filter((id) => !excludeLayerIds.includes(id))), params);
  }

  /** Forgets the snapshot, and cancels a running restore. */
  discard(): void {
    if (this.#restore) this.#restore.cancelled = true;
    this.#snapshot = this.#restore = this.#restoring = null;
  }

  /** Switches off every layer that doesn't belong to the mode. Throws when one stays on. */
  async isolate(mode: ContextMode | null, options: SwitchOptions = {}): Promise<void> {
    const manager = this.#manager;
    const allowed = contextModeAllowedLayers(mode);
    const ids = [...manager.getEnabledLayerIds()].filter((id) => !allowed.has(id));
    const answers = await Promise.all(ids.map((id) => manager.setEnabled(id, false, options)));
    // The Global Context switches its sources off too, which overtakes these requests: only the outcome counts.
    await Promise.all(ids.map((id, index) => answers[index] === false && manager.waitForLayerSettled(id)));
    const failed = ids.filter((id) => manager.isEnabled(id));
    if (failed.length > 0) throw contextError(`Context isolation failed for: ${failed.join(', ')}`, failed);
  }

  recordUserChange(change: VisibilityChange & { adoptedFromSelection?: boolean }, mode: ContextMode | null): void {
    const { layerId, enabled, origin, adoptedFromSelection } = change;
    if (!isContextUserOrigin(origin)) return;
    this.#restore?.explicitLayerStates.set(layerId, enabled);
    this.#restore?.enabledLayerIds[enabled ? 'add' : 'delete'](layerId);

    if (!this.#snapshot || (enabled && CONTEXT_ANCHOR_LAYERS.includes(layerId))) return;
    const { userAdded, userRemoved } = this.#snapshot;
    userRemoved[enabled ? 'delete' : 'add'](layerId);
    if (!enabled) userAdded.delete(layerId);
    else if (adoptedFromSelection || layerId === RADIO || !contextModeAllowedLayers(mode).has(layerId)) {
      userAdded.add(layerId);
    }
  }

  /** Settings that the user changes in a mode return as they are by then, and a follow that a move has ended stays ended. */
  recordParams(change: Extract<DataChangeEvent, { type: 'params' }>, mode: ContextMode | null): void {
    const { layerId, origin, params, requestedParams } = change;
    const saved = this.#snapshot?.params.get(layerId);
    if (!saved || !isExplicitLayerStateOrigin(origin)) return;
    // The missions move the camera by themselves, and what was followed before them comes back.
    const keepsFollow = origin === 'tool' && mode === 'space-missions';
    const keys = Object.keys(requestedParams).filter((key) => !keepsFollow || requestedParams[key] !== null);
    const changed = Object.fromEntries(keys.map((key) => [key, params[key]!]));
    this.#snapshot!.params.set(layerId, { ...saved, ...changed });
  }

  /** Uses the snapshot up. After a failure one is held again, so that the next restore tries once more. */
  async restore(options: RestoreOptions = {}): Promise<void> {
    const snapshot = this.#snapshot;
    if (!snapshot) return;
    const { params } = snapshot;
    const target = returningIds(snapshot);
    const restore = { enabledLayerIds: target, explicitLayerStates: new Map<string, boolean>(), cancelled: false };
    [this.#snapshot, this.#restore] = [null, restore];
    for (const [id, saved] of params) this.#manager.setLayerParams(id, saved);

    const outcome = this.#run(restore, options).then((error) => {
      if (this.#restoring === ended) this.#restoring = null;
      if (error && !this.#snapshot) this.#hold(target, params);
      return error;
    });
    const ended = outcome.then(() => {});
    this.#restoring = ended;
    const error = await outcome;
    if (error) throw error;
    // The user may have switched an anchor on by its row. Leaving the mode by its button takes that back.
    if (!restore.cancelled && !options.isTeardown) adoptLayersOff(this.#manager, CONTEXT_ANCHOR_LAYERS);
  }

  #hold(enabledLayerIds: ReadonlySet<string>, params: ContextSessionSnapshot['params']): void {
    this.#snapshot = { enabledLayerIds, userAdded: new Set(), userRemoved: new Set(), params };
  }

  /** Resolves to the error, if there was one. */
  async #run(restore: ContextRestoreState, options: RestoreOptions): Promise<unknown> {
    const attempt = (signal?: AbortSignal | null) =>
      this.#switchBack(restore, { ...options, signal }).then(
        () => null,
        (cause: unknown) => cause,
      );
    const { signal, notificationToken } = options;
    let error = await attempt(signal);
    // Whoever withdrew the request must not be left with half of their layers.
    if (error && signal?.aborted && !restore.cancelled) {
      const second = await attempt(null);
      error = second && mergeContextFailures(error, second);
    }
    // A layer that the user switched meanwhile has overtaken the restore, which is no failure.
    const unrestored = failedLayerIdsOf(error);
    await Promise.all(unrestored.map((id) => this.#manager.waitForLayerSettled(id)));
    if (unrestored.length > 0 && unrestored.every((id) => restore.explicitLayerStates.has(id))) error = null;
    if (this.#restore === restore) this.#restore = null;
    if (restore.cancelled) return null;

    const changes = [...restore.explicitLayerStates];
    const replay = {
      origin: 'context-intent-replay',
      notificationToken,
      signal: signal?.aborted ? null : signal,
    } as const;
    const answers = await Promise.all(changes.map(([id, enabled]) => this.#manager.setEnabled(id, enabled, replay)));
    const failed = changes.filter((_, index) => answers[index] === false).map(([id]) => id);
    if (failed.length === 0) return error;
    const message = `Context intent replay failed for ${failed.map((id) => `"${id}"`).join(', ')}`;
    return mergeContextFailures(error, contextError(message, failed));
  }

  async #switchBack(restore: ContextRestoreState, { excludeLayerIds = [], ...options }: RestoreOptions): Promise<void> {
    const manager = this.#manager;
    const request = { ...options, origin: 'context-restore' } as const;
    const excluded = [...excludeLayerIds];
    // It takes its sources with it, so it has to be gone before any of them is switched on again.
    const isInTheWay = () =>
      manager.isEffectivelyEnabled(GLOBAL_CONTEXT) && !restore.enabledLayerIds.has(GLOBAL_CONTEXT);
    if (isInTheWay() && !excluded.includes(GLOBAL_CONTEXT)) {
      if ((await manager.setEnabled(GLOBAL_CONTEXT, false, request)) === false) {
        // The user may have switched it off too, which overtakes this request: only the outcome counts.
        if (isInTheWay()) throw contextError('Failed to settle Contacts before restoring Context', [GLOBAL_CONTEXT]);
        await manager.waitForLayerSettled(GLOBAL_CONTEXT);
      }
      excluded.push(GLOBAL_CONTEXT);
    }
    if (restore.cancelled) return;
    await manager.restoreEnabledLayerIds(restore.enabledLayerIds, { ...request, excludeLayerIds: excluded });
  }
}

function returningIds({ enabledLayerIds, userAdded, userRemoved }: ContextSessionSnapshot): Set<string> {
  return new Set([...enabledLayerIds, ...userAdded].filter((id) => !userRemoved.has(id)));
}
