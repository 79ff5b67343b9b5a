/** Reads the vehicle positions of a GTFS-realtime answer. What the feed leaves out stays absent. */
import Pbf from 'pbf';
import type { TransitReport } from '../../../contract/transit.ts';

const STATUSES = ['INCOMING_AT', 'STOPPED_AT', 'IN_TRANSIT_TO'];
const OCCUPANCIES = [
  'EMPTY',
  'MANY_SEATS_AVAILABLE',
  'FEW_SEATS_AVAILABLE',
  'STANDING_ROOM_ONLY',
  'CRUSHED_STANDING_ROOM_ONLY',
  'FULL',
  'NOT_ACCEPTING_PASSENGERS',
  'NO_DATA_AVAILABLE',
  'NOT_BOARDABLE',
];

/** One report for each vehicle: the newest, since some feeds list a vehicle once for every trip of its day. */
export function decodeVehiclePositions(bytes: Uint8Array): TransitReport[] {
  const entities: Entity[] = [];
  let header: { timestamp?: number } | undefined;
  const pbf = new Pbf(bytes);
  pbf.readFields((tag) => {
    if (tag === 1) header = readHeader(pbf);
    else if (tag === 2) entities.push(readEntity(pbf));
  }, null);
  if (!header || pbf.pos > bytes.length) throw new Error('Not a whole GTFS-realtime message');

  const reports = new Map<string, TransitReport>();
  for (const entity of entities) {
    const report = toReport(entity, header.timestamp);
    if (report && (report.timestamp ?? 0) >= (reports.get(report.id)?.timestamp ?? 0)) reports.set(report.id, report);
  }
  return [...reports.values()];
}

function toReport({ id: entityId, deleted, vehicle: entry }: Entity, feedTime?: number): TransitReport | null {
  const { lat = Number.NaN, lon = Number.NaN, bearing = -1, speed } = entry?.position ?? {};
  // An entity's id can be a trip's, or hold the time.
  const id = entry?.vehicle?.id || entityId;
  const isPlaced = Math.abs(lat) <= 90 && Math.abs(lon) <= 180 && (lat !== 0 || lon !== 0);
  if (!entry || !id || deleted || !isPlaced) return null;
  return {
    id,
    lat: Number(lat.toFixed(6)),
    lon: Number(lon.toFixed(6)),
    // Some feeds send -1 for "unknown".
    bearing: bearing >= 0 && bearing <= 360 ? tenths(bearing) : undefined,
    speedMps: tenths(speed),
    routeId: entry.trip?.routeId || undefined,
    tripId: entry.trip?.tripId || undefined,
    label: entry.vehicle?.label || undefined,
    stopId: entry.stopId || undefined,
    status: STATUSES[entry.status ?? -1],
    occupancy: OCCUPANCIES[entry.occupancy ?? -1],
    timestamp: entry.timestamp || feedTime || undefined,
    timestampSource: entry.timestamp ? 'vehicle' : feedTime ? 'header' : undefined,
  };
}

const tenths = (value = Number.NaN) => (Number.isFinite(value) ? Math.round(value * 10) / 10 : undefined);

type Reader<T> = (pbf: Pbf) => T;
const text: Reader<string> = (pbf) => pbf.readString();
const float: Reader<number> = (pbf) => pbf.readFloat();
const integer: Reader<number> = (pbf) => pbf.readVarint();

/** A reader of a message, from the tag and the reader of each field that we want. */
function message<Fields extends Record<string, [tag: number, read: Reader<unknown>]>>(fields: Fields) {
  type Message = { [Name in keyof Fields]?: ReturnType<Fields[Name][1]> };
  const byTag = new Map(Object.entries(fields).map(([name, [tag, read]]) => [tag, { name, read }]));
  return (pbf: Pbf) =>
    pbf.readMessage<Record<string, unknown>>((tag, result) => {
      const field = byTag.get(tag);
      if (field) result[field.name] = field.read(pbf);
    }, {}) as Message;
}

const readHeader = message({ timestamp: [3, integer] });
const readVehiclePosition = message({
  trip: [1, message({ tripId: [1, text], routeId: [5, text] })],
  position: [2, message({ lat: [1, float], lon: [2, float], bearing: [3, float], speed: [5, float] })],
  status: [4, integer],
  timestamp: [5, integer],
  stopId: [7, text],
  vehicle: [8, message({ id: [1, text], label: [2, text] })],
  occupancy: [9, integer],
});
const readEntity = message({ id: [1, text], deleted: [2, integer], vehicle: [4, readVehiclePosition] });
type Entity = ReturnType<typeof readEntity>;
