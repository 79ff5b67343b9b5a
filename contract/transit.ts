/** What the server says of transit vehicles, and the rules of time that it shares with the page. */

export interface TransitReport {
  readonly id: string;
  readonly lat: number;
  readonly lon: number;
  readonly bearing?: number;
  readonly speedMps?: number;
  readonly routeId?: string;
  readonly tripId?: string;
  readonly label?: string;
  readonly stopId?: string;
  /** Named as in GTFS-realtime, such as "STOPPED_AT". */
  readonly status?: string;
  readonly occupancy?: string;
  /** Seconds since 1970. */
  readonly timestamp?: number;
  readonly timestampSource?: string;
}

export interface TransitSnapshot {
  readonly fetchedAt: number;
  readonly vehicles: readonly TransitReport[];
}

/** One trip on one route; fixes of different epochs are never joined. */
export interface TripContext {
  readonly trip: string;
  readonly route: string;
  readonly mode: string;
}

export type HistoryFix = [t: number, lat: number, lon: number, flags: number, epochId: number];

export interface TransitHistory {
  readonly version: 1;
  readonly feedId: string;
  readonly vehicleId: string;
  readonly truncated?: boolean;
  readonly epochs: readonly (TripContext & { readonly id: number })[];
  readonly fixes: readonly HistoryFix[];
}

export const TRANSIT_FIX_FLAGS = Object.freeze({
  VEHICLE_TIME: 1,
  FEED_TIME: 2,
  RECEIPT_TIME: 4,
  /** Not joined to the fix before it. */
  BREAK: 16,
  /** From a snapshot, not from the server's history. */
  LIVE: 32,
});

export const TRANSIT_HISTORY_MAX_BYTES = 32_768;
export const TRANSIT_HISTORY_MAX_FIXES = 128;
export const TRANSIT_HISTORY_MAX_EPOCHS = 8;
export const TRANSIT_RETENTION_MS = 15 * 60_000;
/** How far a vehicle's clock may run ahead of ours. */
export const MAX_CLOCK_LEAD_MS = 10_000;
const MAX_REPORT_AGE_MS = 10 * 60_000;

function reportTimeMs({ timestamp = 0 }: TransitReport, fetchedAt: number): number {
  return timestamp > 0 ? timestamp * 1000 : fetchedAt;
}

export function isTransitVehicleExpired(report: TransitReport, now: number, fetchedAt: number): boolean {
  return now - reportTimeMs(report, fetchedAt) > MAX_REPORT_AGE_MS;
}

/** The server and the page must agree on this, or a merged history would hold each fix twice. */
export function fixTimeOf(report: TransitReport, fetchedAt: number): { t: number; flags: number } {
  const { VEHICLE_TIME, FEED_TIME, RECEIPT_TIME } = TRANSIT_FIX_FLAGS;
  const t = reportTimeMs(report, fetchedAt);
  if (t > fetchedAt + MAX_CLOCK_LEAD_MS) return { t: fetchedAt, flags: RECEIPT_TIME };
  const source = report.timestampSource;
  return { t, flags: source === 'vehicle' ? VEHICLE_TIME : source === 'header' ? FEED_TIME : RECEIPT_TIME };
}

export function isSameTrip(a: TripContext, b: TripContext): boolean {
  return a.trip === b.trip && a.route === b.route && a.mode === b.mode;
}

/** At most 256 bytes in UTF-8. */
export function isShortText(text: string): boolean {
  const bytesOf = (code: number) => (code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4);
  return [...text].reduce((bytes, character) => bytes + bytesOf(character.codePointAt(0)!), 0) <= 256;
}

/** For the path of a history request. Ids in snapshots may hold slashes, as Helsinki's do. */
export function isValidTransitVehicleId(id: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  return !/^\.{0,2}$|[\u0000-\u001f\u007f/\\]|\p{Surrogate}/u.test(id) && isShortText(id);
}
