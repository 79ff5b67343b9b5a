import type { ParamsIntent, ParamsIntentResult } from './layerParams.ts';
import type {
  LayerLifecycleState,
  VisibilityCancellation,
  VisibilityChange,
  VisibilityIntentOutcome,
  VisibilityPhase,
} from './managerEvents.ts';

/** Params that travel with a request to enable, for the moment between `init` and `enable`. */
export interface HeldParams {
  readonly intent: ParamsIntent;
  result: ParamsIntentResult | null;
}

/** One request to switch the layer on or off. */
export interface VisibilityIntent {
  /** What every event about it carries. */
  readonly change: VisibilityChange;
  readonly signal: AbortSignal | null;
  readonly params: HeldParams | null;
  /** "visibility-will-change" goes out when the request is made, not when it runs. */
  readonly announced: boolean;
  phase: VisibilityPhase;
  cancellation: VisibilityCancellation | null;
  failure: { readonly phase: VisibilityPhase; readonly error?: unknown } | null;
  /** The state that this request is moving the layer to; null once it has finished. */
  heading: boolean | null;
  readonly outcome: Promise<VisibilityIntentOutcome>;
}

export function describeOutcome(
  { change, phase, failure, cancellation }: VisibilityIntent,
  result: boolean,
  { enabled: settledEnabled, uncertain }: Pick<LayerLifecycleState, 'enabled' | 'uncertain'>,
): VisibilityIntentOutcome {
  const { intentEpoch, enabled, origin } = change;
  return Object.freeze({
    intentEpoch,
    enabled,
    origin,
    phase,
    result,
    ...failure,
    settledEnabled,
    uncertain,
    succeeded: result && settledEnabled === enabled && !uncertain,
    cancellationReason: null,
    successorIntentEpoch: null,
    successorEnabled: null,
    successorOrigin: null,
    ...cancellation,
  });
}

/** The successor is the newest request, if that is another one; a layer may also have called it off by itself. */
export function describeCancellation(
  { change: { intentEpoch }, phase }: VisibilityIntent,
  successor: VisibilityChange | null,
  byLayer: boolean,
): VisibilityCancellation {
  return {
    intentEpoch,
    phase,
    cancellationReason: byLayer ? 'resource-abort' : successor ? 'superseded' : 'caller-abort',
    ...(successor && {
      successorIntentEpoch: successor.intentEpoch,
      successorEnabled: successor.enabled,
      successorOrigin: successor.origin,
    }),
  };
}
