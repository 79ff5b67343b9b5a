import { CONTEXT_ANCHOR_LAYERS } from '../../../app/contextAnchors.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type { DataChangeEvent, VisibilityChange } from '../../../data/manager/managerEvents.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import {
  CONTEXT_MODE_LAYERS,
  contextModeAllowedLayers,
  GLOBAL_CONTEXT,
  isContextUserOrigin,
  MISSIONS,
} from './contextModes.ts';
import type { ModeTransitions, TransitionHooks } from './modeTransitions.ts';

export interface ReactionServices extends TransitionHooks {
  manager: DataManager;
  modes: ModeTransitions;
  /** The tokens of running actions that report their own failure. */
  userFacingTokens: Set<unknown>;
  /** Starts a tracked action whose failure is told to the user. */
  react(operation: (notificationToken: object) => Promise<unknown>, failureText?: string): void;
  /** Null unless the layers are being cleared. */
  readClearing(): Promise<unknown> | null;
  showToast(text: string): void;
  /** The user has switched a layer, or chosen one of its objects. */
  onUserChange(): void;
}

type EventOf<Type> = Extract<DataChangeEvent, { type: Type }>;

/** Keeps the modes consistent with whatever else switches layers: a row of the data panel, the voice agent, a failure. */
export function connectLayerReactions(services: ReactionServices, lifetime: Lifetime): void {
  const { manager, modes, userFacingTokens, react, readClearing, showToast, sync, leaveCockpit } = services;
  const { session } = modes;
  /** The user's request for the missions that waits for a clear to finish. */
  let deferredEpoch: number | null = null;

  const deactivate = () => react((notificationToken) => modes.deactivate({ notificationToken }));
  const toastUnlessTold = ({ notificationToken }: VisibilityChange, text: string) => {
    if (!userFacingTokens.has(notificationToken)) showToast(text);
  };

  lifetime.add(manager.subscribeVisibilityRequests(onRequest));
  lifetime.add(manager.addVisibilityGuard(guard));
  lifetime.add(
    manager.subscribeBeforeDestroy(
      ({ layerId }) => session.hasSnapshot && modes.deactivate({ excludeLayerIds: [layerId], isTeardown: true }),
    ),
  );
  lifetime.add(
    manager.subscribe((event) => {
      // A page that opens from a link, or is reloaded in a mode, switches layers without a word on the modes.
      if (event.type === 'visibility' && event.origin === 'share-restore') sync();
      else if (event.type === 'visibility') onChanged(event);
      else if (event.type === 'visibility-cancelled') onCancelled(event);
      else if (event.type === 'visibility-failed') onFailed(event);
      else if (event.type === 'visibility-blocked') onBlocked(event);
      else if (event.type === 'params') return session.recordParams(event, modes.effectiveMode);
      else return;
      sync();
    }),
  );

  function onRequest(change: VisibilityChange): void {
    const { layerId, enabled, origin, intentEpoch } = change;
    if (isUserAnchorEntryRequest(change)) session.capture({ excludeLayerIds: [layerId] });
    if (layerId !== MISSIONS || !isContextUserOrigin(origin)) return;
    deferredEpoch = enabled && readClearing() ? intentEpoch : null;
    if (!readClearing()) return;
    if (!enabled) session.discard();
    modes.entering = enabled ? 'space-missions' : null;
    sync();
  }

  /** Answers the reason against a change, or null. */
  function guard(change: VisibilityChange): string | null | Promise<string | null> {
    const { layerId, enabled, origin, intentEpoch } = change;
    const isForeign =
      enabled && origin !== 'context-restore' && !contextModeAllowedLayers('space-missions').has(layerId);
    if (modes.effectiveMode === 'space-missions' && isForeign) {
      const name = manager.layers.get(layerId)?.module.name || layerId;
      return `Space Missions isolates replay data. Exit the mode to enable ${name}.`;
    }
    if (!isUserAnchorEntryRequest(change)) return null;
    if (layerId === MISSIONS && intentEpoch === deferredEpoch) return enterAfterClear(change);
    return modes.changing ? null : enterDirectly(change);
  }

  /** The clear skips a layer that was asked for after it began, so it never waits for this guard. */
  async function enterAfterClear(change: VisibilityChange): Promise<string | null> {
    await readClearing();
    if (deferredEpoch !== change.intentEpoch) return null;
    deferredEpoch = null;
    return enterDirectly(change);
  }

  /** The user switched an anchor layer on by itself: the other layers go first. */
  async function enterDirectly({ layerId, notificationToken: given }: VisibilityChange): Promise<string | null> {
    const mode = layerId === MISSIONS ? 'space-missions' : null;
    const notificationToken = given ?? {};
    const isCurrent = modes.watch();
    if (!given) userFacingTokens.add(notificationToken);
    modes.entering = mode;
    modes.changing = true;
    sync();
    try {
      await session.isolate(mode, { notificationToken });
      return null;
    } catch (error) {
      // A newer transition owns the layers now, and may be waiting for this guard.
      if (!isCurrent()) return null;
      modes.entering = modes.mode = null;
      console.warn(`[Context] ${layerId} isolation failed`, error);
      await session
        .restore({ excludeLayerIds: CONTEXT_ANCHOR_LAYERS, notificationToken })
        .catch((cause) => console.warn(`[Context] ${layerId} rollback failed`, cause));
      return `${mode ? 'Space Missions' : 'Context'} could not start because another layer did not stop cleanly`;
    } finally {
      if (!given) userFacingTokens.delete(notificationToken);
      modes.end(isCurrent);
    }
  }

  function onChanged(change: EventOf<'visibility'>): void {
    const { layerId, enabled, origin } = change;
    const { mode, effectiveMode } = modes;
    const isByUser = isContextUserOrigin(origin);
    if (layerId === MISSIONS) modes.entering = null;
    if (origin === 'user') services.onUserChange();
    session.recordUserChange(change, effectiveMode);
    // Asked for again before the clear had switched it off, so it never came past the guard.
    if (layerId === MISSIONS && change.intentEpoch === deferredEpoch) modes.mode = 'space-missions';

    const losesLayer =
      !enabled && mode !== null && layerId !== GLOBAL_CONTEXT && CONTEXT_MODE_LAYERS[mode].includes(layerId);
    if (losesLayer && isByUser) deactivate();
    else if (modes.changing) return;
    else if (layerId === GLOBAL_CONTEXT) {
      if (enabled || mode === 'flights') modes.mode = null;
      if (!enabled && session.hasSnapshot && effectiveMode !== 'space-missions') deactivate();
    } else if (layerId === MISSIONS) {
      if (!isByUser && effectiveMode !== 'space-missions') return;
      if (enabled) modes.mode = 'space-missions';
      else if (mode === 'space-missions') modes.mode = null;
      if (!enabled && session.hasSnapshot && mode !== 'flights') deactivate();
    } else if (losesLayer && effectiveMode === 'flights') deactivate();
    if (modes.mode !== 'flights') leaveCockpit();
  }

  function onCancelled(change: EventOf<'visibility-cancelled'>): void {
    const { layerId, enabled, intentEpoch, cancellationReason, successorEnabled } = change;
    if (layerId !== MISSIONS || !enabled) return;
    if (cancellationReason === 'superseded' && successorEnabled) return; // the newer request carries the entry on
    if (deferredEpoch === intentEpoch) deferredEpoch = null;
    const wasInContacts = modes.effectiveMode === 'flights';
    modes.entering = null;
    if (wasInContacts) return;
    restoreAfterSettling(layerId, 'Space Missions cancellation could not restore the previous layer state');
  }

  function onFailed(change: EventOf<'visibility-failed'>): void {
    const { layerId, enabled } = change;
    const message = `${layerId} could not ${enabled ? 'start' : 'stop'} cleanly`;
    if (layerId === MISSIONS) modes.entering = null;
    const isAnchor = enabled && CONTEXT_ANCHOR_LAYERS.includes(layerId);
    if (!isAnchor || !restoreAfterSettling(layerId, message, () => showToast(message)))
      toastUnlessTold(change, message);
  }

  function onBlocked(change: EventOf<'visibility-blocked'>): void {
    if (change.layerId === MISSIONS) modes.entering = null;
    toastUnlessTold(change, change.reason || 'That layer is unavailable in the current Context mode');
  }

  /** False when there is nothing to restore, or a running transition does it. */
  function restoreAfterSettling(layerId: string, failureText: string, onRestored = () => {}): boolean {
    if (!session.hasSnapshot || modes.changing) return false;
    const isCurrent = modes.watch();
    modes.mode = null;
    react(async (notificationToken) => {
      await manager.waitForLayerSettled(layerId);
      if (isCurrent()) await modes.deactivate({ notificationToken });
      onRestored();
    }, failureText);
    return true;
  }
}

function isUserAnchorEntryRequest({ layerId, enabled, origin }: VisibilityChange): boolean {
  return enabled && isContextUserOrigin(origin) && CONTEXT_ANCHOR_LAYERS.includes(layerId);
}
