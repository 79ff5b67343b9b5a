import type { TransitReport } from '../../../../contract/transit.ts';
import type { TransitMode } from '../../../../contract/transitFeeds.ts';
import type { AnalystRecord, ThingDescription } from '../../../data/layerHooks.ts';
import type { TransitVehicle } from './transitVehicle.ts';

interface ModeLook {
  readonly icon: string;
  readonly cardWord: string;
  readonly classWord: string;
  readonly accent: string;
  readonly retroTint: string;
}

export const TRANSIT_MODE_LOOKS: Readonly<Record<TransitMode, ModeLook>> = {
  bus: { icon: '🚌', cardWord: 'Bus', classWord: 'BUS', accent: '#5EF08A', retroTint: '#00FF66' },
  tram: { icon: '🚊', cardWord: 'Tram', classWord: 'TRAM', accent: '#FFC24A', retroTint: '#FFB300' },
  subway: { icon: '🚇', cardWord: 'Subway', classWord: 'METRO', accent: '#FF4538', retroTint: '#FF3B30' },
  rail: { icon: '🚆', cardWord: 'Train', classWord: 'RAIL', accent: '#D9A6FF', retroTint: '#D78BFF' },
  ferry: { icon: '⛴️', cardWord: 'Ferry', classWord: 'FERRY', accent: '#5FD6FF', retroTint: '#3AD0FF' },
  unknown: { icon: '🚏', cardWord: 'Transit vehicle', classWord: 'TRANSIT', accent: '#D8DDE5', retroTint: '#FFFFFF' },
};

const MOTION_LINES = {
  STOPPED: 'Stopped',
  'NO FIX': 'No recent fix',
  WAITING: 'Waiting for update',
  'EN ROUTE': 'Moving',
};
const STOP_LINES = new Map([
  ['STOPPED_AT', 'Last report: stopped at stop'],
  ['INCOMING_AT', 'Last report: arriving at stop'],
  ['IN_TRANSIT_TO', 'Last report: next stop'],
]);

const joined = (...parts: unknown[]) => parts.filter(Boolean).join(' · ');

/** The lines of the selected vehicle's card. */
export function transitCardText({ record, feed, mode, clock, track }: TransitVehicle, isTrailCut: boolean): string[] {
  const { id, routeId, label, speedMps, bearing, stopId, status = '', occupancy } = record;
  const { icon, cardWord } = TRANSIT_MODE_LOOKS[mode];
  const ageS = Math.max(0, Math.round(clock.latestReportAgeMs / 1000));
  const age = ageS < 90 ? `${ageS} s` : `${Math.round(ageS / 60)} min`;
  const trailMs = Math.max(0, Math.min(clock.displayT, track.timeAt(track.count - 1)) - track.timeAt(0));
  return [
    `${icon} ${routeId ? `Route ${routeId}` : `Vehicle ${label || id}`}`,
    joined(cardWord, feed.name, feed.region),
    MOTION_LINES[clock.motionWord],
    joined(
      `Reported ${age} ago${record.timestampSource === 'vehicle' ? '' : ' (feed time)'}`,
      `shown ${Math.max(0, Math.round(clock.actualDelayMs / 1000))} s behind`,
    ),
    joined(
      speedMps !== undefined && `reported ${Math.round(speedMps * 3.6)} km/h`,
      bearing !== undefined && `reported hdg ${Math.round(bearing)}°`,
    ),
    joined(
      stopId && STOP_LINES.has(status) && `${STOP_LINES.get(status)} ${stopId}`,
      occupancy !== 'NO_DATA_AVAILABLE' && occupancy?.toLowerCase().replaceAll('_', ' '),
    ),
    mode === 'subway' ? 'Shown at street level · depth not in the feed' : '',
    joined(`Vehicle ${id}`, label !== id && label),
    `Available trail: ${Math.round(trailMs / 60_000)} min${track.truncated || isTrailCut ? ' (limited)' : ''}`,
  ].filter(Boolean);
}

export function describeVehicle({ record, feed, mode, clock }: TransitVehicle): ThingDescription {
  const { id, routeId, label, speedMps, occupancy = '', lat: latitude, lon: longitude } = record;
  const kind = TRANSIT_MODE_LOOKS[mode].cardWord.toLowerCase();
  const facts = {
    route: routeId,
    operator: feed.operator,
    region: feed.region,
    motion: MOTION_LINES[clock.motionWord],
    speed: speedMps === undefined ? '' : `${Math.round(speedMps * 3.6)} km/h`,
    occupancy: occupancy === 'NO_DATA_AVAILABLE' ? '' : occupancy.toLowerCase().replaceAll('_', ' '),
    vehicle: label || id,
  };
  const name = routeId ? `${TRANSIT_MODE_LOOKS[mode].cardWord} on route ${routeId}` : `${kind} ${label || id}`;
  return { name, kind, latitude, longitude, facts };
}

export function transitDetectLabel({ routeId, label, id }: TransitReport): string {
  const text = (routeId?.trim() || label?.trim() || id || 'TRANSIT').toUpperCase();
  return text.length > 14 ? `${text.slice(0, 13)}…` : text;
}

export function transitDetectClass({ mode, feed }: TransitVehicle): string {
  return `${TRANSIT_MODE_LOOKS[mode].classWord} ${feed.name.toUpperCase()}`.slice(0, 20);
}

export function transitDetectMetric({ mode, clock }: TransitVehicle): string {
  return `${TRANSIT_MODE_LOOKS[mode].classWord} ${clock.motionWord}`;
}

export function transitAnalystRecord({ key, record, mode, courseDeg }: TransitVehicle) {
  const analystRecord: AnalystRecord<'transit'> = {
    id: record.label || record.id || key,
    routeId: record.routeId || null,
    mode,
    lat: record.lat,
    lon: record.lon,
    speedMps: record.speedMps ?? null,
    courseDeg: Number.isNaN(courseDeg) ? (record.bearing ?? null) : courseDeg,
    status: record.status || null,
    occupancy: record.occupancy || null,
  };
  return { ...analystRecord, label: record.label || null };
}
