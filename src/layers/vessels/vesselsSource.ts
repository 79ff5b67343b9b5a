import * as v from 'valibot';
import { MPS_PER_KNOT } from '../../../contract/units.ts';
import { fieldsOf } from '../../../contract/values.ts';
import { fetchAndRead, fetchJson } from '../../app/sources/fetchJson.ts';
import { feedSourceLabel, LiveSourceError, liveSourceHttpError } from '../../app/sources/liveSource.ts';
import { epochMsOrNull, finiteNumberOrNull, isValidLatLon } from '../../app/sources/readers.ts';
import { AIS_KEY_REJECTED_TEXT, AIS_TRANSPORT_STATUS_TEXT } from './feedStatus.ts';
import type { AisQueryArea } from './queryArea.ts';

interface VesselTrackPoint {
  readonly latitude: number;
  readonly longitude: number;
  readonly observedAtMs: number | null;
  readonly altitudeDatum: 'sea-surface';
}

export interface VesselContact extends VesselTrackPoint {
  /** The MMSI. */
  readonly id: string;
  /** What to ask for its track with. */
  readonly reference: string;
  readonly name: string;
  readonly imo: string;
  /** An AIS ship-type code, or a word. */
  readonly type: string;
  readonly destination: string;
  readonly speedMps: number | null;
  readonly courseDeg: number | null;
  readonly headingDeg: number | null;
}

export interface VesselSnapshot {
  readonly records: readonly VesselContact[];
  readonly source: string;
  readonly coverage: string;
  /** A vessel that is missing from a complete snapshot is gone. */
  readonly complete: boolean;
  readonly rejectedCount: number;
  readonly rawRowCount: number;
  /** Time of the newest position. */
  readonly observedAtMs: number | null;
  readonly freshness: 'current' | 'stale' | 'unknown';
  /** The server is still gathering. */
  readonly stale: boolean;
  /** How the server's connection to the AIS service is doing. */
  readonly transportStatus: string | null;
  readonly lastMessageAt: number | null;
  readonly nextAttemptAt: number | null;
  readonly silentForMs: number | null;
  readonly reconnectAttempt: number | null;
  /** Of the HTTP response. */
  readonly status: number;
  readonly reason?: string;
}

interface RequestOptions {
  signal?: AbortSignal | null;
}

export interface VesselsSource {
  readonly label?: string;
  getSnapshot(query?: { maxRows?: number; area?: AisQueryArea }, options?: RequestOptions): Promise<VesselSnapshot>;
  getTrack?(reference: string, options?: RequestOptions): Promise<{ records: VesselTrackPoint[]; complete: false }>;
}

export interface VesselsSourceOptions {
  fetchImpl?: typeof fetch;
  /** What the server's path is resolved against. */
  origin?: () => string;
}

/** The most vessels to ask for and to hold. */
export const VESSEL_ROWS = 12_000;
const LABEL = 'Vessels';
const SNAPSHOT_TIMEOUT_MS = 10_000;
const TRACK_TIMEOUT_MS = 8_000;
const EXPLAINED_REFUSALS = ['missing-key', 'unsupported', 'error', 'closed'];

type Fields = Readonly<Record<string, unknown>>;

/** The ships that the companion server has heard. */
export function createVesselsSource({
  fetchImpl,
  origin = () => globalThis.location?.origin ?? 'http://127.0.0.1',
}: VesselsSourceOptions = {}): VesselsSource {
  return {
    label: LABEL,

    getSnapshot({ maxRows = VESSEL_ROWS, area } = {}, { signal } = {}) {
      const url = new URL('/api/vessels', origin());
      url.searchParams.set('maxRows', String(maxRows));
      if (area && Number.isFinite(area.lat + area.lon + area.radiusKm)) {
        url.searchParams.set('lat', area.lat.toFixed(5));
        url.searchParams.set('lon', area.lon.toFixed(5));
        url.searchParams.set('radius_km', area.radiusKm.toFixed(1));
      }
      const options = { label: LABEL, signal, fetchImpl, httpError, timeoutMs: SNAPSHOT_TIMEOUT_MS };
      return fetchAndRead(url.href, { ...options, cache: 'no-store' }, readSnapshot);
    },

    async getTrack(reference, { signal } = {}) {
      const { data } = await fetchJson(`/api/vessels/track?mmsi=${encodeURIComponent(reference)}`, {
        label: LABEL,
        schema: v.unknown(),
        timeoutMs: TRACK_TIMEOUT_MS,
        signal,
        fetchImpl,
      });
      return { records: vesselTrackPoints(fieldsOf(data).samples), complete: false };
    },
  };
}

