import { messageOf } from '../../../../contract/messageOf.ts';
import { isFeatureSourceUnavailable } from '../../../app/serverClient/featureOutcome.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import type { LoadedArea } from '../../../data/loadedArea.ts';
import type { AlprCamera } from './alprCamera.ts';
import type { AlprSnapshot, AlprSource } from './alprSource.ts';
import { alprBoxContains, snapAlprBox } from './viewportBox.ts';

const ALPR_QUERY_DEBOUNCE_MS = 300;
const ALPR_FRESH_MS = 600_000;
const FIRST_RETRY_MS = 30_000;
const MAX_RETRY_MS = 240_000;

export type AlprStatus = 'idle' | 'loading' | 'zoom-in' | 'ready' | 'empty' | 'stale' | 'unavailable';

export interface AlprQueryOptions {
  source: Pick<AlprSource, 'fetch' | 'detailZoom'>;
  /** Null when the view is too wide. */
  readBox(): Bounds | null;
  /** Waits a moment for the ground under the cameras. */
  prepare(records: readonly AlprCamera[]): Promise<void>;
  /** Returns how many are drawn. */
  render(records: readonly AlprCamera[]): number;
}

/** Asks for the cameras of the view a moment after it has changed, unless the last answer covers it. */
export class AlprQuery {
  status: AlprStatus = 'idle';
  error: string | null = null;
  /** What is shown is not current. */
  stale = false;
  /** The query in flight follows a failure. */
  retrying = false;
  /** When the next try starts; 0 when none is planned. */
  retryAt = 0;
  lastUpdate: number | null = null;
  readonly #options: AlprQueryOptions;
  #answer: (AlprSnapshot & { readonly box: Bounds }) | null = null;
  #pending: { readonly box: Bounds; readonly abort: AbortController } | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #retryDelayMs = 0;

  constructor(options: AlprQueryOptions) {
    this.#options = options;
  }

  get records(): readonly AlprCamera[] {
    return this.#answer?.records ?? [];
  }

  get saturated(): boolean {
    return this.#answer?.saturated ?? false;
  }

  /** A list that was cut has gaps anywhere. */
  get loadedArea(): LoadedArea {
    const answer = this.#answer;
    if (answer?.noCoverage) return { parts: [], hint: 'Plate readers are mapped in the US and Canada only' };
    const hint = 'Plate readers load closer to the ground';
    return { parts: answer && !answer.saturated ? [answer.box] : [], hint };
  }

  /** Only while that answer is the one for the view. */
  get noCoverage(): boolean {
    return this.status === 'empty' && this.#answer?.noCoverage === true;
  }

  onViewChanged(): void {
    const box = this.#options.readBox();
    if (box && this.#isFresh(box)) void this.run();
    else this.#runIn(ALPR_QUERY_DEBOUNCE_MS);
  }

  /** Never fails: what went wrong is in `error`. */
  async run(): Promise<void> {
    const { source, readBox, prepare } = this.#options;
    this.#clearTimer();
    const view = readBox();
    if (!view) return this.#settle('zoom-in');
    if (this.#isFresh(view)) return this.#settle();
    if (alprBoxContains(this.#pending?.box, view)) return;

    const box = snapAlprBox(view);
    const abort = new AbortController();
    this.#pending?.abort.abort();
    this.#pending = { box, abort };
    this.retrying = this.status === 'unavailable' || this.#retryDelayMs > 0;
    this.status = 'loading';
    this.error = null;
    try {
      const answer = await source.fetch(box, abort.signal);
      if (!abort.signal.aborted) await prepare(answer.records);
      if (abort.signal.aborted) return;
      const covered = alprBoxContains(answer.coverage, box) ? answer.coverage! : box;
      this.#answer = answer.zoomIn ? null : { ...answer, box: covered };
      if (!answer.zoomIn) this.lastUpdate = Date.now();
      this.stale = answer.stale;
      this.#settle(answer.zoomIn ? 'zoom-in' : undefined);
    } catch (error) {
      if (!abort.signal.aborted) this.#fail(error);
    }
  }

  /** The last answer stays, for switching on again over the same area. */
  stop(): void {
    this.#clearTimer();
    this.#end('idle');
    this.#retryDelayMs = 0;
  }

  #settle(status?: AlprStatus): void {
    const drawn = this.#options.render(this.records);
    this.#end(status ?? (drawn === 0 ? 'empty' : this.stale ? 'stale' : 'ready'));
    this.#retryDelayMs = 0;
  }

  #fail(error: unknown): void {
    this.#end('unavailable');
    this.error = messageOf(error) || 'Camera source temporarily unavailable';
    this.stale = this.#answer !== null;
    if (isFeatureSourceUnavailable(error)) return;
    this.#retryDelayMs = Math.min(MAX_RETRY_MS, 2 * this.#retryDelayMs || FIRST_RETRY_MS);
    this.#runIn(this.#retryDelayMs);
    this.retryAt = Date.now() + this.#retryDelayMs;
  }

  #end(status: AlprStatus): void {
    this.#pending?.abort.abort();
    this.#pending = null;
    this.status = status;
    this.error = null;
    this.retrying = false;
  }

  #isFresh(view: Bounds): boolean {
    const answer = this.#answer;
    if (!answer || this.stale || Date.now() - this.lastUpdate! >= ALPR_FRESH_MS) return false;
    const wantedZoom = this.#options.source.detailZoom(view) ?? 0;
    return alprBoxContains(answer.box, view) && (answer.zoom ?? wantedZoom) >= wantedZoom - 1;
  }

  #runIn(delayMs: number): void {
    this.#clearTimer();
    this.#timer = setTimeout(() => void this.run(), delayMs);
  }

  #clearTimer(): void {
    clearTimeout(this.#timer);
    this.retryAt = 0;
  }
}
