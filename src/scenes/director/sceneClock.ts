import type { SceneClockSnapshot } from '../../data/sceneHooks.ts';
import { clamp } from '../../lib/clamp.ts';
import { Listeners } from '../../lib/listeners.ts';
import type { SceneRecord, SceneShot } from '../document/sceneProject.ts';
import type { ShotTiming } from './sceneTimeline.ts';

export interface SceneClockOptions {
  isRunning(): boolean;
  timingForShot(scene: SceneRecord, shot: SceneShot): ShotTiming;
  onProgress(fraction: number): void;
  now?(): number;
}

/** The stretch of a scene's time line that one flight or one hold covers. */
export interface ClockSpan {
  readonly scene: SceneRecord;
  readonly shot: SceneShot;
  readonly sceneElapsedFrom: number;
  readonly sceneElapsedTo: number;
}

const TICK_MS = { run: 100, shot: 100, scene: 50 } as const;
export const WAIT_SLICE_MS = 70;
type TimerName = keyof typeof TICK_MS;

/** Drives the progress bar, tells listeners where on its time line a scene stands, and waits. Idle, it holds no timer. */
export class SceneClock {
  readonly #options: Required<SceneClockOptions>;
  readonly #timers = new Map<TimerName, ReturnType<typeof setInterval>>();
  readonly #waits = new Set<() => void>();
  readonly #listeners = new Listeners<SceneClockSnapshot>('[Scenes] Scene clock listener');
  #snapshot: SceneClockSnapshot | null = null;
  #destroyed = false;

  constructor(options: SceneClockOptions) {
    this.#options = { now: () => Date.now(), ...options };
  }

  get snapshot(): SceneClockSnapshot | null {
    return this.#snapshot;
  }

  get activeTimers(): number {
    return this.#timers.size + this.#waits.size;
  }

  /** The listener hears the last snapshot at once, also that of a playback that has stopped. */
  subscribe(listener: (snapshot: SceneClockSnapshot) => void): () => void {
    if (this.#destroyed) return () => {};
    if (this.#snapshot) listener(this.#snapshot);
    return this.#listeners.add(listener);
  }

  publish(
    scene: SceneRecord,
    shot: SceneShot,
    elapsedSec: number,
    { running = this.#options.isRunning(), seeking = false } = {},
  ): void {
    const { shotIndex, totalSec } = this.#options.timingForShot(scene, shot);
    const sceneElapsedSec = clamp(elapsedSec || 0, 0, totalSec);
    this.#tell({
      sceneId: scene.id,
      shotId: shot.id,
      shotIndex,
      shotCount: scene.shots.length,
      sceneElapsedSec,
      sceneDurationSec: totalSec,
      sceneProgress: totalSec && sceneElapsedSec / totalSec,
      running,
      seeking,
    });
  }

  /** The fraction passes 1 when a run lasts longer than its estimate. */
  startRunProgress(totalSec: number): void {
    this.#start('run', (elapsedSec) => this.#options.onProgress(elapsedSec / Math.max(1, totalSec)));
  }

  /** For the flight or the hold of a shot that was loaded outside a run. */
  startShotProgress(
    signal: AbortSignal,
    durationSec: number,
    fromProgress: number,
    toProgress: number,
    span: ClockSpan,
  ): void {
    const { scene, shot, sceneElapsedFrom, sceneElapsedTo } = span;
    this.#start('shot', (elapsedSec) => {
      if (signal.aborted || this.#options.isRunning()) return this.stopShot();
      const share = durationSec > 0 ? Math.min(1, elapsedSec / durationSec) : 1;
      if (share === 1) this.stopShot();
      this.#options.onProgress(fromProgress + (toProgress - fromProgress) * share);
      if (signal.aborted) return;
      this.publish(scene, shot, sceneElapsedFrom + (sceneElapsedTo - sceneElapsedFrom) * share, { running: false });
    });
  }

  /** For one shot of a run. */
  startScene(scene: SceneRecord, shot: SceneShot, signal: AbortSignal): ShotTiming {
    const timing = this.#options.timingForShot(scene, shot);
    this.#start('scene', (elapsedSec) => {
      if (signal.aborted || !this.#options.isRunning()) return this.stopSceneTimer();
      this.publish(scene, shot, timing.startElapsedSec + Math.min(timing.durationSec, elapsedSec), { running: true });
    });
    return timing;
  }

  /** Ends early with the signal or with `cancelWaits`. Never rejects. */
  async wait(ms: number, signal: AbortSignal): Promise<void> {
    const { now } = this.#options;
    const deadline = now() + ms;
    let isEnded = false;
    while (!isEnded && !this.#destroyed && !signal.aborted && now() < deadline) {
      isEnded = await new Promise<boolean>((resolve) => {
        const end = (isEarly: boolean) => {
          clearTimeout(timer);
          signal.removeEventListener('abort', cancel);
          this.#waits.delete(cancel);
          resolve(isEarly);
        };
        const cancel = () => end(true);
        const timer = setTimeout(() => end(false), WAIT_SLICE_MS);
        signal.addEventListener('abort', cancel);
        this.#waits.add(cancel);
      });
    }
  }

  cancelWaits(): void {
    for (const cancel of this.#waits) cancel();
  }

  stopShot(): void {
    this.#clear('shot');
  }

  stopSceneTimer(): void {
    this.#clear('scene');
  }

  finish(): void {
    this.#clear('run');
    this.stopSceneTimer();
  }

  stop(): void {
    this.cancelWaits();
    this.stopShot();
    this.finish();
    if (this.#snapshot && !this.#snapshot.stopped) this.#tell({ ...this.#snapshot, running: false, stopped: true });
  }

  destroy(): void {
    this.#destroyed = true;
    this.#listeners.clear();
    this.#snapshot = null;
    this.stop();
  }

  /** The first tick comes at once. */
  #start(name: TimerName, tick: (elapsedSec: number) => void): void {
    this.#clear(name);
    if (this.#destroyed) return;
    const { now } = this.#options;
    const startedAt = now();
    this.#timers.set(
      name,
      setInterval(() => tick((now() - startedAt) / 1000), TICK_MS[name]),
    );
    tick(0);
  }

  #clear(name: TimerName): void {
    clearInterval(this.#timers.get(name));
    this.#timers.delete(name);
  }

  #tell(snapshot: SceneClockSnapshot): void {
    if (this.#destroyed) return;
    this.#snapshot = Object.freeze(snapshot);
    this.#listeners.publish(snapshot);
  }
}
