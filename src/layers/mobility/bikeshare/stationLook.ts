import { Color, type PointPrimitive } from '@cesium/engine';
import type { AnalystRecord, ThingDescription } from '../../../data/layerHooks.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { GbfsStation, GbfsStationStatus } from './gbfsStations.ts';

export interface DrawnStation {
  readonly key: string;
  readonly cityId: string;
  readonly info: GbfsStation;
  readonly point: PointPrimitive;
  status?: GbfsStationStatus;
  capacity: number | null;
  /** Of the ground under it; null until that is known. */
  heightM: number | null;
}

const DEFAULT_STATION_CAPACITY = 15;

const color = (css: string, alpha: number) => Color.fromCssColorString(css).withAlpha(alpha);
export const STATION_COLORS = {
  unknown: color('#91a4b4', 0.62),
  closed: color('#687581', 0.48),
  many: color('#00ff88', 0.95),
  some: color('#ffaa00', 0.94),
  few: color('#ff4444', 0.94),
};

export function resolveCapacity(capacity: number | null, status?: GbfsStationStatus): number {
  return capacity || (status?.bikesAvailable ?? 0) + (status?.docksAvailable ?? 0) || DEFAULT_STATION_CAPACITY;
}

export function capacityToPixelSize(capacity: number | null): number {
  return 4 + 8 * Math.sqrt(clamp(capacity || DEFAULT_STATION_CAPACITY, 1, 80) / 80);
}

export function statusToColor(status: GbfsStationStatus | undefined, capacity: number): Color {
  if (!status) return STATION_COLORS.unknown;
  if (!status.isInstalled || !status.isRenting || !status.isReturning) return STATION_COLORS.closed;
  if (status.bikesAvailable === null) return STATION_COLORS.unknown;
  const share = status.bikesAvailable / capacity;
  return share > 0.6 ? STATION_COLORS.many : share >= 0.3 ? STATION_COLORS.some : STATION_COLORS.few;
}

/** The lines of a station's card. */
export function buildSelectionLabel({ info, status, capacity }: DrawnStation): string[] {
  const { isInstalled, isRenting, isReturning } = status ?? info;
  const warnings = [
    !isInstalled && '⚠️ Not installed',
    !isRenting && '⚠️ Not renting',
    !isReturning && '⚠️ Not returning',
  ];
  return [
    info.name || `Station ${info.stationId}`,
    `🚲 ${status?.bikesAvailable ?? '?'} avail · ${status?.docksAvailable ?? '?'} docks · ${capacity ?? '?'} cap`,
    warnings.filter(Boolean).join(' · '),
  ].filter(Boolean);
}

export function buildDetectionId({ info, status, capacity }: DrawnStation): string {
  const name = nameOf(info);
  return `🚲 ${name.length > 24 ? `${name.slice(0, 22)}…` : name} [${status?.bikesAvailable ?? '?'}/${capacity ?? '?'}]`;
}

export function stationAnalystRecord({ info, status, capacity, cityId }: DrawnStation): AnalystRecord<'bikeshare'> {
  return {
    id: nameOf(info),
    name: info.name || null,
    city: cityId,
    lat: info.lat,
    lon: info.lon,
    bikesAvailable: status?.bikesAvailable ?? null,
    docksAvailable: status?.docksAvailable ?? null,
    capacity,
    renting: (status ?? info).isRenting,
  };
}

export function describeStation(station: DrawnStation): ThingDescription {
  const { info, status, capacity } = station;
  const { lat: latitude, lon: longitude } = info;
  const facts = {
    bikesAvailable: status?.bikesAvailable,
    docksAvailable: status?.docksAvailable,
    capacity,
    remarks: buildSelectionLabel(station)[2],
  };
  return { name: nameOf(info), kind: 'bike station', latitude, longitude, facts };
}

const nameOf = ({ name, stationId }: GbfsStation) => name || `Dock ${stationId}`;
