import type { ChangeOrigin, TrackingRestoreResult } from '../../../data/dataLayer.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';

interface Wish {
  readonly id: string;
  readonly origin: ChangeOrigin;
}

export interface TrackingWishOptions {
  state: FleetState;
  isShown: () => boolean;
  follow: (aircraft: Aircraft, origin: ChangeOrigin) => void;
  /** Why an aircraft can't be followed while the feed is down. */
  sourceUnavailable: (source: string) => string;
}

/** An aircraft that a link names may come with a later snapshot. Until then it is a wish, which any later choice ends. */
export function createTrackingWish({ state, isShown, follow, sourceUnavailable }: TrackingWishOptions) {
  const { fleet, feed } = state;
  let wish: Wish | null = null;

  return Object.freeze({
    isWished: (id: string) => wish?.id === id,
    make(id: string, origin: ChangeOrigin): void {
      wish = { id, origin };
    },
    cancel(): void {
      wish = null;
    },
    /** Follows the aircraft if it is there by now. */
    fulfil(): boolean {
      const aircraft = wish && isShown() ? fleet.get(wish.id) : undefined;
      if (!wish || !aircraft) return false;
      const { origin } = wish;
      wish = null;
      follow(aircraft, origin);
      return true;
    },

    /** Called right after a refresh, which tells whether the aircraft is in the air at all. */
    resolve(
      targetId: string,
      { signal = null, trackById }: { signal?: AbortSignal | null; trackById: (id: string) => boolean },
    ): TrackingRestoreResult {
      if (signal?.aborted) return { status: 'cancelled', reason: String(signal.reason ?? 'aborted') };
      const id = normalizeAddress(targetId);
      if (!id) return { status: 'missing', reason: 'invalid-target' };
      const { epoch: refreshEpoch, status, ids, source, coverage } = feed.refreshOutcome;
      const outcome = { refreshEpoch, source, coverage };
      if (status !== 'accepted') {
        return { status: 'source-unavailable', reason: sourceUnavailable(source), ...outcome };
      }
      if (!ids.has(id)) return { status: 'missing', reason: 'target-absent-from-snapshot', ...outcome };
      if (trackById(id)) return { status: 'found', ...outcome };
      return { status: 'source-unavailable', reason: 'target-not-renderable', refreshEpoch };
    },
  });
}

export function normalizeAddress(id: unknown): string | null {
  return (
    String(id ?? '')
      .trim()
      .toLowerCase() || null
  );
}
