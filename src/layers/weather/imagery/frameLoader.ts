import { imageryHostError } from '../../../app/mapStacks/imageryHost.ts';
import { governorRequestRender } from '../../../app/renderGovernor.ts';
import { raceWithAbort } from '../../../lib/abort.ts';
import { type FrameId, isSameFrame, type RendererOptions } from './renderer.ts';

const FRAME_TIMEOUT_MS = 25_000;

/** The frame that is being loaded, at most one, and what became of the last. */
export class FrameLoader {
  error: string | null = null;
  loadMs: number | null = null;
  #loading: { frame: FrameId; abandon: AbortController; result: Promise<boolean>; isOwned: boolean } | null = null;
  #restartTimeout = () => {};
  readonly #options: RendererOptions;

  constructor(options: RendererOptions) {
    this.#options = options;
  }

  get frame(): FrameId | null {
    return this.#loading?.frame ?? null;
  }

  /** The result of this very frame, if it is under way and no caller's signal governs it yet. */
  join(frame: FrameId, signal?: AbortSignal | null): Promise<boolean> | null {
    const loading = this.#loading;
    if (!loading || loading.isOwned || !isSameFrame(loading.frame, frame)) return null;
    loading.isOwned = Boolean(signal);
    signal?.addEventListener('abort', () => this.#loading === loading && this.abandon(), { once: true });
    return loading.result;
  }

  /**
   * `prepare` gets the frame ready unseen and returns the step that shows it. Its signal is aborted if the frame is
   * never to be shown, and only then: that is where it takes back what it made.
   */
  load(
    frame: FrameId,
    signal: AbortSignal | null | undefined,
    prepare: (signal: AbortSignal) => Promise<() => void>,
  ): Promise<boolean> {
    this.abandon();
    this.error = null;
    const abandon = new AbortController();
    const result = this.#run(abandon, prepare);
    this.#loading = { frame, abandon, result, isOwned: false };
    this.#changed();
    return this.join(frame, signal)!;
  }

  /** A part of the loading frame has arrived. With many layers loading at once it is slow, but it hasn't failed. */
  noteProgress(): void {
    this.#restartTimeout();
  }

  abandon(): void {
    this.#loading?.abandon.abort();
    this.#loading = null;
  }

  /** What both renderers tell alike. */
  describe(shown: FrameId | undefined, hidden: boolean) {
    return {
      product: shown?.snapshot.product ?? null,
      time: hidden ? null : (shown?.time ?? null),
      infrared: (this.frame ?? shown)?.infrared ?? 'filtered',
      loading: this.frame !== null,
      hidden,
      frameLoadMs: this.loadMs,
      error: imageryHostError(this.#options.getHost()) ?? this.error,
    };
  }

  async #run(abandon: AbortController, prepare: (signal: AbortSignal) => Promise<() => void>): Promise<boolean> {
    const startedAt = performance.now();
    const timeout = new AbortController();
    const startTimer = () => setTimeout(() => timeout.abort(), this.#options.timeoutMs ?? FRAME_TIMEOUT_MS);
    let timer = startTimer();
    this.#restartTimeout = () => {
      clearTimeout(timer);
      timer = startTimer();
    };
    const show = await raceWithAbort(prepare(abandon.signal), AbortSignal.any([abandon.signal, timeout.signal])).catch(
      () => null,
    );
    clearTimeout(timer);
    if (abandon.signal.aborted) return false;
    this.#loading = null;
    if (show) this.loadMs = performance.now() - startedAt;
    else abandon.abort();
    this.error = show ? null : 'Weather tiles unavailable';
    show?.();
    this.#changed();
    return show !== null;
  }

  #changed(): void {
    governorRequestRender('weather frame');
    this.#options.onChange();
  }
}

/** Work in the background, one piece at a time, each known by a key. */
export class BackgroundJob {
  #running: { key: string; abort: AbortController } | null = null;
  readonly #timeoutMs: number;

  constructor(timeoutMs = FRAME_TIMEOUT_MS) {
    this.#timeoutMs = timeoutMs;
  }

  get key(): string | null {
    return this.#running?.key ?? null;
  }

  /** True when it succeeded, false when it failed, null when it was cancelled. */
  async run(key: string, work: (signal: AbortSignal) => Promise<unknown>): Promise<boolean | null> {
    this.cancel();
    const job = { key, abort: new AbortController() };
    this.#running = job;
    const signal = AbortSignal.any([job.abort.signal, AbortSignal.timeout(this.#timeoutMs)]);
    const hasSucceeded = await work(signal).then(
      () => true,
      () => false,
    );
    if (this.#running !== job) return null;
    this.cancel();
    return hasSucceeded;
  }

  cancel(): void {
    this.#running?.abort.abort();
    this.#running = null;
  }
}

/** Loads ahead, but not what is under way or was loaded last. */
export class Prefetcher extends BackgroundJob {
  #doneKey: string | null = null;

  async fetch(key: string, work: (signal: AbortSignal) => Promise<unknown>): Promise<boolean> {
    if (key === this.key || key === this.#doneKey || !(await this.run(key, work))) return false;
    this.#doneKey = key;
    return true;
  }

  reset(): void {
    this.cancel();
    this.#doneKey = null;
  }
}
