import { attempt } from '../../../lib/attempt.ts';
import { buildPointerSnapshot, type PointerPick, type PointerSnapshot } from './pointerSnapshot.ts';

const POINTER_SETTLE_MOVE_PX = 12;
const POINTER_PICK_DELAY_MS = 250;
const POINTER_FRESH_MS = 30_000;
const POINTER_EDGE_MARGIN_PX = 8;
const POINTER_PICK_REUSE_MS = 1_000;
const POINTER_HOLD_MS = 20_000;
/** For turns that no key press began: the pointer counts only if it has moved this recently. */
export const POINTER_RECENT_MS = 5_000;

export interface PointerTrackerOptions {
  /** The globe's canvas. */
  readonly element: HTMLCanvasElement;
  /** Takes canvas pixels. */
  readonly pick: (x: number, y: number) => PointerPick | null;
  readonly cameraKey?: () => string | null;
  readonly now?: () => number;
}

export interface CaptureOptions {
  readonly recentMs?: number;
}

export type PointerTracker = ReturnType<typeof createPointerTracker>;

interface Moment {
  readonly x: number;
  readonly y: number;
  readonly atMs: number;
}

/** Follows the pointer over the globe, and fixes what lies under it at the start of each turn. */
export function createPointerTracker({
  element,
  pick,
  cameraKey = () => null,
  now = () => performance.now(),
}: PointerTrackerOptions) {
  const listening = new AbortController();
  /** Null while the pointer is outside. */
  let position: Moment | null = null;
  let settled: Moment | null = null;
  let cached: (Moment & { cameraKey: string | null; pick: PointerPick | null }) | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let held: { snapshot: PointerSnapshot; atMs: number } | null = null;
  let active: PointerSnapshot | null = null;

  const listenerOptions = { passive: true, signal: listening.signal };
  element.addEventListener('pointermove', onMove, listenerOptions);
  element.addEventListener('pointerdown', onMove, listenerOptions);
  element.addEventListener('pointerleave', leave, listenerOptions);

  function onMove({ clientX, clientY }: PointerEvent): void {
    const { left, top } = element.getBoundingClientRect();
    moveTo(clientX - left, clientY - top);
  }

  function moveTo(x: number, y: number): void {
    if (listening.signal.aborted) return;
    position = { x, y, atMs: now() };
    if (settled && Math.hypot(x - settled.x, y - settled.y) < POINTER_SETTLE_MOVE_PX) return;
    settled = position;
    cached = null;
    clearTimeout(timer);
    timer = setTimeout(() => position && pickAt(position), POINTER_PICK_DELAY_MS);
  }

  function leave(): void {
    position = settled = cached = null;
    clearTimeout(timer);
  }

  function pickAt({ x, y }: Moment): PointerPick | null {
    const key = cameraKey();
    const isReusable =
      cached?.x === x && cached.y === y && cached.cameraKey === key && now() - cached.atMs <= POINTER_PICK_REUSE_MS;
    if (isReusable && cached?.pick) return cached.pick;
    cached = { x, y, atMs: now(), cameraKey: key, pick: attempt(() => pick(x, y)) ?? null };
    return cached.pick;
  }

  function isFresh(recentMs = POINTER_FRESH_MS): boolean {
    if (!position || now() - position.atMs > Math.min(recentMs, POINTER_FRESH_MS)) return false;
    const { width, height } = canvasSize(element);
    const { x, y } = position;
    return Math.min(x, y, width - x, height - y) >= POINTER_EDGE_MARGIN_PX;
  }

  function capture(at: string, { recentMs }: CaptureOptions = {}): PointerSnapshot {
    if (!position || !isFresh(recentMs)) return { fresh: false, at };
    return buildPointerSnapshot({ at, x: position.x, y: position.y, ...canvasSize(element), pick: pickAt(position) });
  }

  function heldSnapshot(): PointerSnapshot | null {
    return held && now() - held.atMs <= POINTER_HOLD_MS ? held.snapshot : null;
  }

  return {
    element,
    moveTo,
    isFresh,
    capture,
    /** Keeps what lies under the pointer now for the spoken turn that follows. */
    hold(at = 'keydown'): PointerSnapshot {
      held = { snapshot: capture(at), atMs: now() };
      return held.snapshot;
    },
    releaseHold(): void {
      held = null;
    },
    isHeld: () => heldSnapshot() !== null,
    /** Every tool call of the turn sees this snapshot, wherever the pointer goes. Typed turns leave the hold alone. */
    beginTurn(at: string, options?: CaptureOptions): PointerSnapshot {
      const kept = at === 'text' ? null : heldSnapshot();
      if (!kept && at !== 'text') held = null;
      const snapshot = kept ?? capture(at, options);
      active = snapshot.fresh ? snapshot : null;
      return snapshot;
    },
    activeSnapshot: (): PointerSnapshot | null => active,
    clear({ keepHold = false } = {}): void {
      active = null;
      if (!keepHold) held = null;
    },
    destroy(): void {
      listening.abort();
      leave();
      held = active = null;
    },
  };
}

export function canvasSize(canvas: HTMLCanvasElement): { width: number; height: number } {
  return { width: canvas.clientWidth || canvas.width, height: canvas.clientHeight || canvas.height };
}
