import { messageOf } from '../../../../contract/messageOf.ts';
import type { VisibilityIntentOutcome } from '../../../data/manager/managerEvents.ts';
import { probeLayerLifecycle } from '../../agentLayers/layerLifecycle.ts';
import { BY_VOICE, type ToolContext, type ToolPage } from '../toolContext.ts';

/** Switching these changes the context mode, which in turn switches other layers. */
const CONTEXT_MODE_LAYERS = ['rocket-launches', 'satellites'];

export interface LayerSwitch {
  /** The layer stands as asked. */
  readonly reached: boolean;
  /** The request's turn ended, and the request did not succeed. */
  readonly isStale: boolean;
  /** The data manager gave the request up. */
  readonly isCancelled: boolean;
  /** The message of what was thrown on the way. */
  readonly failure?: string;
  /** How far the request got, and which one replaced it. */
  readonly intent?: object;
}

/** Asks for a layer on or off, and waits until the request has settled. */
export async function switchLayer(layerId: string, enabled: boolean, context: ToolContext): Promise<LayerSwitch> {
  const { dataManager, controls, signal } = context;
  let answer: boolean | undefined = false;
  let outcome: VisibilityIntentOutcome | null = null;
  let failure: string | undefined;
  try {
    const { promise, intentEpoch } = dataManager.setEnabledWithIntent(layerId, enabled, { ...BY_VOICE, signal });
    answer = await promise;
    if (intentEpoch !== null) outcome = await dataManager.waitForVisibilityIntent(layerId, intentEpoch);
    if (CONTEXT_MODE_LAYERS.includes(layerId)) await controls.waitForContextLayerSettlement();
  } catch (cause) {
    failure = messageOf(cause);
  }
  return {
    reached: !failure && answer !== false && isSettled(layerId, enabled, context),
    isStale: !context.isCurrent() && !outcome?.succeeded,
    isCancelled: outcome?.succeeded === false && Boolean(outcome.cancellationReason),
    failure,
    intent: outcome ? intentFields(outcome) : undefined,
  };
}

export function isSettled(layerId: string, enabled: boolean, { dataManager }: ToolPage): boolean {
  const state = probeLayerLifecycle(dataManager, layerId);
  const wanted = enabled ? 'enabled' : 'disabled';
  return state.enabled === enabled && state.lifecycleState === wanted && !state.lifecycleUncertain;
}

function intentFields(outcome: VisibilityIntentOutcome): object {
  return {
    phase: outcome.phase,
    cancellationReason: outcome.cancellationReason ?? null,
    successorIntentEpoch: outcome.successorIntentEpoch ?? null,
    successorEnabled: outcome.successorEnabled ?? null,
    successorOrigin: outcome.successorOrigin ?? null,
  };
}
