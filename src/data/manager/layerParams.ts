import type { ChangeOrigin, LayerParams, LayerParamValue, RestoreCancellation } from '../dataLayer.ts';
import { isExplicitLayerStateOrigin } from '../layerState/registry.ts';
import { namedError } from './hookCalls.ts';
import type { LayerRecord, ManagerSetting } from './layerRecord.ts';

export interface ParamsIntentResult {
  readonly succeeded: boolean;
  /** The layer's params afterwards. */
  readonly params: LayerParams | null;
  readonly paramsIntentEpoch: number | null;
  readonly error?: unknown;
  readonly cancellationReason?: 'superseded';
}

/** A request for params, which a newer one overtakes. */
export interface ParamsIntent {
  readonly params: LayerParams;
  readonly origin: ChangeOrigin;
  readonly paramsIntentEpoch: number;
}

/** One layer's params: announced before they are applied, reported after. */
export class LayerParamsControl {
  readonly #record: LayerRecord;
  readonly #setting: ManagerSetting;
  #epoch = 0;
  #origin: ChangeOrigin = 'programmatic';

  constructor(record: LayerRecord, setting: ManagerSetting) {
    this.#record = record;
    this.#setting = setting;
  }

  /** Supersedes all earlier requests. */
  supersede(origin: ChangeOrigin): number {
    this.#origin = origin;
    return ++this.#epoch;
  }

  /** Announces the params; null when the layer takes none. */
  reserve(params: LayerParams, origin: ChangeOrigin): ParamsIntent | null {
    const { module, destroying } = this.#record;
    if (destroying || typeof module.setParams !== 'function') return null;
    cancelRestoreFor(this.#record, { origin, reason: 'explicit-params' });
    const intent = { params, origin, paramsIntentEpoch: this.supersede(origin) };
    this.#setting.changes.publish({ ...this.#about(intent), type: 'params-requested', params: clonePlainData(params) });
    return intent;
  }

  apply(intent: ParamsIntent): ParamsIntentResult {
    const { module } = this.#record;
    const { params, origin, paramsIntentEpoch } = intent;
    if (this.#isOvertaken(intent)) return this.#cancel(intent);
    try {
      if (module.setParams?.(params, { origin, paramsIntentEpoch }) === false) throw paramsRejectedError(module.id);
    } catch (error) {
      console.warn(`[Data] ${module.id} setParams error:`, error);
      this.#fail(intent, error);
      return { succeeded: false, error, params: null, paramsIntentEpoch };
    }
    if (this.#isOvertaken(intent)) return this.#cancel(intent);
    const result = this.read() ?? clonePlainData(params);
    this.#settle(intent, result);
    return { succeeded: true, params: result, paramsIntentEpoch };
  }

  /** Records params that the layer took by itself as if they had been requested. Only plain values can be adopted. */
  adopt(params: LayerParams, origin: ChangeOrigin): boolean {
    const intent = this.reserve(clonePlainData(params), origin);
    if (!intent) return false;
    const current = this.read();
    if (current && Object.entries(intent.params).every(([key, value]) => Object.is(current[key], value))) {
      this.#settle(intent, current);
      return true;
    }
    this.#fail(intent, paramsRejectedError(this.#record.id));
    return false;
  }

  read(): LayerParams | null {
    const { module } = this.#record;
    try {
      const params: unknown = module.getParams?.();
      return params !== null && typeof params === 'object' ? clonePlainData(params as LayerParams) : null;
    } catch (error) {
      console.warn(`[Data] ${module.id} getParams error:`, error);
      return null;
    }
  }

  #isOvertaken({ paramsIntentEpoch }: ParamsIntent): boolean {
    return paramsIntentEpoch !== this.#epoch;
  }

  #about({ origin, paramsIntentEpoch }: ParamsIntent) {
    return { layerId: this.#record.id, origin, paramsIntentEpoch };
  }

  #settle(intent: ParamsIntent, params: LayerParams): void {
    const { activity, changes } = this.#setting;
    activity.publish({ type: 'status' });
    activity.publish({ type: 'params-settled', layerId: this.#record.id });
    const requestedParams = clonePlainData(intent.params);
    changes.publish({ ...this.#about(intent), type: 'params', params: clonePlainData(params), requestedParams });
  }

  #fail(intent: ParamsIntent, error: unknown): void {
    const params = clonePlainData(intent.params);
    this.#setting.changes.publish({ ...this.#about(intent), type: 'params-failed', params, error });
  }

  #cancel(intent: ParamsIntent): ParamsIntentResult {
    const cancellationReason = 'superseded';
    this.#setting.changes.publish({
      ...this.#about(intent),
      type: 'params-cancelled',
      cancellationReason,
      successorParamsIntentEpoch: this.#epoch,
      successorOrigin: this.#origin,
    });
    return { succeeded: false, cancellationReason, params: null, paramsIntentEpoch: intent.paramsIntentEpoch };
  }
}

export function paramsRejectedError(layerId: string): Error {
  return namedError('LayerParamsRejectedError', `[Data] ${layerId} rejected layer parameters`);
}

/** An explicit request cancels the layer's pending restore. */
export function cancelRestoreFor(record: LayerRecord, cancellation: RestoreCancellation): void {
  if (isExplicitLayerStateOrigin(cancellation.origin)) cancelPendingRestore(record, cancellation);
}

/** True when the layer had a hook for it, which ran. */
export function cancelPendingRestore({ module }: LayerRecord, cancellation: RestoreCancellation): boolean {
  try {
    if (typeof module.cancelPendingRestore === 'function') module.cancelPendingRestore(cancellation);
    else if (typeof module.cancelPendingTrackingRestore === 'function')
      module.cancelPendingTrackingRestore(cancellation);
    else return false;
    return true;
  } catch (error) {
    console.warn(`[Data] ${module.id} pending restore cancellation error:`, error);
    return false;
  }
}

export function clonePlainData<Data extends LayerParams | LayerParamValue>(data: Data): Data {
  if (Array.isArray(data)) return data.map((item) => clonePlainData(item as LayerParamValue)) as unknown as Data;
  if (data === null || typeof data !== 'object') return data;
  const entries = Object.entries(data).map(([key, value]) => [key, clonePlainData(value as LayerParamValue)]);
  return Object.fromEntries(entries) as Data;
}
