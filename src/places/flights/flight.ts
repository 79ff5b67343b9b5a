import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

export interface FlightOptions {
  /** Seconds. */
  duration?: number;
  onStart?: () => void;
  onComplete?: () => void;
  onCancel?: () => void;
}

export const DEFAULT_DURATION_S = 3;

/** A flight that was refused just before it would have begun. */
export const CANCELLED_SEARCH = Object.freeze({ cancelled: true } as const);
export type CancelledSearch = typeof CANCELLED_SEARCH;

/** Returns the callbacks for the engine's flight; `arrive` runs before the caller hears of the end. */
export function beginFlight(
  viewer: GlobeViewer,
  { onStart, onComplete, onCancel }: FlightOptions,
  arrive?: () => void,
) {
  viewer.camera.cancelFlight();
  safely(onStart);
  governorRequestRender('place flight: began');
  return {
    complete() {
      safely(arrive);
      safely(onComplete);
    },
    cancel: () => safely(onCancel),
  };
}

/** These run inside the engine's frame, where an error would stop the globe. */
function safely(callback: (() => void) | undefined): void {
  try {
    callback?.();
  } catch (error) {
    console.warn('[Search] A flight callback failed:', error);
  }
}
