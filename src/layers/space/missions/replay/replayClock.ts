import { clamp } from '../../../../lib/clamp.ts';
import { pathLengthM } from '../geometry/paths.ts';
import type { MissionFlight } from '../mission.ts';

export const MIN_REPLAY_SPEED = 0.25;
export const MAX_REPLAY_SPEED = 4;
const PREPARATION_SEC = 10;
const COUNTDOWN_SEC = 5;
const ORBIT_SEC = 28;

export interface MissionReplayState {
  readonly phase: 'preparation' | 'countdown' | 'ascent' | 'orbit';
  /** From 0 to 1 within the ascent, and again within the orbit. */
  readonly progress: number;
  readonly countdownSeconds: number;
  /** The first second of the ascent. */
  readonly isLiftoff: boolean;
  readonly isOver: boolean;
  /** When the real vehicle was here; null without a timeline. */
  readonly eventTimeMs: number | null;
}

type Timing = Pick<MissionFlight, 'ascentPath' | 'insertionSec' | 'periodSec'>;

export function normalizeReplaySpeed(value: number): number {
  return Number.isFinite(value) ? Math.round(4 * clamp(value, MIN_REPLAY_SPEED, MAX_REPLAY_SPEED)) / 4 : 1;
}

/** Twelve seconds for ten minutes of flight. */
function replayAscentDurationSeconds({ insertionSec, ascentPath }: Timing): number {
  const flightSec = insertionSec || Math.max(180, pathLengthM(ascentPath) / 9_000);
  return clamp((12 * flightSec) / 600, 8, 36);
}

/** The time of one replay, from the preparation to the end of one orbit. */
export class ReplayClock {
  readonly #timing: Timing;
  readonly #launchMs: number;
  readonly #now: () => number;
  #speed: number;
  #liftoffMs: number;
  #pausedAtMs: number | null = null;

  constructor(timing: Timing, launchMs: number, speed: number, now: () => number) {
    this.#timing = timing;
    this.#launchMs = launchMs;
    this.#now = now;
    this.#speed = speed;
    this.#liftoffMs = now() + 1000 * (PREPARATION_SEC + COUNTDOWN_SEC);
  }

  get isPaused(): boolean {
    return this.#pausedAtMs !== null;
  }

  togglePause(): void {
    if (this.#pausedAtMs !== null) this.#liftoffMs += Math.max(0, this.#now() - this.#pausedAtMs);
    this.#pausedAtMs = this.isPaused ? null : this.#now();
  }

  /** The vehicle stays where it is; a wait for lift-off shrinks or grows with the speed. */
  setSpeed(speed: number): void {
    const nowMs = this.#pausedAtMs ?? this.#now();
    this.#liftoffMs = nowMs - ((nowMs - this.#liftoffMs) * this.#speed) / speed;
    this.#speed = speed;
  }

  read(): MissionReplayState {
    const { insertionSec, periodSec } = this.#timing;
    const ascentSec = replayAscentDurationSeconds(this.#timing);
    const realSec = ((this.#pausedAtMs ?? this.#now()) - this.#liftoffMs) / 1000;
    const flownSec = Math.max(0, realSec * this.#speed);
    const inOrbit = flownSec >= ascentSec;
    const progress = inOrbit ? Math.min(1, (flownSec - ascentSec) / ORBIT_SEC) : flownSec / ascentSec;
    const waiting = realSec < -COUNTDOWN_SEC ? 'preparation' : 'countdown';
    const phase = realSec < 0 ? waiting : inOrbit ? 'orbit' : 'ascent';
    const missionSec = inOrbit ? (insertionSec ?? 0) + progress * periodSec : progress * (insertionSec ?? 0);
    return {
      phase,
      progress,
      countdownSeconds: phase === 'countdown' ? Math.ceil(-realSec) : 0,
      isLiftoff: phase === 'ascent' && flownSec < 1,
      isOver: flownSec >= ascentSec + ORBIT_SEC,
      eventTimeMs: insertionSec === null ? null : this.#launchMs + 1000 * missionSec,
    };
  }
}
