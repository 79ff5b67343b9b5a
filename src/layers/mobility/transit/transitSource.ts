import * as v from 'valibot';
import { numberBetween } from '../../../../contract/schemas.ts';
import {
  isShortText,
  isValidTransitVehicleId,
  TRANSIT_HISTORY_MAX_BYTES,
  TRANSIT_HISTORY_MAX_EPOCHS,
  TRANSIT_HISTORY_MAX_FIXES,
  type TransitHistory,
  type TransitSnapshot,
} from '../../../../contract/transit.ts';
import { fetchJson, goodRows } from '../../../app/sources/fetchJson.ts';
import { finiteNumberOrNull } from '../../../app/sources/readers.ts';

type Cancellable = { signal?: AbortSignal | null };

export interface ReceivedSnapshot extends TransitSnapshot {
  /** When the server last reached the feed, if it says so. */
  readonly contactedAt: number | null;
  /** The server's time as it answered, if it says so. */
  readonly answeredAt: number | null;
  /** The feed failed, and this is the server's last good copy. */
  readonly stale: boolean;
}

export class TransitProxyError extends Error {
  readonly retryInSec: number | null;

  constructor(status: number, retryInSec: number | null) {
    super(`transit proxy HTTP ${status}`);
    this.retryInSec = retryInSec;
  }
}

export type TransitSource = ReturnType<typeof createTransitSource>;

export function createTransitSource({ fetchImpl }: { fetchImpl?: typeof fetch } = {}) {
  const common = { fetchImpl, headers: { Accept: 'application/json' } };
  return {
    async getFeeds({ signal }: Cancellable = {}) {
      const { data } = await fetchJson('/api/transit/feeds', {
        ...common,
        signal,
        label: 'Transit feeds',
        schema: Catalog,
      });
      return data.feeds;
    },

    async requestSnapshot(feedId: string, { signal }: Cancellable = {}): Promise<ReceivedSnapshot> {
      const { data, headers } = await fetchJson(`/api/transit/vehicles/${encodeURIComponent(feedId)}`, {
        ...common,
        signal,
        label: 'Transit',
        schema: Snapshot,
        async httpError(response) {
          const { retryInSec } = v.parse(Refusal, await response.json().catch(() => null));
          return new TransitProxyError(response.status, retryInSec);
        },
      });
      const contactedAt = Number.parseInt(headers.get('x-transit-contact') ?? '', 10) || null;
      const ageMs = finiteNumberOrNull(headers.get('x-feed-age-ms'));
      const answeredAt = contactedAt && ageMs !== null ? contactedAt + ageMs : null;
      return { ...data, contactedAt, answeredAt, stale: headers.get('x-zlm-cache') === 'STALE-ERROR' };
    },

    /** Strict: one bad epoch or fix refuses the whole answer. */
    async getHistory(feedId: string, vehicleId: string, { signal }: Cancellable = {}): Promise<TransitHistory> {
      if (!isValidTransitVehicleId(vehicleId)) throw new TypeError('Invalid transit vehicle identifier');
      const path = `/api/transit/trail/${encodeURIComponent(feedId)}/${encodeURIComponent(vehicleId)}`;
      const options = { ...common, signal, label: 'Transit history', maxBytes: TRANSIT_HISTORY_MAX_BYTES };
      const { data } = await fetchJson(path, { ...options, schema: History });
      if (data.feedId !== feedId || data.vehicleId !== vehicleId)
        throw new TypeError('Invalid transit history response');
      const epochIds = new Set(data.epochs.map(({ id }) => id));
      if (epochIds.size < data.epochs.length) throw new TypeError('Invalid transit history epoch');
      if (!data.fixes.every((fix, i) => epochIds.has(fix[4]) && fix[0] > (data.fixes[i - 1]?.[0] ?? -1))) {
        throw new TypeError('Invalid transit history fix');
      }
      return data;
    },
  };
}

const [Latitude, Longitude] = [numberBetween(-90, 90), numberBetween(-180, 180)];
const [maybeText, maybeNumber] = [v.optional(v.string()), v.optional(v.number())];
const ShortText = v.pipe(v.string(), v.check(isShortText));
const EpochId = v.pipe(numberBetween(1, 2 ** 32 - 1), v.integer());

const Refusal = v.fallback(v.object({ retryInSec: v.nullable(v.number()) }), { retryInSec: null });

const Catalog = v.object({
  feeds: goodRows(
    v.looseObject({
      id: v.string(),
      name: v.string(),
      center: v.object({ lat: Latitude, lon: Longitude }),
      loadRadiusKm: v.number(),
    }),
  ),
});

const Snapshot = v.object({
  fetchedAt: v.number(),
  vehicles: goodRows(
    v.object({
      id: v.string(),
      lat: Latitude,
      lon: Longitude,
      bearing: maybeNumber,
      speedMps: maybeNumber,
      routeId: maybeText,
      tripId: maybeText,
      label: maybeText,
      stopId: maybeText,
      status: maybeText,
      occupancy: maybeText,
      timestamp: maybeNumber,
      timestampSource: maybeText,
    }),
  ),
});

const History = v.object({
  version: v.literal(1),
  feedId: v.string(),
  vehicleId: v.string(),
  truncated: v.optional(v.boolean()),
  epochs: v.pipe(
    v.array(v.object({ id: EpochId, trip: ShortText, route: ShortText, mode: ShortText })),
    v.maxLength(TRANSIT_HISTORY_MAX_EPOCHS),
  ),
  fixes: v.pipe(
    v.array(v.strictTuple([v.number(), Latitude, Longitude, v.pipe(v.number(), v.integer()), EpochId])),
    v.maxLength(TRANSIT_HISTORY_MAX_FIXES),
  ),
});
