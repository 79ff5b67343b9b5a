import { messageOf } from '../../../contract/messageOf.ts';
import { isAbort } from '../../lib/abort.ts';
import type { ChangeOrigin, LayerParams } from '../dataLayer.ts';
import { type HookSetting, withinLimit } from './hookCalls.ts';
import { clonePlainData, type ParamsIntentResult, paramsRejectedError } from './layerParams.ts';
import type { ManagedLayer } from './managedLayer.ts';
import type {
  ClearedLayer,
  ClearSelectedLayersResult,
  LayerRestoreResult,
  TrackingTargetResult,
  VisibilityRequestOptions,
} from './managerEvents.ts';
import type { HeldParams } from './visibilityIntent.ts';

interface Caller {
  readonly origin: ChangeOrigin;
  readonly signal: AbortSignal | null;
}

/** Switches off every layer that is on or about to be, last registered first. */
export async function clearLayers(
  layers: ReadonlyMap<string, ManagedLayer>,
  options: VisibilityRequestOptions,
): Promise<ClearSelectedLayersResult> {
  const targets = [...layers.values()]
    .filter(({ visibility }) => visibility.isHeadingOn)
    .reverse()
    .map((layer) => ({ layer, clearing: { epoch: layer.visibility.epoch } }));
  // All at once: a layer that awaits its turn counts as off already.
  for (const { layer, clearing } of targets) layer.visibility.clearing = clearing;

  const items: ClearedLayer[] = [];
  for (const { layer, clearing } of targets) {
    const { record, visibility } = layer;
    let result: boolean | undefined;
    let error: unknown = null;
    let superseded = visibility.epoch !== clearing.epoch;
    if (!superseded) {
      const { intentEpoch, promise } = visibility.request(false, options);
      result = await promise;
      superseded = intentEpoch !== null && visibility.epoch !== intentEpoch;
      if (intentEpoch !== null) error = (await visibility.outcomeOf(intentEpoch))?.error ?? null;
    }
    if (visibility.clearing === clearing) visibility.clearing = null;
    const isThere = layers.get(record.id) === layer;
    const enabled = isThere && record.enabled;
    const lifecycleState: ClearedLayer['lifecycleState'] = isThere ? record.lifecycleState : 'missing';
    const uncertain = !isThere || record.uncertain;
    const cleared = !enabled && lifecycleState === 'disabled' && !uncertain;
    const state = { enabled, lifecycleState, uncertain };
    items.push({ id: record.id, requested: false, cleared, result, error, superseded, ...state });
  }
  return {
    targetIds: items.map(({ id }) => id),
    items,
    clearedIds: items.filter(({ cleared }) => cleared).map(({ id }) => id),
    notClearedIds: items.filter(({ cleared }) => !cleared).map(({ id }) => id),
  };
}

/** Switches all given layers at once; throws when one of them isn't, in the end, in the state wanted. */
export async function restoreEnabledLayers(
  layers: readonly ManagedLayer[],
  wantedIds: ReadonlySet<string>,
  options: VisibilityRequestOptions,
): Promise<void> {
  const requests = layers.map(({ record, visibility }) => {
    const enabled = wantedIds.has(record.id);
    return { record, visibility, enabled, epoch: visibility.request(enabled, options).intentEpoch };
  });
  const outcomes = await Promise.all(
    requests.map(({ visibility, epoch }) => (epoch === null ? null : visibility.authoritativeOutcomeOf(epoch))),
  );
  const failedLayerIds = requests
    .filter(({ record, visibility, enabled }, index) => {
      const outcome = outcomes[index];
      const isThere = enabled ? record.isLive : !record.enabled && record.lifecycleState === 'disabled';
      return !outcome || outcome.error !== undefined || !isThere || record.uncertain || visibility.isMoving;
    })
    .map(({ record }) => record.id);
  if (failedLayerIds.length === 0) return;
  throw Object.assign(new Error(`Failed to restore layer "${failedLayerIds[0]}" visibility`), { failedLayerIds });
}

