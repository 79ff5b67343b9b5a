/** The one clock that drives the simulated Earth. */
export interface Clock {
  /** Simulated milliseconds since 1970. */
  now(): number;
}

/** A clock that can be told to jump or to run faster. */
export interface WorldClock extends Clock {
  jump(byMs: number): void;
  /** 1 is real time, 0 stands still. */
  setSpeed(speed: number): void;
}

export function createWorldClock({
  startMs = Date.now(),
  speed = 1,
  realNow = () => performance.now(),
} = {}): WorldClock {
  let simulated = startMs;
  let since = realNow();
  const now = () => simulated + (realNow() - since) * speed;
  const settle = () => {
    simulated = now();
    since = realNow();
  };
  return {
    now: () => Math.round(now()),
    jump(byMs) {
      simulated += byMs;
    },
    setSpeed(newSpeed) {
      settle();
      speed = newSpeed;
    },
  };
}
