import { messageOf } from '../../../../contract/messageOf.ts';
import { fixTimeOf, isTransitVehicleExpired, type TransitReport } from '../../../../contract/transit.ts';
import { hasRouteMode, resolveTransitMode, type TransitFeed } from '../../../../contract/transitFeeds.ts';
import { type AdmissionResult, LagHistogram } from './playback/admission.ts';
import { createHistoryBudget } from './playback/track.ts';
import { type ReceivedSnapshot, TransitProxyError, type TransitSource } from './transitSource.ts';
import { type Clocks, TransitVehicle } from './transitVehicle.ts';

const MAX_VEHICLES = 15_000;
/** A feed that nobody has reached for so long loses its vehicles. */
const MAX_FEED_AGE_MS = 300_000;
/** No answer is waited for any longer. */
const MAX_ANSWER_MS = 30_000;

export interface TransitFeedStatus {
  readonly feed: TransitFeed;
  readonly lag: LagHistogram;
  /** Ends when the feed is dropped. */
  readonly ending: AbortController;
  poll: Promise<void> | null;
  count: number;
  /** The last time that the feed itself was known to be alive. */
  upstreamAt: number | null;
  /** The fetch time of the last snapshot, by which a replay is recognised. */
  snapshotAt: number | null;
  pollSeq: number;
  stale: boolean;
  error: string | null;
  retryInSec: number | null;
}

export interface FleetListener {
  /** A vehicle is new, or has a new fix. */
  onFix(vehicle: TransitVehicle): void;
  onRemove(vehicle: TransitVehicle): void;
  onSnapshot(feed: TransitFeed): void;
  onStatus(): void;
  /** Whether its history is worth memory when that runs short. */
  isWatched(vehicle: TransitVehicle): boolean;
}

/** Polls the active feeds, and keeps a vehicle for each id that they report. */
export class TransitFleet {
  readonly vehicles = new Map<string, TransitVehicle>();
  /** The active feeds. */
  readonly statuses = new Map<string, TransitFeedStatus>();
  lastUpdate: number | null = null;
  readonly #source: Pick<TransitSource, 'requestSnapshot'>;
  readonly #listener: FleetListener;
  readonly #clocks: Clocks;
  readonly #budget = createHistoryBudget();
  readonly #warnings = new Set<string>();

  constructor(source: Pick<TransitSource, 'requestSnapshot'>, listener: FleetListener, clocks: Clocks) {
    this.#source = source;
    this.#listener = listener;
    this.#clocks = clocks;
  }

  /** The feeds of which every vehicle is held. */
  get loadedFeedIds(): string[] {
    if (this.vehicles.size >= MAX_VEHICLES) return [];
    return [...this.statuses.values()].filter(({ pollSeq }) => pollSeq > 0).map(({ feed }) => feed.id);
  }

  /** New feeds are polled at once. */
  setActiveFeeds(feeds: readonly TransitFeed[]): void {
    for (const { feed, ending } of this.statuses.values()) {
      if (feeds.includes(feed)) continue;
      ending.abort();
      this.statuses.delete(feed.id);
      this.#removeWhere((vehicle) => vehicle.feed === feed);
    }
    for (const feed of feeds.filter(({ id }) => !this.statuses.has(id))) {
      const status: TransitFeedStatus = {
        feed,
        lag: new LagHistogram(),
        ending: new AbortController(),
        poll: null,
        count: 0,
        upstreamAt: null,
        snapshotAt: null,
        pollSeq: 0,
        stale: false,
        error: null,
        retryInSec: null,
      };
      this.statuses.set(feed.id, status);
      void this.#pollFeed(status);
    }
    this.#listener.onStatus();
  }