/** Puts one layer into a saved state and tells precisely what came of it. */
export async function restoreLayer(
  { record, params: paramsControl, visibility }: ManagedLayer,
  { enabled, params }: { enabled: boolean; params: LayerParams | null },
  { origin, signal }: Caller,
): Promise<LayerRestoreResult> {
  let held: HeldParams | null = null;
  let paramsResult: ParamsIntentResult | null = null;
  if (params) {
    const intent = paramsControl.reserve(clonePlainData(params), origin);
    if (!intent) {
      const error = paramsRejectedError(record.id);
      paramsResult = { succeeded: false, error, params: null, paramsIntentEpoch: null };
    } else if (enabled && !record.enabled) {
      held = { intent, result: null };
    } else {
      paramsResult = paramsControl.apply(intent);
    }
  }

  const { intentEpoch } = visibility.request(enabled, { origin, signal }, { params: held });
  const outcome = intentEpoch === null ? null : await visibility.outcomeOf(intentEpoch);
  const decided =
    outcome?.cancellationReason === 'superseded' ? await visibility.authoritativeOutcomeOf(intentEpoch!) : outcome;
  // The layer may have come on by itself meanwhile, and then never took them.
  if (held && !held.result && outcome?.succeeded) held.result = paramsControl.apply(held.intent);
  paramsResult ??= held?.result ?? null;

  const error = paramsResult?.error ?? decided?.error ?? outcome?.error;
  const paramsTaken = !params || paramsResult?.succeeded === true;
  return {
    layerId: record.id,
    targetEnabled: enabled,
    origin,
    phase: outcome?.phase ?? (signal?.aborted ? 'reserved' : 'unknown'),
    completionPhase: decided?.phase ?? null,
    settledEnabled: record.enabled,
    lifecycleState: record.lifecycleState,
    lifecycleUncertain: record.uncertain,
    appliedOptions: params && paramsTaken ? clonePlainData(params) : {},
    intentEpoch,
    authoritativeIntentEpoch: decided?.intentEpoch ?? null,
    authoritativeEnabled: decided?.enabled ?? null,
    authoritativeOrigin: decided?.origin ?? null,
    paramsIntentEpoch: held?.intent.paramsIntentEpoch ?? paramsResult?.paramsIntentEpoch ?? null,
    cancellationReason: outcome?.cancellationReason ?? paramsResult?.cancellationReason ?? null,
    successorIntentEpoch: outcome?.successorIntentEpoch ?? null,
    successorEnabled: outcome?.successorEnabled ?? null,
    successorOrigin: outcome?.successorOrigin ?? null,
    errorClass: error !== undefined ? nameOf(error) : signal?.aborted ? 'AbortError' : null,
    ...(error !== undefined && { error: messageOf(error) }),
    persistenceWrite: false,
    succeeded: paramsTaken && decided?.succeeded === true && record.enabled === enabled && !record.uncertain,
  };
}

/** Refreshes a layer and asks it whether it knows a contact that is to be followed. */
export async function resolveTrackingTarget(
  { module, record, refresh }: ManagedLayer,
  targetId: string,
  { origin, signal }: Caller,
  setting: HookSetting,
): Promise<TrackingTargetResult> {
  const base = { layerId: record.id, targetId, origin, refreshSucceeded: false };
  if (!record.enabled || record.destroying) return { ...base, status: 'unavailable', reason: 'layer-unavailable' };
  if (typeof module.resolveTrackingRestoreTarget !== 'function') {
    return { ...base, status: 'unsupported', reason: 'tracking-restore-unsupported' };
  }
  const cancelled = () => ({ ...base, status: 'cancelled' as const, reason: messageOf(signal?.reason) || 'aborted' });
  if (signal?.aborted) return cancelled();

  base.refreshSucceeded = await refresh.request(signal);
  if (signal?.aborted) return cancelled();
  if (!record.enabled || record.destroying) return { ...base, status: 'destroyed', reason: 'layer-destroyed' };
  try {
    const { refreshSucceeded } = base;
    const answer = await withinLimit(
      setting,
      `${module.name || module.id} tracking restore`,
      () => module.resolveTrackingRestoreTarget!(targetId, { signal, origin, refreshSucceeded }),
      { signal },
    );
    if (signal?.aborted) return cancelled();
    const isKnown = TRACKING_STATUSES.includes(answer?.status);
    return { ...base, ...answer, status: isKnown ? answer.status : 'source-unavailable' };
  } catch (error) {
    if (signal?.aborted || isAbort(error)) {
      const reason = messageOf(signal?.reason ?? error) || 'aborted';
      return { ...base, status: 'cancelled', reason, errorClass: 'AbortError' };
    }
    return { ...base, status: 'source-unavailable', reason: messageOf(error), errorClass: nameOf(error) };
  }
}

const TRACKING_STATUSES: readonly unknown[] = [
  'found',
  'missing',
  'source-unavailable',
  'cancelled',
  'superseded',
  'destroyed',
];

function nameOf(error: unknown): string {
  return error instanceof Error ? error.name : 'Error';
}
