import { Listeners } from '../../lib/listeners.ts';
import { NewestRequest } from '../../lib/newestRequest.ts';

/** Anything that lists frame times and can be told to show one of them. */
export interface WeatherProduct {
  readonly id: string;
  /** How far before the target a frame may lie and still stand for it. Read at every use. */
  readonly maxGapMs: number;
  getTimes(): readonly string[];
  getShownTime(): string | null;
  /** Null hides the product. The signal ends when a newer time is wanted. False when the frame couldn't be shown. */
  apply(time: string | null, options: { signal: AbortSignal }): Promise<unknown>;
  /** A suspended product still follows the clock, but adds no times to the timeline. */
  isSuspended(): boolean;
}

export interface WeatherClockState {
  readonly mode: 'latest' | 'history';
  /** Null in latest mode. */
  readonly target: string | null;
  readonly playing: boolean;
  readonly timeline: readonly string[];
  readonly products: readonly { id: string; shown: string | null; selected: string | null; suspended: boolean }[];
}

export type WeatherClock = ReturnType<typeof createWeatherClock>;

/** Counted from the moment when every product has its frame on show, so a slow frame is never skipped. */
const FRAME_MS = 2_000;

/** Keeps all observed weather on one time: each product's newest frame, or the frames of a moment in the past. */
export function createWeatherClock() {
  /** A product whose last frame failed still gets each new one, but the others don't wait for it. */
  const products = new Map<string, { product: WeatherProduct; hasFailed: boolean }>();
  const listeners = new Listeners<WeatherClockState>('[Weather] clock listener');
  let target: string | null = null;
  let playing = false;
  let destroyed = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** The newest round of `apply` calls, and its result while it is under way. */
  const run = new NewestRequest();
  let pending: Promise<boolean> | null = null;

  const allProducts = () => [...products.values()].map(({ product }) => product);
  const notify = () => listeners.publish(getState());

  function getTimeline(): string[] {
    return inOrder(allProducts().flatMap((product) => (product.isSuspended() ? [] : product.getTimes())));
  }

  /** The newest frame at or before the time, within the product's gap. */
  function selectFor(id: string, time: string): string | null {
    const product = products.get(id)?.product;
    if (!product) return null;
    const frame = inOrder(product.getTimes()).findLast((frame) => Date.parse(frame) <= Date.parse(time));
    return frame && Date.parse(time) - Date.parse(frame) <= product.maxGapMs ? frame : null;
  }

  function selected(product: WeatherProduct): string | null {
    return target ? selectFor(product.id, target) : (inOrder(product.getTimes()).at(-1) ?? null);
  }

  function getState(): WeatherClockState {
    const states = allProducts().map((product) => ({
      id: product.id,
      shown: product.getShownTime(),
      selected: selected(product),
      suspended: product.isSuspended(),
    }));
    return { mode: target ? 'history' : 'latest', target, playing, timeline: getTimeline(), products: states };
  }

  function stopWithoutFrames(): void {
    if (getTimeline().length >= 2) return;
    playing = false;
    clearTimeout(timer);
  }

  function applyAll(): Promise<boolean> {
    clearTimeout(timer);
    stopWithoutFrames();
    const { signal } = run.start();
    const calls = [...products].map(([id, entry]) => {
      const time = selected(entry.product);
      const applied = Promise.resolve()
        .then(() => signal.aborted || products.get(id) !== entry || entry.product.apply(time, { signal }))
        .catch(() => false)
        .then((answer) => {
          if (!signal.aborted) entry.hasFailed = answer === false && !entry.product.isSuspended();
        });
      return { applied, isWaitedFor: !entry.hasFailed };
    });
    const waitedFor = calls.some(({ isWaitedFor }) => isWaitedFor) ? calls.filter((call) => call.isWaitedFor) : calls;
    const result = Promise.all(waitedFor.map(({ applied }) => applied)).then(() => {
      if (signal.aborted) return false;
      pending = null;
      stopWithoutFrames();
      notify();
      scheduleStep();
      return true;
    });
    pending = result;
    notify();
    return result;
  }

  function scheduleStep(): void {
    clearTimeout(timer);
    if (!playing || pending) return;
    timer = setTimeout(() => {
      const timeline = getTimeline();
      if (timeline.length < 2) pause();
      else void setTarget(timeline.find((time) => Date.parse(time) > Date.parse(target!)) ?? timeline[0]!);
    }, FRAME_MS);
  }

  function setTarget(time: string): Promise<boolean> {
    if (destroyed) return Promise.resolve(false);
    const wanted = new Date(time).toJSON();
    if (!wanted) throw new TypeError('Weather target must be a UTC time');
    if (wanted === target) return pending ?? Promise.resolve(true);
    target = wanted;
    return applyAll();
  }

  async function step(direction: number): Promise<boolean> {
    if (Math.abs(direction) !== 1) return false;
    pause();
    const timeline = getTimeline();
    if (timeline.length === 0) return false;
    const from = Date.parse(target ?? timeline.at(-1)!);
    const ahead = direction > 0 ? timeline : timeline.toReversed();
    return setTarget(ahead.find((time) => (Date.parse(time) - from) * direction > 0) ?? ahead.at(-1)!);
  }

  async function play(): Promise<boolean> {
    const timeline = getTimeline();
    if (playing || timeline.length < 2) return pending ?? false;
    playing = true;
    if (!target) return setTarget(timeline.findLast((time) => Date.parse(time) <= Date.now()) ?? timeline[0]!);
    notify();
    scheduleStep();
    return pending ?? true;
  }

  function pause(): void {
    clearTimeout(timer);
    if (!playing) return;
    playing = false;
    notify();
  }

  /** For a product whose times have changed. In latest mode each product shows its newest frame by itself. */
  async function refresh(): Promise<boolean> {
    if (destroyed) return false;
    if (target) return applyAll();
    stopWithoutFrames();
    notify();
    return true;
  }

  return {
    /** Returns a function that unsubscribes. */
    register(product: WeatherProduct): () => void {
      if (destroyed) return () => {};
      if (products.has(product.id)) throw new Error(`Duplicate weather product: ${product.id}`);
      const entry = { product, hasFailed: false };
      products.set(product.id, entry);
      void refresh();
      return () => {
        if (products.get(product.id) !== entry) return;
        products.delete(product.id);
        void refresh();
      };
    },
    getTimeline,
    selectFor,
    setTarget,
    step,
    async latest(): Promise<boolean> {
      if (destroyed) return false;
      target = null;
      playing = false;
      return applyAll();
    },
    play,
    pause,
    togglePlay: () => (playing ? pause() : play()),
    refresh,
    getState,
    subscribe: (listener: (state: WeatherClockState) => void) => (destroyed ? () => {} : listeners.add(listener)),
    destroy(): void {
      [destroyed, playing, pending] = [true, false, null];
      clearTimeout(timer);
      run.cancel();
      products.clear();
      listeners.clear();
    },
  };
}

function inOrder(times: readonly string[]): string[] {
  return [...new Set(times)]
    .filter((time) => !Number.isNaN(Date.parse(time)))
    .sort((a, b) => Date.parse(a) - Date.parse(b));
}
