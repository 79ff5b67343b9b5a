import { isObject } from '../../../../contract/values.ts';

/** Reads the two station feeds of GBFS, in every version that operators still use. A bad station costs only itself. */

interface StationFlags {
  readonly isInstalled: boolean;
  readonly isRenting: boolean;
  readonly isReturning: boolean;
}

export interface GbfsStation extends StationFlags {
  readonly stationId: string;
  /** May be empty. */
  readonly name: string;
  readonly lat: number;
  readonly lon: number;
  readonly capacity: number | null;
}

export interface GbfsStationStatus extends StationFlags {
  readonly stationId: string;
  readonly bikesAvailable: number | null;
  readonly docksAvailable: number | null;
  /** Seconds since 1970. */
  readonly lastReported: number | null;
}

type Row = Readonly<Record<string, unknown>>;

export function parseStationInformation(payload: unknown): Map<string, GbfsStation> {
  const stations = new Map<string, GbfsStation>();
  for (const row of extractStationsArray(payload)) {
    const stationId = toText(row.station_id ?? row.id);
    const [lat, lon] = [toNumber(row.lat ?? row.latitude), toNumber(row.lon ?? row.longitude)];
    if (!stationId || !(Math.abs(lat) <= 90 && Math.abs(lon) <= 180)) continue;
    const name = toText(row.name) || toText(row.short_name);
    stations.set(stationId, { stationId, name, lat, lon, capacity: toNonNegativeInteger(row.capacity), ...flags(row) });
  }
  return stations;
}

export function parseStationStatus(payload: unknown): Map<string, GbfsStationStatus> {
  const statuses = new Map<string, GbfsStationStatus>();
  for (const row of extractStationsArray(payload)) {
    const stationId = toText(row.station_id ?? row.id);
    if (!stationId) continue;
    statuses.set(stationId, {
      stationId,
      bikesAvailable: toNonNegativeInteger(row.num_bikes_available ?? row.num_vehicles_available),
      docksAvailable: toNonNegativeInteger(row.num_docks_available),
      lastReported: toNonNegativeInteger(row.last_reported),
      ...flags(row),
    });
  }
  return statuses;
}

function extractStationsArray(payload: unknown): Row[] {
  const data = isObject(payload) ? payload.data : null;
  if (!isObject(data)) return [];
  // Old versions have one block for each language.
  const blocks = Object.values(data).filter(isObject);
  const stations = [data.stations, data, ...blocks.map((block) => block.stations)].find(Array.isArray);
  return stations?.filter(isObject) ?? [];
}

function normalizeGbfsBool(value: unknown, fallback = true): boolean {
  if (value === null || value === undefined) return fallback;
  if (Number.isFinite(Number(value))) return Number(value) !== 0;
  const word = toText(value).toLowerCase();
  return ['true', 'yes'].includes(word) || (!['false', 'no'].includes(word) && fallback);
}

/** Null stays unknown: it is not an empty station. */
function toNonNegativeInteger(value: unknown): number | null {
  const number = toNumber(value);
  return Number.isFinite(number) && number >= 0 ? Math.round(number) : null;
}

function flags(row: Row): StationFlags {
  return {
    isInstalled: normalizeGbfsBool(row.is_installed),
    isRenting: normalizeGbfsBool(row.is_renting),
    isReturning: normalizeGbfsBool(row.is_returning),
  };
}

function toText(value: unknown): string {
  // From version 3 on, a name is a list of translations.
  if (Array.isArray(value)) return isObject(value[0]) ? toText(value[0].text) : '';
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
}

const toNumber = (value: unknown) => Number(toText(value) || Number.NaN);
