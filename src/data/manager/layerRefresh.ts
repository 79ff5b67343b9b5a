import { messageOf } from '../../../contract/messageOf.ts';
import { isAbort, joinSignals, raceWithAbort } from '../../lib/abort.ts';
import { callHook } from './hookCalls.ts';
import type { LayerRecord, ManagerSetting } from './layerRecord.ts';
import { readStats, refreshErrorFromStats } from './layerStats.ts';
import type { RefreshInvalidation } from './managerEvents.ts';

/** After a failure the layer is asked again this soon, then after twice as long each time, up to its usual pace. */
const FIRST_RETRY_MS = 5_000;

/** Keeps one layer fresh while it is on: one refresh at a time, and a late result changes nothing. */
export class LayerRefresh {
  refreshing = false;
  /** Message of the last refresh, if it failed. */
  error: string | null = null;
  /** Settles when no `update` of a refresh is running any more. */
  returned: Promise<unknown> = Promise.resolve();

  readonly #record: LayerRecord;
  readonly #setting: ManagerSetting;
  #epoch = 0;
  #running = new AbortController();
  #timer: ReturnType<typeof setInterval> | undefined;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;
  #retryMs = FIRST_RETRY_MS;

  constructor(record: LayerRecord, setting: ManagerSetting) {
    this.#record = record;
    this.#setting = setting;
  }

  /** Starts polling, or only the ticks on which panels reread a layer that refreshes itself. */
  arm(): void {
    this.disarm();
    this.error = null;
    const { updateInterval, statsRefreshInterval, maxRetryInterval } = this.#record.module;
    const { timers, activity } = this.#setting;
    const periodMs = this.#periodMs;
    if (periodMs) {
      this.#timer = timers.setInterval(() => void this.run(), periodMs);
      // The first update was part of switching on. Layers that stay on without data report its failure here.
      this.#retryAfter(this.#readError());
    } else if (Number(updateInterval) === 0) {
      const tick = () => {
        if (!this.#record.enabled) return;
        if (maxRetryInterval && !this.refreshing) this.#noticeOutage();
        activity.publish({ type: 'status' });
      };
      this.#timer = timers.setInterval(tick, Number(statsRefreshInterval) || 1000);
    }
  }

  disarm(): void {
    this.#setting.timers.clearInterval(this.#timer);
    this.#timer = undefined;
    this.#retryAfter(null);
  }

  /** Refreshes now, unless the layer is refreshing already; true when it succeeded. */
  run(signal?: AbortSignal | null): Promise<boolean> {
    if (!this.#record.isLive || this.refreshing || signal?.aborted) return Promise.resolve(false);
    const refresh = this.#refresh(signal);
    this.returned = refresh;
    return refresh;
  }

  /** Runs a refresh that starts after this call, so that it knows of everything up to now. */
  async request(signal?: AbortSignal | null): Promise<boolean> {
    while (this.refreshing && !signal?.aborted) {
      await raceWithAbort(this.returned, joinSignals(signal, this.#running.signal)).catch(() => {});
    }
    return this.run(signal);
  }

  /** Gives up a running refresh. */
  invalidate(reason: RefreshInvalidation = 'invalidated'): void {
    if (!this.refreshing) return;
    const refreshEpoch = this.#epoch++;
    this.refreshing = false;
    this.#running.abort();
    const { activity, changes } = this.#setting;
    activity.publish({ type: 'status' });
    const { id: layerId, enabled } = this.#record;
    changes.publish({ type: 'refresh-cancelled', layerId, enabled, refreshEpoch, reason });
  }

  async #refresh(callerSignal?: AbortSignal | null): Promise<boolean> {
    const { module } = this.#record;
    const { activity, changes } = this.#setting;
    const refreshEpoch = ++this.#epoch;
    const change = { layerId: module.id, enabled: true, refreshEpoch };
    this.#running = new AbortController();
    const signal = joinSignals(callerSignal, this.#running.signal)!;
    const before = this.returned;
    this.refreshing = true;
    activity.publish({ type: 'status' });
    changes.publish({ ...change, type: 'refresh-transition' });

    let error: unknown = null;
    let isOvertaken = false;
    try {
      await before;
      signal.throwIfAborted();
      const answer = await callHook(this.#setting, module, 'update', { phase: 'refresh', signal });
      if (refreshEpoch !== this.#epoch) return false;
      activity.publish({ type: 'data-updated', layerId: module.id });
      error = this.#readError();
      // As when the user chose another region meanwhile, for which the layer loads by itself.
      isOvertaken = answer === false && error === null;
    } catch (thrown) {
      error = thrown ?? new Error('Refresh failed');
    }
    if (refreshEpoch !== this.#epoch) return false;

    const cancelled = isOvertaken || signal.aborted || isAbort(error);
    this.refreshing = false;
    this.error = cancelled || error === null ? null : messageOf(error);
    if (!cancelled) this.#retryAfter(error);
    activity.publish({ type: 'status' });
    if (cancelled) {
      changes.publish({ ...change, type: 'refresh-cancelled' });
    } else if (error !== null) {
      console.warn(`[Data] ${module.id} refresh error:`, error);
      changes.publish({ ...change, type: 'refresh-failed', phase: 'refresh', error });
    } else {
      changes.publish({ ...change, type: 'refresh' });
    }
    return !cancelled && error === null;
  }

  /** A layer that loads by itself may fail, and recover, between two refreshes. */
  #noticeOutage(): void {
    const error = this.#readError();
    if (error === null) this.error = null;
    if ((error !== null) !== (this.#retryTimer !== undefined)) this.#retryAfter(error);
  }

  get #periodMs(): number | undefined {
    const { refreshInterval, updateInterval } = this.#record.module;
    return [Number(refreshInterval), Number(updateInterval)].find((ms) => ms > 0);
  }

  #readError(): Error | null {
    const { module } = this.#record;
    return refreshErrorFromStats(readStats(this.#record), module.name || module.id);
  }

  /** Null for a success. */
  #retryAfter(error: unknown): void {
    const { timers } = this.#setting;
    timers.clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
    if (error === null) this.#retryMs = FIRST_RETRY_MS;
    const { keyRequired, missingKey, retryInSec } = readStats(this.#record);
    // Layers without a key hear by themselves when the user sets one.
    if (error === null || this.#timer === undefined || keyRequired || missingKey) return;
    const { maxRetryInterval = 0 } = this.#record.module;
    const pauseMs = this.#periodMs ? this.#retryMs : Math.min(this.#retryMs, maxRetryInterval);
    const waitMs = Math.max(pauseMs, 1000 * (Number(retryInSec) || 0));
    // Once the pauses are as long as the usual ones, the polls will do.
    if (waitMs >= (this.#periodMs ?? Number.POSITIVE_INFINITY) || pauseMs === 0) return;
    this.#retryTimer = timers.setTimeout(() => {
      this.#retryTimer = undefined;
      void this.run();
    }, waitMs);
    this.#retryMs *= 2;
  }
}
