import type { RenderGovernor } from '../../../app/renderGovernor.ts';
import { Lifetime } from '../../../lib/lifetime.ts';

const MIN_DEADLINE_MS = 32;

export interface Tween {
  /** The key under which the globe keeps drawing meanwhile. */
  readonly hold: string;
  readonly durationMs: number;
  /** Time does not count while this is true. */
  isPaused?(): boolean;
  /** `share` runs up to exactly 1. */
  step(share: number): void;
}

/** Steps at every frame. A timer ends it where frames stall, as in a hidden page. Returns a function that stops it. */
export function runTween(render: RenderGovernor, { hold, durationMs, isPaused, step }: Tween): () => void {
  const running = new Lifetime();
  let elapsedMs = 0;
  let lastAt = performance.now();

  function advance(): void {
    const now = performance.now();
    if (!isPaused?.()) elapsedMs += now - lastAt;
    lastAt = now;
    if (elapsedMs >= durationMs) running.destroy();
    step(elapsedMs >= durationMs ? 1 : elapsedMs / durationMs);
  }

  function onFrame(): void {
    advance();
    running.frame(onFrame);
  }

  function onDeadline(): void {
    advance();
    running.timeout(onDeadline, Math.max(MIN_DEADLINE_MS, durationMs - elapsedMs));
  }

  render.holdContinuousRender(hold);
  running.add(() => render.releaseContinuousRender(hold));
  running.frame(onFrame);
  running.timeout(onDeadline, durationMs);
  return () => running.destroy();
}
