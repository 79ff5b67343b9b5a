import { isAbort, joinSignals } from '../../lib/abort.ts';
import type { LifecycleHook } from './hookCalls.ts';
import { cancelRestoreFor, type LayerParamsControl, paramsRejectedError } from './layerParams.ts';
import type { LayerRecord, ManagerSetting } from './layerRecord.ts';
import type { LayerRefresh } from './layerRefresh.ts';
import { sourceAvailability } from './layerStats.ts';
import { LayerSteps } from './layerSteps.ts';
import type {
  LifecycleState,
  VisibilityChange,
  VisibilityIntentOutcome,
  VisibilityPhase,
  VisibilityRequestOptions,
} from './managerEvents.ts';
import { describeCancellation, describeOutcome, type HeldParams, type VisibilityIntent } from './visibilityIntent.ts';

/** The reason with which a newer request ends the running transition. */
const SUPERSEDED_VISIBILITY_INTENT = new DOMException('A newer request took over', 'AbortError');

const KEPT_INTENTS = 16;

/**
 * Switches one layer on and off.
 *
 * Every request is an intent with its own epoch. Intents queue, so that only one transition runs at a time; a newer one
 * cuts the running one short, which then puts the layer back in order. The newest decides.
 */
export class LayerVisibility {
  /** The layer is about to be cleared: it counts as off until somebody asks for it again. */
  clearing: { readonly epoch: number } | null = null;

  readonly #record: LayerRecord;
  readonly #setting: ManagerSetting;
  readonly #refresh: LayerRefresh;
  readonly #params: LayerParamsControl;
  readonly #steps: LayerSteps;

  readonly #intents = new Map<number, VisibilityIntent>();
  #newest: VisibilityIntent | null = null;
  #queue: Promise<unknown> = Promise.resolve();
  /** Ends the running transition. */
  #running: AbortController | null = null;
  /** The last transition was overtaken: nobody has asked the guards about the state it left. */
  #leftOvertaken = false;

