import {
  fixTimeOf,
  type HistoryFix,
  isSameTrip,
  isShortText,
  TRANSIT_HISTORY_MAX_EPOCHS,
  TRANSIT_HISTORY_MAX_FIXES,
  TRANSIT_RETENTION_MS,
  type TransitHistory,
  type TransitSnapshot,
  type TripContext,
} from '../../../contract/transit.ts';
import { resolveTransitMode, type TransitFeed } from '../../../contract/transitFeeds.ts';

interface Trail {
  epochs: (TripContext & { id: number })[];
  fixes: HistoryFix[];
  truncated: boolean;
}

/** Where the vehicles of one feed have been in the last quarter of an hour, as far as anybody polled it. */
export class TransitTrails {
  readonly #feed: TransitFeed;
  readonly #trails = new Map<string, Trail>();

  constructor(feed: TransitFeed) {
    this.#feed = feed;
  }

  record({ vehicles, fetchedAt }: TransitSnapshot): void {
    for (const report of vehicles) {
      const { id, lat, lon, tripId: trip = '', routeId: route = '' } = report;
      const { t, flags } = fixTimeOf(report, fetchedAt);
      const trail = this.#trails.get(id) ?? { epochs: [], fixes: [], truncated: false };
      if (t <= (trail.fixes.at(-1)?.[0] ?? 0) || !isShortText(trip) || !isShortText(route)) continue;
      const context = { trip, route, mode: resolveTransitMode(this.#feed, route) };
      const last = trail.epochs.at(-1);
      if (!last || !isSameTrip(last, context)) trail.epochs.push({ id: (last?.id ?? 0) + 1, ...context });
      trail.fixes.push([t, lat, lon, flags, trail.epochs.at(-1)!.id]);
      this.#trails.set(id, trail);
    }
    for (const [id, trail] of this.#trails) {
      prune(trail, fetchedAt);
      if (trail.fixes.length === 0) this.#trails.delete(id);
    }
  }

  read(vehicleId: string, now: number): TransitHistory {
    const trail = this.#trails.get(vehicleId) ?? { epochs: [], fixes: [], truncated: false };
    prune(trail, now);
    return { version: 1, feedId: this.#feed.id, vehicleId, ...trail };
  }
}

function prune(trail: Trail, now: number): void {
  const oldestEpoch = trail.epochs.at(-TRANSIT_HISTORY_MAX_EPOCHS)?.id ?? 0;
  const recent = trail.fixes.filter(([t]) => t >= now - TRANSIT_RETENTION_MS);
  trail.fixes = recent.filter((fix) => fix[4] >= oldestEpoch).slice(-TRANSIT_HISTORY_MAX_FIXES);
  trail.truncated ||= trail.fixes.length < recent.length;
  trail.epochs = trail.epochs.filter(({ id }) => id >= (trail.fixes[0]?.[4] ?? Number.POSITIVE_INFINITY));
}
