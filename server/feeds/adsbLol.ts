import { gunzipSync } from 'node:zlib';
import * as v from 'valibot';
import type { MilitaryTrack, ReadsbAircraft } from '../../contract/flights.ts';
import type { Point } from '../http/query.ts';
import { type Kept, SECOND_MS, STALE_MS, type UpstreamAnswer } from '../upstream/upstream.ts';
import type { FeedServices } from './feed.ts';

/** The community network adsb.lol, which runs the receiver software readsb. */

export interface ReadsbPicture {
  /** Milliseconds since 1970: when the picture was taken. */
  readonly takenAt: number;
  /** Each with a position, and once. */
  readonly aircraft: readonly ReadsbAircraft[];
}

type Services = Pick<FeedServices, 'settings' | 'upstream'>;

export const CIRCLE_NAUTICAL_MILES = 250;

export function aircraftRound(
  { settings, upstream }: Services,
  { lat, lon }: Point,
  patienceMs?: number,
): Promise<Kept<ReadsbPicture>> {
  // Pages that look at the same country share one call.
  const centre = [lat, lon].map((degrees) => (Math.round(degrees * 2) / 2).toFixed(1)).join('/');
  return upstream.get({
    url: `${settings.addresses.adsbLol}/v2/point/${centre}/${CIRCLE_NAUTICAL_MILES}`,
    freshMs: 20 * SECOND_MS,
    patienceMs,
    staleMs: STALE_MS.moving,
    timeLimitMs: 4 * SECOND_MS,
    read: readPicture,
  });
}

export function militaryAircraft({ settings, upstream }: Services): Promise<Kept<ReadsbPicture>> {
  return upstream.get({
    url: `${settings.addresses.adsbLol}/v2/mil`,
    freshMs: 14 * SECOND_MS, // just under the page's 15, or every second poll would get the old copy
    staleMs: STALE_MS.moving,
    read: readPicture,
  });
}

const number = v.fallback(v.optional(v.number()), undefined);
const text = v.fallback(v.optional(v.string()), undefined);

/** Wrong details are left out; without an address or a position the aircraft is. */
const Aircraft = v.object({
  hex: v.pipe(v.string(), v.trim(), v.toLowerCase(), v.nonEmpty()),
  lat: v.pipe(v.number(), v.minValue(-90), v.maxValue(90)),
  lon: v.pipe(v.number(), v.minValue(-180), v.maxValue(180)),
  flight: text,
  alt_baro: v.fallback(v.optional(v.union([v.number(), v.literal('ground')])), undefined),
  alt_geom: number,
  gs: number,
  track: number,
  true_heading: number,
  calc_track: number,
  baro_rate: number,
  geom_rate: number,
  seen_pos: number,
  seen: number,
  category: text,
  t: text,
  r: text,
  ownOp: text,
});

/** Wrong questions are answered 200 too, but without a list. */
const Picture = v.object({ ac: v.array(v.unknown()), now: v.number() });

function readPicture(answer: UpstreamAnswer): ReadsbPicture {
  const { ac, now } = v.parse(Picture, answer.json());
  const aircraft = new Map<string, ReadsbAircraft>();
  for (const candidate of ac) {
    const row = v.safeParse(Aircraft, candidate);
    if (!row.success || aircraft.has(row.output.hex)) continue;
    // On the ground most tell only where their nose points, and many in the air only the climb by satellite.
    const { true_heading, calc_track, geom_rate, ...craft } = row.output;
    const track = craft.track ?? true_heading ?? calc_track;
    aircraft.set(craft.hex, { ...craft, track, baro_rate: craft.baro_rate ?? geom_rate });
  }
  return { takenAt: Math.min(now, answer.receivedAt), aircraft: [...aircraft.values()] };
}

export interface DayTrace extends MilitaryTrack {
  /** Seconds after `timestamp` at which the last flight begins; 0 when the trace holds only one. */
  readonly lastLegAfter: number;
}

/** Where an aircraft has been today; null when nobody has heard it. */
export async function traceOf(services: Services, hex: string): Promise<DayTrace | null> {
  // The long file is written now and then, the short one all the time.
  const parts = await Promise.allSettled(['full', 'recent'].map((part) => readTraceFile(services, hex, part)));
  const [long, short] = parts.map((part) => (part.status === 'fulfilled' ? part.value.value : null));
  if (long && short) return joinTraces(long, short);
  if (long || short) return long ?? short ?? null;
  for (const part of parts) if (part.status === 'rejected') throw part.reason;
  return null;
}

function readTraceFile({ settings, upstream }: Services, hex: string, part: string) {
  return upstream.get({
    url: `${settings.addresses.adsbLolTraces}/${hex.slice(-2)}/trace_${part}_${hex}.json`,
    freshMs: 30 * SECOND_MS,
    staleMs: STALE_MS.moving,
    timeLimitMs: 7 * SECOND_MS,
    accept: [404],
    read: (answer) => (answer.status === 404 ? null : readTrace(answer.bytes)),
  });
}

const TraceRow = v.tuple([v.number(), v.number(), v.number(), v.union([v.number(), v.literal('ground')])]);
const Trace = v.object({ timestamp: v.number(), trace: v.array(v.unknown()) });

const NEW_LEG_FLAG = 2;
const MAX_TRACE_BYTES = 32 * 1024 ** 2;

function readTrace(bytes: Uint8Array): DayTrace {
  // The files are stored packed, and not always said to be.
  const isPacked = bytes[0] === 0x1f && bytes[1] === 0x8b;
  const json = Buffer.from(isPacked ? gunzipSync(bytes, { maxOutputLength: MAX_TRACE_BYTES }) : bytes).toString('utf8');
  const { timestamp, trace } = v.parse(Trace, JSON.parse(json));
  const rows = trace.flatMap((row) => {
    const result = v.safeParse(TraceRow, row);
    return result.success ? [result.output] : [];
  });
  const legStarts = trace.flatMap((row) => (Array.isArray(row) && row[6] & NEW_LEG_FLAG ? Number(row[0]) || 0 : []));
  return { timestamp, trace: rows.sort((a, b) => a[0] - b[0]), lastLegAfter: Math.max(0, ...legStarts) };
}

function joinTraces(long: DayTrace, short: DayTrace): DayTrace {
  const shift = short.timestamp - long.timestamp;
  const end = long.trace.at(-1)?.[0] ?? Number.NEGATIVE_INFINITY;
  const newer = short.trace
    .map(([after, lat, lon, altitude]) => [after + shift, lat, lon, altitude] as const)
    .filter(([after]) => after > end);
  const lastLegAfter = Math.max(long.lastLegAfter, short.lastLegAfter && short.lastLegAfter + shift);
  return { timestamp: long.timestamp, trace: [...long.trace, ...newer], lastLegAfter };
}