  constructor(record: LayerRecord, setting: ManagerSetting, refresh: LayerRefresh, params: LayerParamsControl) {
    this.#record = record;
    this.#setting = setting;
    this.#refresh = refresh;
    this.#params = params;
    this.#steps = new LayerSteps(
      record,
      setting,
      refresh,
      (hook, accepted) => void this.#repairAfterLateHook(hook, accepted),
    );
  }

  /** The newest request's number. */
  get epoch(): number {
    return this.#newest?.change.intentEpoch ?? 0;
  }

  /** The newest request waits or runs. */
  get isMoving(): boolean {
    return typeof this.#newest?.heading === 'boolean';
  }

  get isHeadingOn(): boolean {
    if (this.clearing?.epoch === this.epoch) return false;
    const { lifecycleState, enabled } = this.#record;
    return this.#newest?.heading ?? (lifecycleState === 'enabling' || (lifecycleState !== 'disabling' && enabled));
  }

  /** Waits for everything asked for until now. */
  async settled(): Promise<void> {
    await this.#queue;
  }

  /** The promise is true when the layer reached the state; it never rejects. */
  request(
    enabled: boolean,
    { origin = 'programmatic', signal = null, notificationToken = null }: VisibilityRequestOptions = {},
    { announced = false, params = null }: { announced?: boolean; params?: HeldParams | null } = {},
  ): { intentEpoch: number | null; promise: Promise<boolean> } {
    const { changes, requests, cancelClearanceLift } = this.#setting;
    if (!enabled) cancelClearanceLift();
    if (this.#record.destroying) return { intentEpoch: null, promise: Promise.resolve(!enabled) };
    cancelRestoreFor(this.#record, { origin, reason: 'explicit-visibility' });

    const change: VisibilityChange = {
      layerId: this.#record.id,
      enabled,
      origin,
      intentEpoch: this.epoch + 1,
      ...(notificationToken !== null && { notificationToken }),
    };
    const intent = this.#enqueue({ change, signal, params, announced }, (queued) => this.#perform(queued));
    this.#intents.set(change.intentEpoch, intent);
    this.#forgetOldIntents();
    if (announced) changes.publish({ ...change, type: 'visibility-will-change' });
    requests.publish({ ...change, type: 'visibility-requested' });
    this.#running?.abort(SUPERSEDED_VISIBILITY_INTENT);
    return { intentEpoch: change.intentEpoch, promise: intent.outcome.then(({ result }) => result) };
  }

  /** What became of a request; null when it was too long ago. */
  async outcomeOf(epoch: number): Promise<VisibilityIntentOutcome | null> {
    return (await this.#intents.get(epoch)?.outcome) ?? null;
  }

  /** What became of the request that decided in the end, if this one was overtaken; null when nobody can tell. */
  async authoritativeOutcomeOf(epoch: number): Promise<VisibilityIntentOutcome | null> {
    const outcome = await this.outcomeOf(epoch);
    if (!outcome || this.epoch === epoch) return outcome;
    return outcome.cancellationReason === 'superseded' ? this.authoritativeOutcomeOf(this.epoch) : null;
  }

  /** Destroys the layer. False when it refused and stays, or is already being destroyed. */
  async destroy(): Promise<boolean> {
    if (this.#record.destroying) return false;
    this.#setting.cancelClearanceLift();
    this.#record.destroying = true;
    this.#refresh.invalidate('layer-destroyed');
    this.#params.supersede('teardown');
    const change: VisibilityChange = {
      layerId: this.#record.id,
      enabled: false,
      origin: 'teardown',
      intentEpoch: this.epoch + 1,
    };
    const intent = this.#enqueue({ change, signal: null, params: null, announced: false }, () => this.#tearDown());
    this.#running?.abort(SUPERSEDED_VISIBILITY_INTENT);
    return (await intent.outcome).result;
  }

  #enqueue(
    request: Pick<VisibilityIntent, 'change' | 'signal' | 'params' | 'announced'>,
    perform: (intent: VisibilityIntent) => Promise<boolean>,
  ): VisibilityIntent {
    const intent: VisibilityIntent = {
      ...request,
      phase: 'queued',
      cancellation: null,
      failure: null,
      heading: request.change.enabled,
      outcome: this.#queue.then(() => this.#run(intent, perform)),
    };
    this.#queue = intent.outcome;
    this.#newest = intent;
    return intent;
  }

  async #run(
    intent: VisibilityIntent,
    perform: (intent: VisibilityIntent) => Promise<boolean>,
  ): Promise<VisibilityIntentOutcome> {
    const result = await perform(intent).catch((error) => {
      console.error(`[Data] ${this.#record.id} transition error:`, error);
      return this.#fail(intent, intent.phase, error);
    });
    intent.heading = null;
    return describeOutcome(intent, result, this.#record);
  }

  async #perform(intent: VisibilityIntent): Promise<boolean> {
    const { enabled, uncertain } = this.#record;
    if (!this.#isNewest(intent)) return this.#cancel(intent, 'queued');
    if (intent.signal?.aborted) {
      this.#settle(intent);
      return this.#cancel(intent, 'queued');
    }
    if (enabled !== intent.change.enabled || uncertain) return this.#move(intent);
    return this.#leftOvertaken ? this.#adopt(intent) : this.#arrive(intent);
  }

  /** The layer is in the requested state already. */
  #arrive(intent: VisibilityIntent): boolean {
    this.#settle(intent);
    if (!this.#isNewest(intent)) return this.#cancel(intent, 'adoption');
    this.#setting.changes.publish({ ...intent.change, type: 'visibility' });
    return true;
  }

  /** The layer is in the requested state because a transition was overtaken and undone. May it stay so? */
  async #adopt(intent: VisibilityIntent): Promise<boolean> {
    const { change, signal } = intent;
    const reason = await this.#reasonAgainst(change);
    if (!this.#isNewest(intent) || signal?.aborted) {
      this.#settle(intent);
      return this.#cancel(intent, 'adoption');
    }
    if (reason === null) {
      const arrived = this.#arrive(intent);
      void this.#refresh.run(); // it came back without its first update
      return arrived;
    }
    intent.heading = !change.enabled;
    this.#tellStatus();
    this.#setting.changes.publish({ ...change, type: 'visibility-blocked', reason });
    if (!this.#isNewest(intent)) {
      this.#settle(intent);
      return false;
    }
    const reversal = { ...intent, change: { ...change, enabled: !change.enabled }, signal: null, announced: false };
    await this.#move(reversal);
    intent.failure = reversal.failure;
    return false;
  }

  /** Runs a whole transition. */
  async #move(intent: VisibilityIntent): Promise<boolean> {
    const { change } = intent;
    const { activity, changes } = this.#setting;
    const running = new AbortController();
    const signal = joinSignals(intent.signal, running.signal)!;
    this.#running = running;
    try {
      if (!intent.announced) changes.publish({ ...change, type: 'visibility-will-change' });
      const reason = await this.#reasonAgainst(change);
      if (signal.aborted || reason !== null) {
        // An overtaken transition may have left the layer "enabling" on behalf of this request.
        if (this.#isNewest(intent)) this.#settle(intent);
        if (signal.aborted) return this.#cancel(intent, 'guard');
        changes.publish({ ...change, type: 'visibility-blocked', reason: reason! });
        return false;
      }

      const settledEnabled = this.#record.enabled;
      const lifecycleState = change.enabled ? 'enabling' : 'disabling';
      this.#show(lifecycleState);
      changes.publish({ ...change, type: 'visibility-transition', lifecycleState, settledEnabled });
      if (!(await (change.enabled ? this.#enable(intent, signal) : this.#disable(intent, signal)))) return false;
      activity.publish({ type: 'visibility-settled', layerId: change.layerId });
      changes.publish({ ...change, type: 'visibility' });
      return true;
    } finally {
      this.#running = null;
    }
  }

  async #enable(intent: VisibilityIntent, signal: AbortSignal): Promise<boolean> {
    const record = this.#record;
    const refresh = this.#refresh;
    // Told to stop, the layer leaves the globe at once; the step it is in hears of it first, but may be slow to end.
    let leaving: Promise<unknown> | undefined;
    const leave = () => {
      leaving = Promise.resolve().then(() => this.#steps.tidy('disable', 'cancelled-enable cleanup'));
    };
    const enter = (phase: VisibilityPhase) => {
      signal.throwIfAborted();
      intent.phase = phase;
    };
    refresh.invalidate();
    signal.addEventListener('abort', leave);
    try {
      if (!record.initialized) {
        enter('init');
        await this.#steps.run('init', signal);
        record.initialized = true;
      }
      if (intent.params) {
        enter('params');
        this.#applyHeldParams(intent.params);
      }
      enter('enable');
      record.uncertain = false;
      await this.#steps.run('enable', signal, { origin: intent.change.origin });
      enter('update');
      await this.#steps.run('update', signal);
      enter('settle');
      record.enabled = true;
      refresh.arm();
      this.#settle(intent);
      signal.throwIfAborted();
      signal.removeEventListener('abort', leave);
      return true;
    } catch (error) {
      signal.removeEventListener('abort', leave);
      refresh.disarm();
      const cancelled = signal.aborted || isAbort(error);
      const byLayer = !signal.aborted;
      const { phase } = intent;
      if (!cancelled) console.warn(`[Data] ${record.id} ${phase} error:`, error);
      await leaving;
      const tidyError = await this.#steps.tidy(
        'disable',
        `${cancelled ? 'cancelled-enable final' : 'failed-enable'} cleanup`,
      );
      record.enabled = record.uncertain = tidyError !== null;
      this.#settle(intent);
      if (!cancelled) return this.#fail(intent, phase, error);
      if (record.uncertain) return this.#fail(intent, 'cancel-enable-cleanup');
      return this.#cancel(intent, phase, byLayer);
    }
  }

  async #disable(intent: VisibilityIntent, signal: AbortSignal): Promise<boolean> {
    const record = this.#record;
    let isOff = false;
    this.#refresh.invalidate('layer-disabled');
    try {
      await this.#steps.run('disable', signal);
      isOff = true;
      signal.throwIfAborted();
      record.enabled = record.uncertain = false;
      this.#settle(intent);
      signal.throwIfAborted();
      this.#refresh.disarm();
      return true;
    } catch (error) {
      const phase = record.enabled ? 'disable' : 'settle';
      if (signal.aborted || isAbort(error))
        return this.#undoDisable(intent, { phase, isOff, byLayer: !signal.aborted });
      console.warn(`[Data] ${record.id} disable error:`, error);
      record.uncertain = true;
      this.#settle(intent);
      return this.#fail(intent, 'disable', error);
    }
  }

  /** Brings back a layer whose switching off was called off, unless a newer request doesn't want it either. */
  async #undoDisable(
    intent: VisibilityIntent,
    { phase, isOff, byLayer }: { phase: VisibilityPhase; isOff: boolean; byLayer: boolean },
  ): Promise<boolean> {
    const record = this.#record;
    const wanted = record.initialized && (this.#isNewest(intent) || this.#newest!.change.enabled);
    const enableError = wanted ? await this.#steps.tidy('enable', 'cancelled-disable cleanup') : null;
    const isBack = wanted && enableError === null;
    if (!isBack && (wanted || !isOff)) {
      isOff = (await this.#steps.tidy('disable', 'cancelled-disable final cleanup')) === null;
    }
    record.enabled = isBack || !isOff;
    record.uncertain = !isBack && !isOff;
    if (isBack) this.#refresh.arm();
    if (!record.enabled) this.#refresh.disarm();
    this.#settle(intent);
    if (enableError !== null || record.uncertain) return this.#fail(intent, 'cancel-disable-compensation', enableError);
    this.#cancel(intent, phase, byLayer);
    void this.#refresh.run(); // it came back without its first update
    return false;
  }

  async #tearDown(): Promise<boolean> {
    const record = this.#record;
    let hook: LifecycleHook = 'disable';
    await this.#setting.beforeDestroy.ask({ type: 'before-destroy', layerId: record.id }, () => null);
    try {
      if (record.enabled) await this.#steps.run('disable', undefined, { phase: 'destroy-disable' });
      record.enabled = record.uncertain = false;
      this.#refresh.disarm();
      hook = 'destroy';
      await this.#steps.run('destroy');
      return true;
    } catch (error) {
      console.warn(`[Data] ${record.id} ${hook} error:`, error);
      record.destroying = false;
      this.#show(record.enabled ? 'enabled' : 'disabled');
      return false;
    }
  }

  /** Params that somebody has changed meanwhile stay as they are; the layer is wanted all the same. */
  #applyHeldParams(held: HeldParams): void {
    held.result = this.#params.apply(held.intent);
    const { succeeded, cancellationReason, error } = held.result;
    if (!succeeded && !cancellationReason) throw error ?? paramsRejectedError(this.#record.id);
  }

  /** A hook that returns after it was given up may have undone what happened since. */
  async #repairAfterLateHook(hook: LifecycleHook, accepted: boolean): Promise<void> {
    const record = this.#record;
    if (hook === 'init' && accepted) record.initialized = true;
    if (hook !== 'enable' && hook !== 'disable') return;
    while (this.isMoving) await this.#queue;
    if (record.destroying || (hook === 'enable' && record.enabled)) return;
    record.uncertain = true;
    this.request(hook === 'disable' && this.#newest!.change.enabled);
  }

  async #reasonAgainst(change: VisibilityChange): Promise<string | null> {
    const availability = change.enabled ? sourceAvailability(this.#record, this.#setting) : null;
    if (availability?.available === false) return availability.reason || 'Data source unavailable';
    return this.#setting.guards.ask({ ...change, type: 'visibility-will-change' }, readReason);
  }

  /** Shows the state reached, or the one that a newer request is heading for. */
  #settle(intent: VisibilityIntent): void {
    this.#leftOvertaken = !this.#isNewest(intent);
    if (this.#leftOvertaken) this.#show(this.#newest!.change.enabled ? 'enabling' : 'disabling');
    else this.#show(this.#record.enabled ? 'enabled' : 'disabled');
  }

  #show(lifecycleState: LifecycleState): void {
    const { module, enabled, uncertain } = this.#record;
    this.#record.lifecycleState = lifecycleState;
    try {
      module.setLifecyclePresentation?.({ lifecycleState, enabled, uncertain });
    } catch (error) {
      console.warn(`[Data] ${module.id} lifecycle presentation error:`, error);
    }
    this.#tellStatus();
  }

  #cancel(intent: VisibilityIntent, phase: VisibilityPhase, byLayer = false): false {
    const successor = this.#isNewest(intent) ? null : this.#newest!.change;
    intent.phase = phase;
    intent.cancellation = describeCancellation(intent, successor, byLayer);
    this.#setting.changes.publish({ ...intent.change, ...intent.cancellation, type: 'visibility-cancelled' });
    return false;
  }

  #fail(intent: VisibilityIntent, phase: VisibilityPhase, error?: unknown): false {
    intent.failure = { phase, ...(error !== undefined && { error }) };
    this.#setting.changes.publish({ ...intent.change, ...intent.failure, type: 'visibility-failed' });
    return false;
  }

  #tellStatus(): void {
    this.#setting.activity.publish({ type: 'status' });
  }

  #isNewest(intent: VisibilityIntent): boolean {
    return intent.change.intentEpoch === this.epoch;
  }

  #forgetOldIntents(): void {
    for (const [epoch, { heading }] of this.#intents) {
      if (this.#intents.size <= KEPT_INTENTS) return;
      if (heading === null) this.#intents.delete(epoch);
    }
  }
}

function readReason(answer: unknown): string | null {
  const reason = answer !== null && typeof answer === 'object' ? (answer as { reason?: unknown }).reason : answer;
  return typeof reason === 'string' ? reason.trim() || null : null;
}
