import { messageOf } from '../../../../contract/messageOf.ts';
import { CONTEXT_ANCHOR_LAYERS } from '../../../app/contextAnchors.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type { ClearSelectedLayersResult } from '../../../data/manager/managerEvents.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import {
  adoptLayersOff,
  type ContextMode,
  type ContextModeState,
  contextModeLabel,
  failedLayerIdsOf,
  GLOBAL_CONTEXT,
  MISSIONS,
} from './contextModes.ts';
import type { SavedSnapshot, SwitchOptions } from './contextSession.ts';
import { connectLayerReactions } from './layerReactions.ts';
import { ModeTransitions } from './modeTransitions.ts';

export interface ContextActions {
  /** Shows the state wherever it matters: the panel, the cockpit's button, Detection. */
  onStateChange(state: ContextModeState): void;
  /** Leaves an active cockpit without following its aircraft. */
  leaveCockpit(): void;
  /** Keeps a link that is still being restored from overriding the look of the mode. */
  claimVisualAuthority(): void;
  showToast(text: string): void;
  setClearBusy(busy: boolean): void;
}

export interface SetContextModeOptions extends SwitchOptions {
  /** False once the caller has moved on. */
  isCurrent?: (() => boolean) | null;
  claimVisualAuthority?: boolean;
  /** Only the cockpit needs the mode: unless the user uses it meanwhile, it ends when the cockpit is left. */
  forCockpit?: boolean;
}

export type ContextModeResult = ContextModeState & {
  readonly ok: boolean;
  readonly action: 'set_context_mode';
  readonly error?: string;
  readonly cancelled?: true;
  readonly failedLayerIds?: readonly string[];
  /** A switch failed after the mode before had ended. */
  readonly contextOff?: true;
  readonly priorMode?: ContextMode;
};

export type ClearResult = ClearSelectedLayersResult & { readonly cancelled?: true; readonly error?: unknown };

export interface SavedMode {
  readonly mode: ContextMode | null;
  readonly snapshot: SavedSnapshot;
}

const SATELLITES = 'satellites';
const NOTHING_CLEARED = { targetIds: [], items: [], clearedIds: [], notClearedIds: [] };
const SUPERSEDED = {
  ok: false,
  cancelled: true,
  error: 'Context request was superseded by a newer voice turn',
} as const;

/**
 * The context modes, contacts and space missions. A mode saves the user's layers, shows only its own, and gives the
 * saved ones back when it ends. Touches no page element.
 */
export class ContextControls {
  readonly #actions: ContextActions;
  readonly #lifetime = new Lifetime();
  readonly #userFacingTokens = new Set<unknown>();
  readonly #reactions = new Set<Promise<unknown>>();
  #connection: { manager: DataManager; modes: ModeTransitions } | null = null;
  #clearing: Promise<ClearResult> | null = null;
  /** What the cockpit replaced by the contacts mode, which nobody else has used since. */
  #beforeCockpit: { readonly mode: ContextMode | null } | null = null;

  constructor(actions: ContextActions) {
    this.#actions = actions;
  }

  /** While it is true, panels keep their state although their layers go off. */
  get isClearing(): boolean {
    return this.#clearing !== null;
  }

