import { haversineKm, type LatLon } from '../../contract/geo.ts';
import { HEARD_WINDOW_MS, normalizeCategory, type SdrAircraftRecord } from '../../contract/localReceivers.ts';
import { MPS_PER_KNOT } from '../../contract/units.ts';

/** Rules that the decoder, the receiver and the Local ADS-B layer share. */

export type Positioned<Record> = Record & LatLon & { readonly lastPositionAt: number };

export function isHeard({ lastMessageAt }: SdrAircraftRecord, now: number): boolean {
  return now - lastMessageAt < HEARD_WINDOW_MS;
}

export function isPositioned<Record extends SdrAircraftRecord>(
  record: Record,
  now: number,
): record is Positioned<Record> {
  const { lat, lon, lastPositionAt } = record;
  if (lat === null || lon === null || lastPositionAt === null) return false;
  return isHeard(record, now) && now - lastPositionAt < HEARD_WINDOW_MS;
}

export function countLocalAircraftHeard(records: readonly SdrAircraftRecord[], now: number) {
  return {
    heard: records.filter((record) => isHeard(record, now)).length,
    positioned: records.filter((record) => isPositioned(record, now)).length,
  };
}

/** An older fix says nothing about the next one. */
export const FIX_MEMORY_MS = 600_000;
/** After so many implausible positions in a row, the old track is the wrong one. */
export const MAX_REJECT_STREAK = 3;

/** Light aircraft, rotorcraft, gliders and ultralights. */
const SLOW_CATEGORIES = new Set(['A1', 'A7', 'B1', 'B4']);

export interface TimedFix extends LatLon {
  readonly at: number;
}

export interface Mobility {
  readonly groundSpeedKt: number | null;
  readonly category: string | null;
}

/** How far an aircraft can have come, with slack for the errors of times and positions. */
export function plausibleReachM(elapsedMs: number, { groundSpeedKt, category }: Mobility): number {
  const isSlow = SLOW_CATEGORIES.has(normalizeCategory(category) ?? '');
  const speedKt = groundSpeedKt === null ? (isSlow ? 350 : 1_000) : Math.max(0, groundSpeedKt) * 1.5 + 50;
  return 500 + (elapsedMs / 1000 + 1) * speedKt * MPS_PER_KNOT;
}

export function isPlausibleLocalFix(
  previous: TimedFix | null | undefined,
  next: TimedFix,
  mobility: Mobility,
): boolean {
  if (!previous) return true;
  const elapsedMs = next.at - previous.at;
  if (elapsedMs < 0 || elapsedMs > FIX_MEMORY_MS) return true;
  return 1000 * haversineKm(previous.lat, previous.lon, next.lat, next.lon) <= plausibleReachM(elapsedMs, mobility);
}
