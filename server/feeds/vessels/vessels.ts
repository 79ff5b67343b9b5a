import { setTimeout as wait } from 'node:timers/promises';
import type { Vessels, VesselTrack } from '../../../contract/vessels.ts';
import { HttpError } from '../../http/httpError.ts';
import { readNumber, readPoint } from '../../http/query.ts';
import { MINUTE_MS, SECOND_MS, type Upstream } from '../../upstream/upstream.ts';
import type { Feed, FeedServices } from '../feed.ts';
import { AisConnection } from './aisConnection.ts';
import { HeardVessels, type VesselQuery } from './heardVessels.ts';

const DEFAULT_MAX_ROWS = 12_000;
const HALF_CIRCUMFERENCE_KM = 20_040;
/** The first request waits so long for positions, and then a moment more, so that it gets more than one ship. */
const MAX_HOLD_MS = 5 * SECOND_MS;
const GATHER_MS = 1.5 * SECOND_MS;
const HOLD_STEP_MS = 100;
/** Before the store is this old, an area without ships may just not have been heard yet. */
const WARM_UP_MS = 20 * SECOND_MS;
const SWEEP_INTERVAL_MS = MINUTE_MS;
const SAVE_INTERVAL_MS = 10 * MINUTE_MS;
const DETAILS_RECORD = 'vessel-details';

type Listener = ReturnType<typeof startListening>;

/** One for each running server: feeds are rebuilt whenever a key is saved, and the ships must outlive that. */
const listeners = new WeakMap<Upstream, Listener>();

/** Ships worldwide, as AISStream hears them. */
export const vessels: Feed = (services) => {
  const { settings, upstream, now } = services;
  if (settings.addresses.aisStream && !listeners.has(upstream)) listeners.set(upstream, startListening(services));
  const listener = listeners.get(upstream);
  if (listener) {
    listener.connection.keys.own = settings.keys.AISSTREAM_API_KEY;
    listener.maintain();
  }

  return [
    {
      method: 'GET',
      path: '/api/vessels',
      async handle(request) {
        const query = readQuery(new URL(request.url).searchParams);
        const pageKey = request.headers.get('x-aisstream-key')?.trim();
        if (!pageKey && !settings.keys.AISSTREAM_API_KEY) throw refusal(503, 'missing-key', 'No AISStream key is set.');
        if (!listener) throw refusal(503, 'unsupported', 'AISStream is switched off on this server.');
        const { connection, store } = listener;
        if (pageKey) connection.keys.offer(pageKey);
        listener.maintain();
        await untilFirstPositions(listener);

        const rows = store.select(query);
        const transport = connection.getTransport();
        if (transport.status === 'auth-failed' && rows.length === 0) {
          throw refusal(401, 'auth-failed', 'AISStream refused the key.');
        }
        const isWarm = store.filledSince !== null && now() - store.filledSince >= WARM_UP_MS;
        const answer: Vessels = {
          ...transport,
          status: transport.status === 'live' && store.size === 0 ? 'connecting' : transport.status,
          refreshing: rows.length === 0 && !isWarm,
          newestPositionAt: store.newestPositionAt,
          rows,
        };
        return Response.json(answer, { headers: { 'x-feed-source': 'AISStream' } });
      },
    },
    {
      method: 'GET',
      path: '/api/vessels/track',
      timeLimitMs: 8 * SECOND_MS,
      handle(request) {
        const mmsi = new URL(request.url).searchParams.get('mmsi') ?? '';
        if (!/^\d{1,9}$/.test(mmsi)) throw new HttpError(400, 'An MMSI has up to nine digits.');
        return Response.json({ samples: listener?.store.trackOf(Number(mmsi)) ?? [] } satisfies VesselTrack);
      },
    },
  ];
};

function startListening({ settings, records, log, now, serverSignal }: FeedServices) {
  const store = new HeardVessels(now);
  const connection = new AisConnection({
    url: settings.addresses.aisStream.replace(/^http/, 'ws'),
    onReport: (report) => store.add(report),
    now,
    log,
  });
  let [sweptAt, savedAt] = [now(), now()];

  function maintain(): void {
    if (serverSignal.aborted) return;
    connection.maintain();
    if (now() - sweptAt >= SWEEP_INTERVAL_MS) {
      sweptAt = now();
      store.sweep();
    }
    if (now() - savedAt >= SAVE_INTERVAL_MS && store.size > 0) {
      savedAt = now();
      void records.write(DETAILS_RECORD, store.saveDetails());
    }
  }

  void records.read(DETAILS_RECORD).then((saved) => store.restoreDetails(saved));
  const timer = setInterval(maintain, SECOND_MS).unref();
  serverSignal.addEventListener('abort', () => {
    clearInterval(timer);
    connection.close();
  });
  return { store, connection, maintain };
}

async function untilFirstPositions({ store, connection }: Listener): Promise<void> {
  let leftMs = store.size === 0 ? MAX_HOLD_MS : 0;
  while (leftMs > 0 && ['connecting', 'live'].includes(connection.getTransport().status)) {
    await wait(HOLD_STEP_MS);
    leftMs = Math.min(leftMs, store.size > 0 ? GATHER_MS : leftMs) - HOLD_STEP_MS;
  }
}

function readQuery(query: URLSearchParams): VesselQuery {
  const maxRows = query.has('maxRows') ? Math.floor(readNumber(query, 'maxRows', 1, 1_000_000)) : DEFAULT_MAX_ROWS;
  if (!['lat', 'lon', 'radius_km'].some((name) => query.has(name))) return { maxRows };
  return { maxRows, area: { ...readPoint(query), radiusKm: readNumber(query, 'radius_km', 0, HALF_CIRCUMFERENCE_KM) } };
}

function refusal(httpStatus: number, status: string, message: string): HttpError {
  return new HttpError(httpStatus, message, { details: { status } });
}
