import { type HookCall, type LifecycleHook, runStep } from './hookCalls.ts';
import type { LayerRecord, ManagerSetting } from './layerRecord.ts';
import type { LayerRefresh } from './layerRefresh.ts';

/** Calls one layer's hooks, never two at a time. */
export class LayerSteps {
  readonly #record: LayerRecord;
  readonly #setting: ManagerSetting;
  readonly #refresh: LayerRefresh;
  readonly #onLateReturn: (hook: LifecycleHook, accepted: boolean) => void;

  /** `onLateReturn` hears of a hook that was given up and then returned after all. */
  constructor(
    record: LayerRecord,
    setting: ManagerSetting,
    refresh: LayerRefresh,
    onLateReturn: (hook: LifecycleHook, accepted: boolean) => void,
  ) {
    this.#record = record;
    this.#setting = setting;
    this.#refresh = refresh;
    this.#onLateReturn = onLateReturn;
  }

  /** Throws when the layer refuses. Only `disable` may start while another hook runs: it ends them all. */
  async run(hook: LifecycleHook, signal?: AbortSignal, call: Pick<HookCall, 'phase' | 'origin'> = {}): Promise<void> {
    if (hook !== 'disable') await this.#refresh.returned;
    signal?.throwIfAborted();
    const onLateReturn = (accepted: boolean) => this.#onLateReturn(hook, accepted);
    await runStep(this.#setting, this.#record.module, hook, { ...call, signal, onLateReturn });
  }

  /** Puts the layer back in order without a way to call it off. Null, or what went wrong. */
  async tidy(hook: 'enable' | 'disable', name: string): Promise<unknown> {
    try {
      const phase = name.startsWith('cancelled-disable') ? 'cancel-disable-compensation' : 'cancel-enable-cleanup';
      await this.run(hook, undefined, { phase });
      return null;
    } catch (error) {
      console.warn(`[Data] ${this.#record.id} ${name} error:`, error);
      return error ?? new Error(`${name} failed`);
    }
  }
}
