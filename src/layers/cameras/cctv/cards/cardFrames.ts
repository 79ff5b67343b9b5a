import type { CctvCamera } from '../model/pose.ts';
import { createCanvas, loadStill } from '../scene/framePainting.ts';

export const CARD_FRAME_TICK_MS = 250;
const CARD_FRAME_BURST_MAX_IN_FLIGHT = 4;
const CARD_FRAME_BURST_SPACING_MS = 250;
const CARD_FRAME_STEADY_SPACING_MS = 1000;
const CARD_FRAME_BACKOFF_BASE_MS = 15_000;
const CARD_FRAME_BACKOFF_MAX_MS = 300_000;
const CARD_FRAME_SLOT_LIMIT = 96;
const CARD_FRAME_WIDTH = 192;
const CARD_FRAME_HEIGHT = 108;
const DEFAULT_FRAME_REFRESH_MS = 300_000;
const PROVIDER_FRAME_REFRESH_MS = new Map([
  ['austin transportation & public works', 300_000],
  ['transport for london', 180_000],
  ['caltrans', 180_000],
  ['ontario 511', 180_000],
  ['txdot', 180_000],
  ['fintraffic', 600_000],
]);

/** The overlay reads it in every frame, so it is changed in place. Times are 0 until they first happen. */
export interface CardFrameSlot {
  frame: HTMLCanvasElement | null;
  /** When the last good frame came. */
  stamp: number;
  failCount: number;
  lastAttemptAt: number;
}

export interface CardFramesOptions {
  frameUrlFor(camera: CctvCamera, refreshMs: number): string;
  onFrame(): void;
  /** Null for a picture that failed. */
  loadFrame?: (url: string, signal: AbortSignal) => Promise<HTMLCanvasElement | null>;
  isHidden?: () => boolean;
}

/** Fetches the cards' pictures: quickly while cards are empty, then one at a time. */
export class CardFrames {
  readonly #options: Required<CardFramesOptions>;
  readonly #slots = new Map<string, CardFrameSlot>();
  readonly #pending = new Map<string, AbortController>();
  #fetchMode: 'steady' | 'burst' = 'steady';
  #fetchCount = 0;
  #lastFetchAt = 0;
  #minSpacingMs: number | null = null;

  constructor(options: CardFramesOptions) {
    this.#options = { loadFrame: loadThumbnail, isHidden: () => document.hidden, ...options };
  }

  get counters() {
    return {
      frameFetches: this.#fetchCount,
      minFrameFetchSpacingMs: this.#minSpacingMs,
      fetchMode: this.#fetchMode,
      fetchesInFlight: this.#pending.size,
    };
  }

  slotOf(id: string): CardFrameSlot {
    const slot = this.#slots.get(id) ?? { frame: null, stamp: 0, failCount: 0, lastAttemptAt: 0 };
    this.#slots.set(id, slot);
    return slot;
  }

  /** Starts at most one fetch: for the first empty card, else for the oldest picture. */
  tick(cameras: readonly CctvCamera[], { mayBurst }: { mayBurst: boolean }): void {
    const stampOf = ({ id }: CctvCamera) => this.slotOf(id).stamp;
    const due = cameras.filter((camera) => this.#isDue(camera)).sort((a, b) => stampOf(a) - stampOf(b));
    const isCold = [...due, ...cameras.filter(({ id }) => this.#pending.has(id))].some((camera) => !stampOf(camera));
    const isBurst = isCold && mayBurst;
    this.#fetchMode = isBurst ? 'burst' : 'steady';
    const sinceMs = Date.now() - this.#lastFetchAt;
    const mayLaunch = isBurst
      ? this.#pending.size < CARD_FRAME_BURST_MAX_IN_FLIGHT && sinceMs >= CARD_FRAME_BURST_SPACING_MS
      : this.#pending.size === 0 && sinceMs >= CARD_FRAME_STEADY_SPACING_MS;
    if (!mayLaunch || !due[0] || this.#options.isHidden()) return;
    if (this.#lastFetchAt > 0) this.#minSpacingMs = Math.min(this.#minSpacingMs ?? sinceMs, sinceMs);
    void this.#fetch(due[0]);
  }

  /** For the camera under the pointer, which doesn't wait for its turn. */
  fetchNow(camera: CctvCamera): void {
    if (this.#pending.size < CARD_FRAME_BURST_MAX_IN_FLIGHT && this.#isDue(camera)) void this.#fetch(camera);
  }

  /** Of the slots that no card shows, the newest stay. */
  evictBeyond(keepIds: ReadonlySet<string>): void {
    const spare = [...this.#slots].filter(([id]) => !keepIds.has(id)).sort(([, a], [, b]) => b.stamp - a.stamp);
    for (const [id] of spare.slice(Math.max(0, CARD_FRAME_SLOT_LIMIT - keepIds.size))) this.#slots.delete(id);
  }

  /** Counts as neither success nor failure. */
  abandon(): void {
    for (const fetching of this.#pending.values()) fetching.abort();
    this.#pending.clear();
    this.#fetchMode = 'steady';
  }

  clear(): void {
    this.abandon();
    this.#slots.clear();
    this.#fetchCount = this.#lastFetchAt = 0;
    this.#minSpacingMs = null;
  }

  #isDue(camera: CctvCamera): boolean {
    const { stamp, failCount, lastAttemptAt } = this.slotOf(camera.id);
    const now = Date.now();
    if (this.#pending.has(camera.id) || (stamp > 0 && now - stamp < cameraFrameRefreshMs(camera))) return false;
    return now - lastAttemptAt >= Math.min(CARD_FRAME_BACKOFF_MAX_MS, CARD_FRAME_BACKOFF_BASE_MS * 2 ** failCount);
  }

  async #fetch(camera: CctvCamera): Promise<void> {
    const { loadFrame, frameUrlFor, onFrame } = this.#options;
    const slot = this.slotOf(camera.id);
    const fetching = new AbortController();
    this.#pending.set(camera.id, fetching);
    this.#lastFetchAt = Date.now();
    this.#fetchCount++;
    const frame = await loadFrame(frameUrlFor(camera, cameraFrameRefreshMs(camera)), fetching.signal);
    if (fetching.signal.aborted) return;
    this.#pending.delete(camera.id);
    slot.lastAttemptAt = Date.now();
    if (frame) Object.assign(slot, { frame, stamp: slot.lastAttemptAt, failCount: 0 });
    else slot.failCount++;
    onFrame();
  }
}

function cameraFrameRefreshMs({ provider }: CctvCamera): number {
  return PROVIDER_FRAME_REFRESH_MS.get(provider.toLowerCase()) ?? DEFAULT_FRAME_REFRESH_MS;
}

async function loadThumbnail(url: string, signal: AbortSignal): Promise<HTMLCanvasElement | null> {
  const still = await loadStill(url, signal);
  if (!still) return null;
  const canvas = createCanvas(CARD_FRAME_WIDTH, CARD_FRAME_HEIGHT);
  canvas.getContext('2d')!.drawImage(still, 0, 0, CARD_FRAME_WIDTH, CARD_FRAME_HEIGHT);
  still.close();
  return canvas;
}