  /** Never fails: a feed's failure stands in its status. */
  async pollAll(): Promise<void> {
    await Promise.all([...this.statuses.values()].map((status) => this.#pollFeed(status)));
  }

  #pollFeed(status: TransitFeedStatus): Promise<void> {
    const { feed } = status;
    const { signal } = status.ending;
    status.poll ??= this.#source
      .requestSnapshot(feed.id, { signal })
      .then((snapshot) => {
        if (!signal.aborted) this.#applySnapshot(status, snapshot);
      })
      .catch((error: unknown) => {
        if (signal.aborted) return;
        console.warn(`[Data:Transit] ${feed.id} poll failed:`, messageOf(error));
        status.error = `${feed.name} feed unavailable`;
        status.retryInSec = error instanceof TransitProxyError ? error.retryInSec : null;
      })
      .finally(() => {
        status.poll = null;
        if (signal.aborted) return;
        this.#sweepAgedVehicles(status);
        this.#listener.onStatus();
      });
    return status.poll;
  }

  #applySnapshot(status: TransitFeedStatus, snapshot: ReceivedSnapshot): void {
    const { feed } = status;
    this.#setClock(snapshot);
    const [wallNowMs, monoNowMs] = [this.#clocks.wall(), this.#clocks.mono()];
    const fetchedAt = Math.min(wallNowMs, snapshot.fetchedAt);
    const upstreamAt = Math.max(fetchedAt, Math.min(wallNowMs, snapshot.contactedAt ?? 0));
    const replayed = snapshot.stale || fetchedAt === status.snapshotAt;
    Object.assign(status, { upstreamAt, snapshotAt: fetchedAt, stale: snapshot.stale, error: null, retryInSec: null });
    if (wallNowMs - upstreamAt > MAX_FEED_AGE_MS) return;

    if (this.#budget.allocatedBytes > 0.9 * this.#budget.maxBytes) {
      for (const vehicle of this.vehicles.values()) {
        if (!this.#listener.isWatched(vehicle)) vehicle.track.prune(wallNowMs, 2);
      }
    }
    status.pollSeq++;
    status.count = 0;
    let refused = 0;
    for (const report of snapshot.vehicles) {
      if (isTransitVehicleExpired(report, wallNowMs, fetchedAt)) continue;
      const result = this.#receive(status, report, { fetchedAt, wallNowMs, monoNowMs, replayed });
      if (result) status.count++;
      if (result && !result.accepted && result.reason !== 'repeat') refused++;
    }
    this.#removeWhere((vehicle) => vehicle.feed === feed && vehicle.pollSeq <= status.pollSeq - 2);
    if (refused > 0) {
      this.#warnOnce('travel', `${feed.id}: ${refused} fix(es) implied impossible travel and were not animated`);
    }
    // The layer's row tells its age by the device's clock.
    this.lastUpdate = Math.max(this.lastUpdate ?? 0, fetchedAt + this.#clocks.leadMs);
    this.#listener.onSnapshot(feed);
  }

  /** The device's clock may be wrong. An answer that was long on its way makes it seem ahead, too. */
  #setClock({ answeredAt }: ReceivedSnapshot): void {
    if (answeredAt === null) return;
    const aheadMs = this.#clocks.wall() - answeredAt;
    if (aheadMs < 0 || aheadMs > MAX_ANSWER_MS) this.#clocks.leadMs += aheadMs;
  }

  /** Null when no vehicle is held for the report. */
  #receive(
    { feed, lag, pollSeq }: TransitFeedStatus,
    report: TransitReport,
    { fetchedAt, ...times }: { fetchedAt: number; wallNowMs: number; monoNowMs: number; replayed: boolean },
  ): AdmissionResult | null {
    const key = `${feed.id}:${report.id}`;
    const known = this.vehicles.get(key);
    if (!known && this.vehicles.size >= MAX_VEHICLES) {
      this.#warnOnce('cap', `vehicle cap ${MAX_VEHICLES} reached — extra vehicles are not rendered`);
      return null;
    }
    const vehicle = known ?? new TransitVehicle(key, feed, report, this.#budget, lag);
    const { lat, lon, bearing: bearingDeg, tripId: trip = '', routeId: route = '' } = report;
    const mode = resolveTransitMode(feed, route);
    // Brought up to now first, or it would skip the time that it stood waiting for this fix.
    known?.clock.tick(times.wallNowMs, times.monoNowMs);
    const result = vehicle.admission.admit(
      { ...fixTimeOf(report, fetchedAt), lat, lon, bearingDeg },
      { ...times, context: { trip, route, mode }, modeInferred: !hasRouteMode(feed, route) },
    );
    if (!known && !result.accepted) return null;
    vehicle.pollSeq = pollSeq;
    if (result.accepted) {
      Object.assign(vehicle, { record: report, fetchedAt, mode });
      vehicle.clock.tick(times.wallNowMs, times.monoNowMs);
      this.vehicles.set(key, vehicle);
      this.#listener.onFix(vehicle);
    }
    return result;
  }

  #sweepAgedVehicles(status: TransitFeedStatus): void {
    const now = this.#clocks.wall();
    const isAged = now - (status.upstreamAt ?? now) > MAX_FEED_AGE_MS;
    if (isAged) Object.assign(status, { count: 0, stale: true });
    this.#removeWhere(
      ({ feed, record, fetchedAt }) =>
        feed === status.feed && (isAged || isTransitVehicleExpired(record, now, fetchedAt)),
    );
  }

  #removeWhere(isGone: (vehicle: TransitVehicle) => boolean): void {
    for (const vehicle of this.vehicles.values()) {
      if (!isGone(vehicle)) continue;
      this.#listener.onRemove(vehicle);
      vehicle.track.release();
      this.vehicles.delete(vehicle.key);
    }
  }

  #warnOnce(subject: string, text: string): void {
    if (!this.#warnings.has(subject)) console.warn(`[Data:Transit] ${text}`);
    this.#warnings.add(subject);
  }
}
