import * as v from 'valibot';
import {
  type DecoderFeed,
  type LocalReceiversAnswer,
  RECEIVER_BANDS,
  RECEIVER_SOURCES,
  type SdrAircraftRecord,
} from '../../../../contract/localReceivers.ts';
import { fetchJson, goodRows } from '../../../app/sources/fetchJson.ts';
import { pause } from '../../../lib/abort.ts';
import { Listeners } from '../../../lib/listeners.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import { isHeard } from '../../../sdr/heardAircraft.ts';
import { isNewer } from './localRecords.ts';

export interface DecoderFeedState {
  /** Null before the first answer. */
  readonly configured: boolean | null;
  readonly polling: boolean;
  readonly feeds: readonly DecoderFeed[];
  /** The newest of each aircraft and band, with times on the page's clock. */
  readonly records: readonly SdrAircraftRecord[];
  readonly error: 'unavailable' | null;
  readonly updatedAt: number | null;
}

/** From the end of one request to the start of the next. */
const INTERVAL_MS = 1_000;
/** While nobody has told yet whether there are decoders. */
const RETRY_MS = 5_000;
const REQUEST_TIMEOUT_MS = 5_000;

export interface DecoderFeedPollerOptions {
  fetchImpl?: typeof fetch;
  now?: () => number;
}

const number = v.nullable(v.number());
const text = v.nullable(v.string());
const band = v.picklist(RECEIVER_BANDS);

const Answer = v.object({
  configured: v.fallback(v.boolean(), false),
  generatedAt: v.optional(v.number()),
  feeds: v.optional(
    goodRows(v.object({ band, label: v.optional(v.string()), status: v.string(), aircraft: v.number() })),
    [],
  ),
  records: v.optional(
    goodRows(
      v.object({
        icao: v.pipe(v.string(), v.nonEmpty()),
        callsign: text,
        category: text,
        onGround: v.boolean(),
        lat: number,
        lon: number,
        altitudeFt: number,
        groundSpeedKt: number,
        trackDeg: number,
        verticalRateFpm: number,
        lastPositionAt: number,
        lastMessageAt: v.number(),
        messageCount: v.number(),
        rssiDbfs: number,
        band,
        source: v.picklist(RECEIVER_SOURCES),
      }),
    ),
    [],
  ),
});

export type DecoderFeedPoller = ReturnType<typeof createDecoderFeedPoller>;

/** Reads the user's decoder programs through the server, for as long as it runs and there are any. */
export function createDecoderFeedPoller({ fetchImpl, now = () => Date.now() }: DecoderFeedPollerOptions = {}) {
  const listeners = new Listeners<DecoderFeedState>('[Data:Local ADS-B] feed listener');
  const memory = new Map<string, SdrAircraftRecord>();
  let state: DecoderFeedState = {
    configured: null,
    polling: false,
    feeds: [],
    records: [],
    error: null,
    updatedAt: null,
  };
  const request = new NewestRequest();
  let probing: Promise<void> | null = null;

  function publish(patch: Partial<DecoderFeedState>): void {
    state = { ...state, ...patch };
    listeners.publish(state);
  }

  async function ask(signal: AbortSignal): Promise<void> {
    const answer = await fetchJson('/api/local-receivers/aircraft', {
      label: 'Local receivers',
      schema: Answer,
      cache: 'no-store',
      headers: { Accept: 'application/json' },
      timeoutMs: REQUEST_TIMEOUT_MS,
      fetchImpl,
      signal,
    }).catch(() => null);
    if (signal.aborted) return;
    if (answer) applyAnswer({ ...answer.data, generatedAt: answer.data.generatedAt ?? now() });
    else applyFailure();
  }

  function applyAnswer({ configured, generatedAt, feeds, records }: LocalReceiversAnswer): void {
    if (!configured) {
      memory.clear();
      publish({ configured, polling: false, feeds: [], records: [], error: null });
      return;
    }
    const offsetMs = now() - generatedAt;
    for (const given of records) {
      const lastPositionAt = given.lastPositionAt === null ? null : given.lastPositionAt + offsetMs;
      const record = { ...given, lastPositionAt, lastMessageAt: given.lastMessageAt + offsetMs };
      const key = `${record.icao}|${record.band}`;
      const stored = memory.get(key);
      // The same position arrives with a slightly different offset each time, which must not hide newer messages.
      const isSamePlace = stored?.lat === record.lat && stored.lon === record.lon;
      if (!stored || !isNewer(stored, record)) memory.set(key, record);
      else if (isSamePlace && record.lastMessageAt > stored.lastMessageAt) {
        memory.set(key, { ...record, lastPositionAt: stored.lastPositionAt });
      }
    }
    publish({ configured, feeds, records: stillHeard(), error: null, updatedAt: now() });
  }

  function applyFailure(): void {
    if (!state.configured) {
      publish({ configured: false, error: 'unavailable' });
      return;
    }
    const feeds = state.feeds.map((feed) =>
      feed.status === 'invalid' ? feed : { ...feed, status: 'unreachable', aircraft: 0 },
    );
    publish({ feeds, records: stillHeard(), error: 'unavailable' });
  }

  function stillHeard(): SdrAircraftRecord[] {
    for (const [key, record] of memory) if (!isHeard(record, now())) memory.delete(key);
    return [...memory.values()];
  }

  async function poll(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      await ask(signal);
      if (!state.polling) return;
      await pause(state.configured ? INTERVAL_MS : RETRY_MS, signal).catch(() => {});
    }
  }

  function stop(): void {
    request.cancel();
    if (state.polling) publish({ polling: false });
  }

  return Object.freeze({
    start(): void {
      if (state.polling) return;
      const { signal } = request.start();
      publish({ polling: true });
      void poll(signal);
    },
    stop,
    /** Asks once whether there are decoders, unless that is known. Never rejects. */
    async probe(): Promise<void> {
      if (state.polling || state.configured !== null) return;
      probing ??= ask(request.start().signal).finally(() => {
        probing = null;
      });
      await probing;
    },
    getState: () => state,
    subscribe: (listener: (state: DecoderFeedState) => void) => listeners.add(listener),
    destroy(): void {
      stop();
      listeners.clear();
      memory.clear();
    },
  });
}

export function hasDecoderFeeds(state: DecoderFeedState | null | undefined): state is DecoderFeedState {
  return state?.configured === true && state.feeds.length > 0;
}

/** The band, numbered where several feeds share it. */
export function decoderFeedLabel(feed: DecoderFeed, feeds: readonly DecoderFeed[]): string {
  const ofBand = feeds.filter(({ band }) => band === feed.band);
  if (ofBand.length < 2) return feed.band;
  return feed.label?.includes('#') ? feed.label : `${feed.label || feed.band} #${ofBand.indexOf(feed) + 1}`;
}

/** Such as "feed 978 stale · feeds 1090 #1, 1090 #2 unreachable"; empty when all are live. */
export function summarizeFeedProblems(feeds: readonly DecoderFeed[]): string {
  const statuses = new Set(feeds.map(({ status }) => status).filter((status) => status !== 'live'));
  return Array.from(statuses, (status) => {
    const labels = new Set(feeds.filter((feed) => feed.status === status).map((feed) => decoderFeedLabel(feed, feeds)));
    return `${labels.size > 1 ? 'feeds' : 'feed'} ${[...labels].join(', ')} ${status}`;
  }).join(' · ');
}