  connect(manager: DataManager): void {
    if (this.#lifetime.destroyed) return;
    const hooks = { sync: () => this.#sync(), leaveCockpit: () => this.#actions.leaveCockpit() };
    const modes = new ModeTransitions(manager, hooks);
    this.#connection = { manager, modes };
    connectLayerReactions(
      {
        ...hooks,
        manager,
        modes,
        userFacingTokens: this.#userFacingTokens,
        readClearing: () => this.#clearing,
        showToast: (text) => this.#showToast(text),
        onUserChange: () => {
          this.#beforeCockpit = null;
        },
        react: (operation, failureText) => {
          const reaction = this.runUserFacingContextAction(operation, failureText);
          this.#reactions.add(reaction);
          void reaction.then(() => this.#reactions.delete(reaction));
        },
      },
      this.#lifetime,
    );
    this.#sync();
  }

  /** Which layers a mode shows in place of the user's own, without satellites that it only borrows; null outside a mode. */
  readShownLayerIds(): string[] | null {
    if (!this.#connection) return null;
    const { manager, modes } = this.#connection;
    const isShown = modes.session.hasSnapshot && CONTEXT_ANCHOR_LAYERS.some((id) => manager.isEffectivelyEnabled(id));
    if (!isShown) return null;
    const borrowsSatellites = manager.isEffectivelyEnabled(MISSIONS) && !modes.session.willReturn(SATELLITES);
    return [...manager.getEnabledLayerIds()].filter((id) => id !== SATELLITES || !borrowsSatellites);
  }

  /** What a reload of the page needs to go on in the mode; null outside a mode. */
  save(): SavedMode | null {
    const { mode = null, session } = this.#connection?.modes ?? {};
    const snapshot = session?.save();
    return snapshot ? { mode, snapshot } : null;
  }

  /** Goes on in a mode after a reload of the page, which brings the mode's layers and its follow back by itself. */
  resume({ mode, snapshot }: SavedMode): void {
    if (!this.#connection) return;
    const { manager, modes } = this.#connection;
    modes.session.resume(snapshot);
    modes.mode = mode;
    if (mode === 'flights') manager.setLayerParams(GLOBAL_CONTEXT, { passive: false, findsSubject: false });
    this.#sync();
  }

  getContextModeState(): ContextModeState {
    const { mode = null, changing = false, entering = null, session } = this.#connection?.modes ?? {};
    return {
      mode,
      active: mode !== null,
      changing,
      entering,
      canContact: mode !== 'space-missions',
      canMission: mode !== 'flights',
      snapshotCaptured: session?.hasSnapshot ?? false,
    };
  }

  /** Takes "contacts" or "flights", "space-missions", and "off" or nothing. Never throws. */
  async setContextMode(
    wanted: string | null | undefined,
    options: SetContextModeOptions = {},
  ): Promise<ContextModeResult> {
    const { notificationToken, signal, isCurrent, claimVisualAuthority = true, forCockpit = false } = options;
    const isWanted = () => !this.#lifetime.destroyed && !signal?.aborted && (isCurrent?.() ?? true);
    const report = (
      fields: Omit<ContextModeResult, keyof ContextModeState | 'action'>,
      failedLayerIds = this.#connection?.modes.failedLayerIds ?? [],
    ): ContextModeResult => ({
      ...fields,
      action: 'set_context_mode',
      ...this.getContextModeState(),
      ...(failedLayerIds.length > 0 && { failedLayerIds }),
    });
    if (!isWanted()) return report(SUPERSEDED);
    const mode = !wanted || wanted === 'off' ? null : wanted === 'contacts' ? 'flights' : wanted;
    if (mode !== null && mode !== 'flights' && mode !== 'space-missions') {
      return report({ ok: false, error: `Unknown context mode: ${wanted}` }, []);
    }

    const priorMode = this.getContextModeState().mode;
    try {
      if (claimVisualAuthority) this.#actions.claimVisualAuthority();
      const result = await this.selectContextMode(mode, { notificationToken, signal });
      if (result && forCockpit) this.#beforeCockpit = { mode: priorMode };
      if (result) return report({ ok: true });
      if (result === null || !isWanted()) return report(SUPERSEDED);
      if (mode && priorMode && priorMode !== mode && !this.getContextModeState().active) {
        const error = `Switch to ${contextModeLabel(mode)} did not complete — Context is now off`;
        return report({ ok: false, error, contextOff: true, priorMode });
      }
      return report({ ok: false, error: 'Context mode transition did not complete' });
    } catch (error) {
      const failure = { ok: false, error: messageOf(error) || 'Context mode transition failed' };
      return report(isWanted() ? failure : SUPERSEDED, failedLayerIdsOf(error));
    }
  }

  /** See `ModeTransitions.select`. Refused while the layers are being cleared. */
  async selectContextMode(mode: ContextMode | null, options?: SwitchOptions): Promise<boolean | null> {
    if (this.#lifetime.destroyed || !this.#connection || this.#clearing) return false;
    this.#beforeCockpit = null;
    return this.#connection.modes.select(mode, options);
  }

  /** Ends a contacts mode that was only there for the cockpit. */
  async onCockpitLeft(): Promise<void> {
    const before = this.#beforeCockpit;
    this.#beforeCockpit = null;
    const { mode, changing } = this.getContextModeState();
    if (before && mode === 'flights' && !changing) {
      await this.setContextMode(before.mode, { claimVisualAuthority: false });
    }
  }

  /** Runs an operation and tells the user once when it fails. Layer changes made with its token raise no toast. */
  async runUserFacingContextAction<Result>(
    operation: (notificationToken: object) => Result | Promise<Result>,
    failureText = 'Context could not restore every layer; try again',
    { falseIsFailure = true } = {},
  ): Promise<Result | false> {
    if (this.#lifetime.destroyed) return false;
    const token = {};
    this.#userFacingTokens.add(token);
    try {
      const result = await operation(token);
      if (result === false && falseIsFailure) throw new Error('Context transition did not complete');
      return result;
    } catch (error) {
      console.warn('[Context] user-facing transition failed', error);
      this.#showToast(failureText);
      return false;
    } finally {
      this.#userFacingTokens.delete(token);
    }
  }

  /** Resolves once no reaction to a layer change is running. */
  async waitForContextLayerSettlement(): Promise<void> {
    while (this.#reactions.size > 0) await Promise.all(this.#reactions);
  }

  /** Switches every layer off, and forgets the mode with its saved layers. */
  clearSelectedLayers(): Promise<ClearResult> {
    if (this.#lifetime.destroyed) return Promise.resolve({ ...NOTHING_CLEARED, cancelled: true });
    if (this.#clearing) return this.#clearing;
    if (!this.#connection) return Promise.resolve(NOTHING_CLEARED);
    const { manager, modes } = this.#connection;
    const isCurrent = modes.begin();
    const notificationToken = {};
    modes.mode = null;
    modes.session.discard();
    this.#actions.leaveCockpit();
    this.#sync();
    this.#userFacingTokens.add(notificationToken);
    this.#actions.setClearBusy(true);
    this.#clearing = manager
      .clearSelectedLayers({ origin: 'user', notificationToken })
      .then(
        (result) => {
          // Layers that the mode had put aside are off already, but the user had not switched them off.
          adoptLayersOff(manager, manager.layers.keys());
          this.#showToast(describeClear(result));
          return result;
        },
        (error) => {
          console.warn('[Data] clear selected layers failed', error);
          this.#showToast('Selected data layers could not be cleared');
          return { ...NOTHING_CLEARED, error };
        },
      )
      .finally(() => {
        this.#userFacingTokens.delete(notificationToken);
        this.#clearing = null;
        modes.end(isCurrent);
        if (!this.#lifetime.destroyed) this.#actions.setClearBusy(false);
      });
    return this.#clearing;
  }

  /** Stops listening, and supersedes whatever is running. */
  stop(): void {
    if (this.#lifetime.destroyed) return;
    this.#lifetime.destroy();
    this.#connection?.modes.begin();
  }

  /** Gives the saved layers back; for the page's teardown, after `stop`. */
  async restoreForDisposal(): Promise<void> {
    await this.#connection?.modes.deactivate({ isTeardown: true });
  }

  #sync(): void {
    if (!this.#lifetime.destroyed) this.#actions.onStateChange(this.getContextModeState());
  }

  #showToast(text: string): void {
    if (!this.#lifetime.destroyed) this.#actions.showToast(text);
  }
}

function describeClear({ targetIds, clearedIds, notClearedIds }: ClearSelectedLayersResult): string {
  const count = ({ length }: readonly string[]) => `${length} data ${length === 1 ? 'layer' : 'layers'}`;
  if (targetIds.length === 0) return 'No selected data layers';
  return notClearedIds.length > 0 ? `${count(notClearedIds)} could not be cleared` : `Cleared ${count(clearedIds)}`;
}
