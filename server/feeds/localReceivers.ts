import * as v from 'valibot';
import {
  type DecoderFeed,
  HEARD_WINDOW_MS,
  type LocalReceiversAnswer,
  normalizeCallsign,
  normalizeCategory,
  RECEIVER_BANDS,
  type ReceiverBand,
  type SdrAircraftRecord,
} from '../../contract/localReceivers.ts';
import { SECOND_MS, type UpstreamAnswer } from '../upstream/upstream.ts';
import type { Feed, FeedServices } from './feed.ts';

/** A decoder rewrites its file every second: an older one is left over from a decoder that died. */
const STALE_AFTER_MS = 30 * SECOND_MS;
/** One slow or lost answer is no outage yet. */
const UNREACHABLE_AFTER_MS = 4 * SECOND_MS;
const MIN_CLOCK_ERROR_MS = 5 * SECOND_MS;

interface Decoder {
  readonly band: ReceiverBand;
  readonly url: string;
}

interface Picture {
  readonly takenAt: number;
  readonly records: readonly SdrAircraftRecord[];
}

/** The user's own ADS-B decoders (readsb, dump1090, dump978). Their addresses come from the settings alone. */
export const localReceivers: Feed = (services) => {
  const decoders = RECEIVER_BANDS.flatMap((band) =>
    (services.settings.option(`ZLM_DECODER_${band}_URLS`)?.match(/[^,\s]+/g) ?? []).map((url) => ({ band, url })),
  );
  return [
    {
      method: 'GET',
      path: '/api/local-receivers/aircraft',
      async handle() {
        const readings = await Promise.all(decoders.map((decoder) => readDecoder(services, decoder)));
        return Response.json({
          configured: decoders.length > 0,
          generatedAt: services.now(),
          feeds: readings.map(({ feed }) => feed),
          records: readings.flatMap(({ records }) => records),
        } satisfies LocalReceiversAnswer);
      },
    },
  ];
};

async function readDecoder({ upstream, now }: FeedServices, { band, url }: Decoder) {
  const reading = (status: string, records: readonly SdrAircraftRecord[] = []) => ({
    feed: { band, status, aircraft: records.length } satisfies DecoderFeed,
    records,
  });
  if (!/^https?:\/\//i.test(url) || !URL.canParse(url)) return reading('invalid');
  const kept = await upstream
    .get({
      url,
      key: `decoder ${band} ${url}`,
      freshMs: 0.8 * SECOND_MS,
      staleMs: UNREACHABLE_AFTER_MS,
      failureMs: SECOND_MS,
      timeLimitMs: 2 * SECOND_MS,
      patienceMs: SECOND_MS, // a slower answer serves the next request
      maxBytes: 4 * 1024 ** 2,
      pauseAfter: () => 0,
      read: (answer) => readPicture(answer, band),
    })
    .catch(() => null);
  if (!kept) return reading('unreachable');
  if (!kept.value) return reading('invalid');
  const { takenAt, records } = kept.value;
  const heard = records.filter(({ lastMessageAt }) => now() - lastMessageAt < HEARD_WINDOW_MS);
  return reading(now() - takenAt > STALE_AFTER_MS ? 'stale' : 'live', heard);
}

const number = v.fallback(v.optional(v.number()), undefined);
const within = (limit: number) =>
  v.fallback(v.optional(v.pipe(v.number(), v.minValue(-limit), v.maxValue(limit))), undefined);
const text = v.fallback(v.optional(v.string()), undefined);
const altitude = v.fallback(v.optional(v.union([v.number(), v.literal('ground')])), undefined);

/** `altitude`, `speed` and `vert_rate` are what older decoders write. Ages are seconds before the file's `now`. */
const Aircraft = v.object({
  hex: v.pipe(v.string(), v.trim(), v.toLowerCase(), v.regex(/^~?[0-9a-f]{6}$/)),
  seen: v.pipe(v.number(), v.minValue(0)),
  seen_pos: number,
  lat: within(90),
  lon: within(180),
  flight: text,
  category: text,
  alt_baro: altitude,
  altitude,
  gs: number,
  speed: number,
  track: number,
  calc_track: number,
  true_heading: number,
  baro_rate: number,
  geom_rate: number,
  vert_rate: number,
  messages: number,
  rssi: number,
});

const AircraftFile = v.object({ now: v.number(), aircraft: v.array(v.unknown()) });

/** Null when the address leads to something else, such as the decoder's map page. */
function readPicture(answer: UpstreamAnswer, band: ReceiverBand): Picture | null {
  try {
    const file = v.parse(AircraftFile, answer.json());
    // A small computer without a battery may keep any time; its Date header tells which.
    const clockErrorMs = answer.receivedAt - Date.parse(answer.headers.get('date') ?? '');
    const shiftMs = Math.abs(clockErrorMs) >= MIN_CLOCK_ERROR_MS ? clockErrorMs : 0;
    const takenAt = Math.min(file.now * SECOND_MS + shiftMs, answer.receivedAt);
    const records = file.aircraft.flatMap((candidate) => {
      const row = v.safeParse(Aircraft, candidate);
      return row.success ? toRecord(row.output, band, takenAt) : [];
    });
    return { takenAt, records };
  } catch {
    return null;
  }
}

function toRecord(row: v.InferOutput<typeof Aircraft>, band: ReceiverBand, takenAt: number): SdrAircraftRecord {
  const { lat, lon } = row;
  const ago = (seconds: number) => Math.round(takenAt - seconds * SECOND_MS);
  const height = row.alt_baro ?? row.altitude ?? null;
  return {
    icao: row.hex,
    callsign: normalizeCallsign(row.flight),
    category: normalizeCategory(row.category),
    onGround: height === 'ground',
    ...(lat === undefined || lon === undefined
      ? { lat: null, lon: null, lastPositionAt: null }
      : { lat, lon, lastPositionAt: ago(row.seen_pos ?? row.seen) }),
    altitudeFt: height === 'ground' ? null : height,
    groundSpeedKt: row.gs ?? row.speed ?? null,
    trackDeg: row.track ?? row.calc_track ?? row.true_heading ?? null,
    verticalRateFpm: row.baro_rate ?? row.geom_rate ?? row.vert_rate ?? null,
    lastMessageAt: ago(row.seen),
    messageCount: row.messages ?? 0,
    rssiDbfs: row.rssi ?? null,
    band,
    source: 'feed',
  };
}
