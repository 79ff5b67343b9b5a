import { messageOf } from '../../../../contract/messageOf.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type { VisibilityIntentOutcome } from '../../../data/manager/managerEvents.ts';
import {
  CONTEXT_MODE_LAYERS,
  type ContextMode,
  contextError,
  failedLayerIdsOf,
  GLOBAL_CONTEXT,
  mergeContextFailures,
} from './contextModes.ts';
import { ContextSession, type RestoreOptions, type SwitchOptions } from './contextSession.ts';

export interface TransitionHooks {
  /** The mode or one of its flags changed. */
  sync(): void;
  /** Leaves an active cockpit without following its aircraft. */
  leaveCockpit(): void;
}

/**
 * Which mode is on, and the ways into and out of it. Transitions may overlap: each takes a new generation, and one that
 * finds the generation moved on stops without touching anything.
 */
export class ModeTransitions {
  mode: ContextMode | null = null;
  changing = false;
  /** A mode whose anchor layer is coming on outside a selection. */
  entering: ContextMode | null = null;
  /** The layers that made the last selection fail. */
  failedLayerIds: readonly string[] = [];
  readonly session: ContextSession;

  readonly #manager: DataManager;
  readonly #hooks: TransitionHooks;
  #generation = 0;

  constructor(manager: DataManager, hooks: TransitionHooks) {
    this.#manager = manager;
    this.#hooks = hooks;
    this.session = new ContextSession(manager);
  }

  get effectiveMode(): ContextMode | null {
    return this.entering ?? this.mode;
  }

  /** Supersedes every running transition. Returns a test of whether this one is still the newest. */
  begin(): () => boolean {
    this.#generation += 1;
    this.entering = null;
    this.changing = true;
    return this.watch();
  }

  /** A test of whether no transition has begun since. */
  watch(): () => boolean {
    const generation = this.#generation;
    return () => generation === this.#generation;
  }

  end(isCurrent: () => boolean): void {
    if (!isCurrent()) return;
    this.changing = false;
    this.#hooks.sync();
  }

  /** True when the mode is on, or off as asked; null when its anchor was called off. Throws when a restore fails. */
  async select(mode: ContextMode | null, options: SwitchOptions = {}): Promise<boolean | null> {
    const isCurrent = this.begin();
    this.failedLayerIds = [];
    try {
      this.#hooks.sync();
      if (mode !== 'flights') this.#hooks.leaveCockpit();
      // A restore that went on beside this selection would switch its layers off again.
      while (this.session.restoring && isCurrent()) await this.session.restoring;
      if (isCurrent() && (!mode || (this.mode && this.mode !== mode))) await this.#leave(options);
      if (!mode || !isCurrent()) return isCurrent();
      if (options.signal?.aborted) return false;
      return await this.#enter(mode, options, isCurrent);
    } finally {
      this.end(isCurrent);
    }
  }

  /** Ends the mode because something else switched one of its layers. */
  async deactivate(options: RestoreOptions = {}): Promise<void> {
    const isCurrent = this.begin();
    try {
      this.#hooks.leaveCockpit();
      await this.#leave(options);
    } finally {
      this.end(isCurrent);
    }
  }

  #leave(options: RestoreOptions): Promise<void> {
    this.mode = null;
    this.#hooks.sync();
    return this.session.restore(options);
  }

  async #enter(mode: ContextMode, options: SwitchOptions, isCurrent: () => boolean): Promise<boolean | null> {
    const { notificationToken } = options;
    const anchor = CONTEXT_MODE_LAYERS[mode][0]!;
    // A link may have brought it along without the mode. Leaving the mode then ends it, too.
    this.session.capture({ excludeLayerIds: [anchor] });
    this.mode = mode;
    this.#hooks.sync();
    try {
      await this.session.isolate(mode, options);
    } catch (error) {
      if (!isCurrent()) return false;
      console.warn(`[Context] ${mode} isolation failed`, error);
      await this.#rollBack(error, { notificationToken });
      return false;
    }
    if (!isCurrent()) return false;

    if (mode === 'flights') this.#wakeGlobalContext();
    const outcome = await this.#enableAnchor(anchor, options, isCurrent);
    if (!isCurrent()) return false;
    if (outcome?.succeeded) {
      this.entering = null;
      // The clean-up of an overtaken request may have made it passive again.
      if (mode === 'flights') this.#wakeGlobalContext();
      return true;
    }

    const rollback = { notificationToken, excludeLayerIds: [anchor] };
    if (outcome?.cancellationReason) {
      await this.#rollBack(null, rollback);
      return null;
    }
    console.warn(`[Context] ${mode} activation failed; restoring previous layers`, outcome?.error ?? 'not enabled');
    const message = outcome?.error ? messageOf(outcome.error) : `Context activation failed for: ${anchor}`;
    await this.#rollBack(contextError(message, [anchor]), rollback);
    return false;
  }

  /** When it isn't passive, it switches its source layers on and picks a subject. */
  #wakeGlobalContext(): void {
    if (this.#manager.getLayerParams(GLOBAL_CONTEXT)?.passive === false) return;
    this.#manager.setLayerParams(GLOBAL_CONTEXT, { passive: false });
  }

  /** Follows newer requests that also switch the anchor on. */
  async #enableAnchor(anchor: string, options: SwitchOptions, isCurrent: () => boolean) {
    let epoch = this.#manager.setEnabledWithIntent(anchor, true, options).intentEpoch;
    let outcome: VisibilityIntentOutcome | null = null;
    while (epoch !== null && isCurrent()) {
      outcome = await this.#manager.waitForVisibilityIntent(anchor, epoch);
      epoch =
        outcome?.cancellationReason === 'superseded' && outcome.successorEnabled ? outcome.successorIntentEpoch : null;
    }
    return outcome;
  }

  async #rollBack(cause: unknown, options: RestoreOptions): Promise<void> {
    this.failedLayerIds = failedLayerIdsOf(cause);
    this.entering = null;
    try {
      await this.#leave(options);
    } catch (error) {
      const merged = mergeContextFailures(cause, error);
      this.failedLayerIds = failedLayerIdsOf(merged);
      throw merged;
    }
  }
}