/** The answers for several areas as one. The ships of the first come first. */
export function joinSnapshots(snapshots: readonly VesselSnapshot[], maxRows: number): VesselSnapshot {
  const last = snapshots.at(-1)!;
  if (snapshots.length === 1) return last;
  const records = new Map(snapshots.flatMap((snapshot) => snapshot.records).map((record) => [record.id, record]));
  const sum = (field: 'rejectedCount' | 'rawRowCount') =>
    snapshots.reduce((total, snapshot) => total + snapshot[field], 0);
  const stale = snapshots.some((snapshot) => snapshot.stale);
  return {
    ...last,
    records: [...records.values()].slice(0, maxRows),
    complete: snapshots.every(({ complete }) => complete),
    rejectedCount: sum('rejectedCount'),
    rawRowCount: sum('rawRowCount'),
    stale,
    freshness: stale ? 'stale' : last.freshness,
  };
}

function vesselTrackPoints(samples: unknown): VesselTrackPoint[] {
  if (!Array.isArray(samples)) return [];
  return samples.map(fieldsOf).flatMap((sample) => readPoint(sample, epochMsOrNull(sample.t, 1000)) ?? []);
}

async function readSnapshot(response: Response): Promise<VesselSnapshot> {
  const body = await readFields(response);
  if (!Array.isArray(body.rows)) throw new LiveSourceError('malformed', 'Malformed vessel response');
  const contacts = new Map<string, VesselContact>();
  let newestMs = 0;
  for (const row of body.rows) {
    const contact = readContact(fieldsOf(row));
    if (!contact || contacts.has(contact.id)) continue;
    contacts.set(contact.id, contact);
    newestMs = Math.max(newestMs, contact.observedAtMs ?? 0);
  }
  const stale = body.refreshing === true;
  const observedAtMs = epochMsOrNull(body.newestPositionAt) ?? dateMs(body.newestPositionAt) ?? (newestMs || null);
  const rejectedCount = body.rows.length - contacts.size;
  return {
    records: [...contacts.values()],
    source: feedSourceLabel(response, LABEL),
    coverage: 'received AIS positions',
    complete: rejectedCount === 0 && !stale,
    rejectedCount,
    rawRowCount: body.rows.length,
    observedAtMs,
    freshness: stale ? 'stale' : observedAtMs === null ? 'unknown' : 'current',
    stale,
    transportStatus: typeof body.status === 'string' ? body.status : null,
    lastMessageAt: epochMsOrNull(body.lastMessageAt),
    nextAttemptAt: epochMsOrNull(body.nextAttemptAt),
    silentForMs: finiteNumberOrNull(body.silentForMs),
    reconnectAttempt: finiteNumberOrNull(body.reconnectAttempt),
    status: response.status,
  };
}

function readContact(row: Fields): VesselContact | null {
  const id = textOf(row.mmsi) || textOf(row.input_identifier);
  const point = readPoint(row, epochMsOrNull(row.last_position_epoch, 1000) ?? dateMs(row.last_position_UTC));
  if (!id || !point) return null;
  const knots = finiteNumberOrNull(row.speed);
  return {
    id,
    reference: id,
    name: textOf(row.name) || textOf(row.input_name) || id,
    imo: textOf(row.imo),
    type: textOf(row.type_specific) || textOf(row.type),
    destination: textOf(row.destination),
    speedMps: knots === null ? null : knots * MPS_PER_KNOT,
    courseDeg: finiteNumberOrNull(row.course),
    headingDeg: finiteNumberOrNull(row.heading),
    ...point,
  };
}

function readPoint({ lat, lon }: Fields, observedAtMs: number | null): VesselTrackPoint | null {
  const [latitude, longitude] = [finiteNumberOrNull(lat), finiteNumberOrNull(lon)];
  if (!isValidLatLon(latitude, longitude)) return null;
  return { latitude: latitude!, longitude: longitude!, observedAtMs, altitudeDatum: 'sea-surface' };
}

/** The server's own status says more than the HTTP status. */
async function httpError(response: Response): Promise<Error> {
  const error = liveSourceHttpError(response, LABEL);
  const status = textOf((await readFields(response)).status);
  if (status === 'auth-failed') error.message = AIS_KEY_REJECTED_TEXT;
  else if (EXPLAINED_REFUSALS.includes(status)) error.message = AIS_TRANSPORT_STATUS_TEXT.get(status)!;
  return error;
}

async function readFields(response: Response): Promise<Fields> {
  return fieldsOf(await response.json().catch(() => null));
}

function textOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
}

function dateMs(text: unknown): number | null {
  return typeof text === 'string' ? epochMsOrNull(Date.parse(text)) : null;
}
