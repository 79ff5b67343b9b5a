/** The one clock that drives the simulated Earth. It can run faster, and jump. */
export interface Clock {
  /** Simulated milliseconds since 1970. */
  now(): number;
}
