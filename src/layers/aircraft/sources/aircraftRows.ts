import type { StateVector } from '../../../../contract/flights.ts';
import { METRES_PER_FOOT, MPS_PER_KNOT } from '../../../../contract/units.ts';
import { LiveSourceError } from '../../../app/sources/liveSource.ts';
import { epochMsOrNull, finiteNumberOrNull, isValidLatLon, trimmedText } from '../../../app/sources/readers.ts';
import type { AircraftContact, TrackPoint } from '../contacts.ts';

const MPS_PER_FOOT_A_MINUTE = 0.00508;

export interface AcceptedRows<Item> {
  readonly records: Item[];
  readonly complete: boolean;
  readonly rejectedCount: number;
}

/** Reads a feed's list. Some bad rows only make it incomplete; a list without any good one is a fault of the feed. */
export function normalizeAircraftRows<Item>(
  rows: unknown,
  normalize: (row: unknown) => Item | null,
  idOf: (item: Item) => string,
  feedName: string,
): AcceptedRows<Item> {
  if (!Array.isArray(rows)) throw new LiveSourceError('malformed', `Malformed ${feedName} response`);
  const accepted = new Map<string, Item>();
  for (const row of rows) {
    const item = normalize(row);
    if (item !== null && !accepted.has(idOf(item))) accepted.set(idOf(item), item);
  }
  if (rows.length > 0 && accepted.size === 0) {
    throw new LiveSourceError('malformed', `Malformed ${feedName} aircraft rows`);
  }
  const rejectedCount = rows.length - accepted.size;
  return { records: [...accepted.values()], complete: rejectedCount === 0, rejectedCount };
}

export function normalizeOpenSkyState(row: unknown): AircraftContact | null {
  if (!Array.isArray(row)) return null;
  // Checked field by field all the same: the type only says which is which.
  const [icao24, callsign, country, positionAt, contactAt, longitude, latitude, baroAltitude, onGround, ...rest] =
    row as unknown as StateVector;
  const [speed, course, climb, , geoAltitude, , , , category] = rest;
  const id = trimmedText(icao24).toLowerCase();
  if (!id || !isValidLatLon(latitude, longitude)) return null;
  return {
    id,
    reference: id,
    latitude,
    longitude,
    callsign: trimmedText(callsign),
    originCountry: trimmedText(country),
    positionTimeMs: epochMsOrNull(positionAt, 1000),
    contactTimeMs: epochMsOrNull(contactAt, 1000),
    baroAltitudeM: finiteNumberOrNull(baroAltitude),
    ellipsoidAltitudeM: finiteNumberOrNull(geoAltitude),
    onGround: onGround === true,
    speedMps: finiteNumberOrNull(speed),
    courseDeg: finiteNumberOrNull(course),
    verticalRateMps: finiteNumberOrNull(climb),
    category: finiteNumberOrNull(category),
    typeCode: null,
    registration: null,
    operator: null,
  };
}

/** The snapshot's time dates the aircraft, whose own times are ages. */
export function normalizeReadsbAircraft(row: unknown, snapshotTimeMs: number | null): AircraftContact | null {
  if (typeof row !== 'object' || row === null) return null;
  const craft = row as Record<string, unknown>;
  const id = trimmedText(craft.hex).toLowerCase();
  const latitude = finiteNumberOrNull(craft.lat);
  const longitude = finiteNumberOrNull(craft.lon);
  if (!id || latitude === null || longitude === null || !isValidLatLon(latitude, longitude)) return null;

  const onGround = isGround(craft.alt_baro);
  const seenAgoS = finiteNumberOrNull(craft.seen);
  const scaled = (value: unknown, factor: number) => {
    const number = finiteNumberOrNull(value);
    return number === null ? null : number * factor;
  };
  return {
    id,
    reference: id,
    latitude,
    longitude,
    callsign: trimmedText(craft.flight),
    originCountry: null,
    positionTimeMs: snapshotTimeMs && snapshotTimeMs - (finiteNumberOrNull(craft.seen_pos) ?? 0) * 1000,
    contactTimeMs: seenAgoS === null ? null : snapshotTimeMs && snapshotTimeMs - seenAgoS * 1000,
    baroAltitudeM: onGround ? null : scaled(craft.alt_baro, METRES_PER_FOOT),
    ellipsoidAltitudeM: scaled(craft.alt_geom, METRES_PER_FOOT),
    onGround,
    speedMps: scaled(craft.gs, MPS_PER_KNOT),
    courseDeg: finiteNumberOrNull(craft.track),
    verticalRateMps: scaled(craft.baro_rate, MPS_PER_FOOT_A_MINUTE),
    category: (craft.category as string | number | undefined) ?? null,
    typeCode: trimmedText(craft.t),
    registration: trimmedText(craft.r),
    operator: trimmedText(craft.ownOp),
  };
}

/** The ICAO addresses in a readsb answer, each once. */
export function parseAircraftIdentities(payload: unknown): string[] {
  const readId = (row: unknown) => trimmedText((row as { hex?: unknown } | null)?.hex).toLowerCase() || null;
  return normalizeAircraftRows(fieldOf(payload, 'ac'), readId, (id) => id, 'aircraft identities').records;
}

export interface TrackLayout {
  /** From which the rows count. */
  readonly baseTimeMs: number;
  /** Heights in feet, or the word "ground". */
  readonly readsb: boolean;
}

export function normalizeTrackPoints(rows: unknown, { baseTimeMs, readsb }: TrackLayout): TrackPoint[] {
  if (!Array.isArray(rows)) return [];
  const points = rows.flatMap((row: unknown): TrackPoint[] => {
    if (!Array.isArray(row)) return [];
    const [seconds, latitude, longitude, altitude] = row.map(finiteNumberOrNull);
    const observedAtMs = typeof seconds === 'number' ? epochMsOrNull(baseTimeMs + seconds * 1000) : null;
    if (typeof latitude !== 'number' || typeof longitude !== 'number' || !isValidLatLon(latitude, longitude)) return [];
    if (observedAtMs === null) return [];
    return [
      {
        latitude,
        longitude,
        observedAtMs,
        baroAltitudeM: typeof altitude === 'number' ? altitude * (readsb ? METRES_PER_FOOT : 1) : null,
        ellipsoidAltitudeM: null,
        onGround: readsb ? isGround(row[3]) : row[5] === true,
      },
    ];
  });
  // Times are rounded, and between two places of one moment an aircraft would be infinitely fast.
  return points.filter(({ observedAtMs }, index) => observedAtMs !== points[index - 1]?.observedAtMs);
}

export function fieldOf(payload: unknown, field: string): unknown {
  return (payload as Record<string, unknown> | null)?.[field];
}

function isGround(altitude: unknown): boolean {
  return trimmedText(altitude).toLowerCase() === 'ground';
}
