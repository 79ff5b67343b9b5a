import { Cartesian3 } from '@cesium/engine';

/** Says when the view has changed enough to be worked out anew: when told so, or now and then while the camera travels. */
export function createMovementGate(probeIntervalMs: number) {
  const lastPosition = new Cartesian3();
  let isDirty = true;
  let probedAt = 0;

  return {
    markDirty(): void {
      isDirty = true;
    },
    shouldRun(position: Cartesian3, epsilonM: number, nowMs: number): boolean {
      if (!isDirty && nowMs - probedAt < probeIntervalMs) return false;
      probedAt = nowMs;
      if (!isDirty && Cartesian3.distance(position, lastPosition) <= epsilonM) return false;
      isDirty = false;
      Cartesian3.clone(position, lastPosition);
      return true;
    },
  };
}
