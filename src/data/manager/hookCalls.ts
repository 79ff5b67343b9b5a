import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { abortError } from '../../lib/abort.ts';
import type { ChangeOrigin, DataLayer, LifecycleOptions } from '../dataLayer.ts';

export type LifecycleHook = 'init' | 'enable' | 'update' | 'disable' | 'destroy';
export type Timers = Pick<typeof globalThis, 'setTimeout' | 'clearTimeout' | 'setInterval' | 'clearInterval'>;

export interface HookSetting {
  readonly viewer: GlobeViewer;
  readonly timers: Timers;
  /** The timeout of a hook, so that one hung request can't block its layer for ever. */
  readonly hookLimitMs: number;
}

export interface HookCall {
  /** What the layer is doing, for messages. */
  phase?: string;
  /** Without one the layer gets no options at all: a clean-up can't be called off. */
  signal?: AbortSignal | null;
  origin?: ChangeOrigin;
  /** Called when a hook returns after its timeout. */
  onLateReturn?: (accepted: boolean) => void;
}

/** Calls a layer's hook and waits for its answer, within the limit. */
export function callHook(
  setting: HookSetting,
  layer: DataLayer,
  hook: LifecycleHook,
  { phase = hook, signal, origin, onLateReturn }: HookCall = {},
): Promise<unknown> {
  const run = (limited: AbortSignal) => {
    const options = signal ? [{ signal: limited, ...(origin && { origin }) }] : [];
    return (layer[hook] as Hook | undefined)?.call(layer, setting.viewer, ...options);
  };
  return withinLimit(setting, `${layer.name || layer.id} ${phase}`, run, { signal, onLateReturn });
}

type Hook = (viewer: GlobeViewer, options?: LifecycleOptions) => unknown;

/** The same for a step that the layer may refuse. */
export async function runStep(
  setting: HookSetting,
  layer: DataLayer,
  hook: LifecycleHook,
  call: HookCall = {},
): Promise<void> {
  if ((await callHook(setting, layer, hook, call)) === false)
    throw lifecycleRejectedError(layer.id, call.phase ?? hook);
}

/** Runs work with a timeout. Its signal aborts with the caller's, and at the timeout. */
export function withinLimit<Result>(
  { timers, hookLimitMs }: Pick<HookSetting, 'timers' | 'hookLimitMs'>,
  name: string,
  run: (signal: AbortSignal) => Result | Promise<Result>,
  { signal, onLateReturn }: Pick<HookCall, 'signal' | 'onLateReturn'> = {},
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const controller = new AbortController();
    const abort = () => controller.abort(abortError(signal?.reason));
    if (signal?.aborted) abort();
    signal?.addEventListener('abort', abort);

    let givenUp = false;
    const release = () => {
      timers.clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
    };
    const timer = timers.setTimeout(() => {
      givenUp = true;
      release();
      const text = `${name} took longer than ${hookLimitMs / 1000} s`;
      reject(new Error(text));
      controller.abort(abortError(text));
    }, hookLimitMs);

    const work = async () => run(controller.signal);
    work().then(
      (result) => {
        release();
        resolve(result);
        if (givenUp) onLateReturn?.(result !== false);
      },
      (error) => {
        release();
        reject(error);
        if (givenUp) onLateReturn?.(false);
      },
    );
  });
}

function lifecycleRejectedError(layerId: string, phase: string): Error {
  return namedError('LifecycleRejectedError', `[Data] ${layerId} ${phase} rejected the lifecycle transition`);
}

export function namedError(name: string, message: string): Error {
  return Object.assign(new Error(message), { name });
}
