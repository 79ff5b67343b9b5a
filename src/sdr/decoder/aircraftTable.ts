import {
  HEARD_WINDOW_MS,
  normalizeCallsign,
  normalizeCategory,
  type SdrAircraftRecord,
} from '../../../contract/localReceivers.ts';
import { METRES_PER_NAUTICAL_MILE } from '../../../contract/units.ts';
import { FIX_MEMORY_MS, isPlausibleLocalFix, MAX_REJECT_STREAK, plausibleReachM } from '../heardAircraft.ts';
import type { AdsbMessage } from './adsbMessages.ts';
import {
  type CprFrame,
  cprAirborneGlobalDecode,
  cprLocalDecode,
  cprSurfaceGlobalDecode,
  type Location,
} from './cpr.ts';

/** Half a surface zone: from further away, a single surface frame would be placed in the wrong one. */
const SURFACE_REFERENCE_RANGE_M = 45 * METRES_PER_NAUTICAL_MILE;

interface Fix extends Location {
  readonly at: number;
}

/** All that the messages of one aircraft have told. */
export interface SdrAircraftEntry {
  readonly icao: string;
  callsign: string | null;
  category: string | null;
  altitudeFt: number | null;
  speedKt: number | null;
  headingDeg: number | null;
  verticalRateFpm: number | null;
  onGround: boolean;
  /** The last position that was accepted. */
  fix: Fix | null;
  messages: number;
  lastSeen: number;
  cprEven: CprFrame | null;
  cprOdd: CprFrame | null;
  cprSurfaceEven: CprFrame | null;
  cprSurfaceOdd: CprFrame | null;
  rejectStreak: number;
}

export type SdrAircraftTable = Map<string, SdrAircraftEntry>;

/** `location` is the receiver's own, if known. */
export function updateSdrAircraftTable(
  table: SdrAircraftTable,
  message: AdsbMessage,
  location: Location | null,
  counters: { positionsRejected: number },
): SdrAircraftEntry {
  const previous = table.get(message.icao) ?? emptyEntry(message.icao);
  const entry: SdrAircraftEntry = {
    ...previous,
    messages: previous.messages + 1,
    lastSeen: message.receivedAt,
    callsign: message.callsign || previous.callsign,
    category: message.category ?? previous.category,
    speedKt: message.speedKt ?? previous.speedKt,
    headingDeg: message.headingDeg ?? previous.headingDeg,
    onGround: message.onGround ?? previous.onGround,
    altitudeFt: message.onGround ? null : (message.altitudeFt ?? previous.altitudeFt),
    verticalRateFpm: message.onGround ? null : (message.verticalRateFpm ?? previous.verticalRateFpm),
  };
  if (message.cpr && !place(entry, previous, message.cpr, location)) counters.positionsRejected += 1;
  table.set(entry.icao, entry);
  return entry;
}

/** False when the frame gave a position that the aircraft can't have reached. */
function place(
  entry: SdrAircraftEntry,
  previous: SdrAircraftEntry,
  frame: CprFrame,
  location: Location | null,
): boolean {
  const { surface, odd, receivedAt } = frame;
  entry[surface ? (odd ? 'cprSurfaceOdd' : 'cprSurfaceEven') : odd ? 'cprOdd' : 'cprEven'] = frame;
  const own = previous.fix && receivedAt - previous.fix.at <= FIX_MEMORY_MS ? previous.fix : null;

  const global = surface
    ? cprSurfaceGlobalDecode(entry.cprSurfaceEven, entry.cprSurfaceOdd, own ?? location)
    : cprAirborneGlobalDecode(entry.cprEven, entry.cprOdd);
  const position =
    global ??
    (surface
      ? cprLocalDecode(frame, own && isSurfaceReference(own, previous, entry) ? own : null)
      : (cprLocalDecode(frame, own) ?? cprLocalDecode(frame, location)));
  if (!position) return true;

  const fix = { ...position, at: receivedAt };
  const mobility = { groundSpeedKt: entry.speedKt, category: entry.category };
  const isForced = global !== null && entry.rejectStreak + 1 >= MAX_REJECT_STREAK;
  if (!isForced && !isPlausibleLocalFix(own && timedFix(own), timedFix(fix), mobility)) {
    entry.rejectStreak += 1;
    return false;
  }
  entry.fix = fix;
  entry.rejectStreak = 0;
  return true;
}

function isSurfaceReference(own: Fix, { speedKt, category }: SdrAircraftEntry, entry: SdrAircraftEntry): boolean {
  const groundSpeedKt = speedKt === null ? null : Math.max(speedKt, entry.speedKt ?? 0);
  return plausibleReachM(entry.lastSeen - own.at, { groundSpeedKt, category }) < SURFACE_REFERENCE_RANGE_M;
}

const timedFix = ({ latitude, longitude, at }: Fix) => ({ lat: latitude, lon: longitude, at });

/** Answers how many were removed. */
export function pruneSdrAircraftTable(table: SdrAircraftTable, now: number, windowMs = HEARD_WINDOW_MS): number {
  const before = table.size;
  for (const { icao, lastSeen } of table.values()) if (now - lastSeen >= windowMs) table.delete(icao);
  return before - table.size;
}

export function toSdrAircraftRecord(entry: SdrAircraftEntry): SdrAircraftRecord {
  return {
    icao: entry.icao.toLowerCase(),
    callsign: normalizeCallsign(entry.callsign),
    category: normalizeCategory(entry.category),
    onGround: entry.onGround,
    lat: entry.fix?.latitude ?? null,
    lon: entry.fix?.longitude ?? null,
    altitudeFt: entry.altitudeFt,
    groundSpeedKt: entry.speedKt,
    trackDeg: entry.headingDeg,
    verticalRateFpm: entry.verticalRateFpm,
    lastPositionAt: entry.fix?.at ?? null,
    lastMessageAt: entry.lastSeen,
    messageCount: entry.messages,
    rssiDbfs: null,
    band: '1090',
    source: 'webusb',
  };
}

function emptyEntry(icao: string): SdrAircraftEntry {
  return {
    icao,
    callsign: null,
    category: null,
    altitudeFt: null,
    speedKt: null,
    headingDeg: null,
    verticalRateFpm: null,
    onGround: false,
    fix: null,
    messages: 0,
    lastSeen: 0,
    cprEven: null,
    cprOdd: null,
    cprSurfaceEven: null,
    cprSurfaceOdd: null,
    rejectStreak: 0,
  };
}
