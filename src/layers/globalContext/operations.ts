import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import { AWARENESS_SOURCE_LAYERS, isFlightLayer } from './contextSources.ts';
import type { GlobalContextState } from './contextState.ts';
import type { Focus } from './focus.ts';
import type { SubjectKeeper } from './subject.ts';

/** What the context does by itself when it isn't passive: it switches its sources on, and finds a first subject. */
export function createOperations(state: GlobalContextState, keeper: SubjectKeeper, focus: Focus) {
  /** The layers that were off. Those that the user had on are never switched off here. */
  const owned = new Set<string>();
  let activationId = 0;
  let autoFocus: 'untried' | 'retry' | 'done' = 'untried';

  function followedAircraft() {
    return AIRCRAFT_LAYERS.map((id) => state.layers[id]?.getTrackedSubject?.()).find(Boolean);
  }

  function tryAutoFocus(): void {
    if (autoFocus !== 'done' && !state.subject) autoFocus = focus.focusAttentionTarget() ? 'done' : 'retry';
  }

  /** Waits for the aircraft; ships and sites join when they are there. */
  async function enableDependencies(isCurrent: () => boolean): Promise<void> {
    const { dataManager } = state;
    const waits = AWARENESS_SOURCE_LAYERS.map((layerId) => {
      if (!dataManager || !state.layers[layerId] || dataManager.isEffectivelyEnabled(layerId)) return null;
      owned.add(layerId);
      const settled = dataManager.setEnabled(layerId, true).catch(() => {});
      if (isFlightLayer(layerId)) return settled;
      void settled.then(() => {
        if (!isCurrent()) return;
        if (state.subject) keeper.refreshSelectedSubject({ force: true });
        else if (autoFocus === 'retry') tryAutoFocus();
      });
      return null;
    });
    await Promise.all(waits);
  }

  return {
    async activateOperationalContext(): Promise<void> {
      const activation = ++activationId;
      const isCurrent = () => activation === activationId && state.viewer !== null && !state.passive;
      if (autoFocus === 'retry') autoFocus = 'untried';
      try {
        const followed = followedAircraft();
        if (followed) keeper.selectSubject(followed);
        await enableDependencies(isCurrent);
        if (!isCurrent()) return;
        const subject = followedAircraft() ?? state.subject;
        if (subject) keeper.selectSubject(subject);
        else tryAutoFocus();
      } catch (error) {
        console.warn('[Global Context] dependency enable failed', error);
      }
    },
    retryAutoFocus(): void {
      if (autoFocus === 'retry' && !state.passive) tryAutoFocus();
    },
    /** The user has taken over: nothing that is still under way may choose a subject. */
    standDown(): void {
      activationId += 1;
      autoFocus = 'done';
    },
    async releaseOwnedDependencies(): Promise<void> {
      activationId += 1;
      autoFocus = 'untried';
      const layerIds = [...owned];
      owned.clear();
      await Promise.allSettled(layerIds.map((layerId) => state.dataManager?.setEnabled(layerId, false)));
    },
  };
}
