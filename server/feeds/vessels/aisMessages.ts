import { fieldsOf } from '../../../contract/values.ts';

/** Reads AISStream's messages. Hand-written, because some 300 arrive every second. */

export interface VesselPosition {
  readonly lat: number;
  readonly lon: number;
  /** Knots. */
  readonly speed: number | null;
  readonly course: number | null;
  readonly heading: number | null;
}

/** What seldom changes. Each kind of message tells only some of it. */
export interface VesselDetails {
  name?: string;
  imo?: string;
  type?: string;
  destination?: string;
}

export interface VesselReport {
  readonly kind: 'report';
  readonly mmsi: number;
  /** When the service heard it; NaN when it doesn't say. */
  readonly atMs: number;
  readonly position: VesselPosition | null;
  readonly details: VesselDetails;
}

export type AisMessage =
  | VesselReport
  | { readonly kind: 'error'; readonly isAboutKey: boolean }
  /** Valid AIS data, but of a buoy, a base station or the like. */
  | { readonly kind: 'other' }
  | { readonly kind: 'unreadable' };

const POSITION_TYPES = ['PositionReport', 'StandardClassBPositionReport', 'ExtendedClassBPositionReport'];
export const VESSEL_MESSAGE_TYPES = [...POSITION_TYPES, 'ShipStaticData', 'StaticDataReport'];

const MAX_TEXT_LENGTH = 40;

type Fields = Readonly<Record<string, unknown>>;

export function readAisMessage(text: string): AisMessage {
  const { error, MessageType: type, Message, MetaData } = parseFields(text);
  if (typeof error === 'string') return { kind: 'error', isAboutKey: /api\s*key/i.test(error) };
  if (typeof type !== 'string' || !MetaData) return { kind: 'unreadable' };

  const meta = fieldsOf(MetaData);
  const body = fieldsOf(fieldsOf(Message)[type]);
  const mmsi = body.UserID ?? meta.MMSI;
  if (!VESSEL_MESSAGE_TYPES.includes(type) || body.Valid === false || !isShipMmsi(mmsi)) return { kind: 'other' };
  return {
    kind: 'report',
    mmsi,
    atMs: timeOf(meta.time_utc),
    // Every message has a position in its metadata, but only that of a position report is new.
    position: POSITION_TYPES.includes(type) ? positionOf(body) : null,
    details: detailsOf(body, meta),
  };
}

/** Ships begin with their country's digits, their boats with 98. Others are buoys, net beacons, or set up wrongly. */
function isShipMmsi(mmsi: unknown): mmsi is number {
  return typeof mmsi === 'number' && /^([2-7]\d|98)\d{7}$/.test(String(mmsi));
}

/** AIS says "not available" with the first value out of range: latitude 91, speed 102.3, course 360, heading 511. */
function positionOf({ Latitude: lat, Longitude: lon, Sog, Cog, TrueHeading }: Fields): VesselPosition | null {
  if (typeof lat !== 'number' || typeof lon !== 'number') return null;
  if (Math.abs(lat) > 90 || Math.abs(lon) > 180 || (lat === 0 && lon === 0)) return null;
  return { lat, lon, speed: below(Sog, 102.3), course: below(Cog, 360), heading: below(TrueHeading, 360) };
}

function detailsOf(body: Fields, meta: Fields): VesselDetails {
  const name = textOf(body.Name) || textOf(validPart(body.ReportA).Name) || textOf(meta.ShipName);
  const type = body.Type ?? validPart(body.ReportB).ShipType;
  const details: VesselDetails = {};
  if (name) details.name = name;
  if (typeof type === 'number' && type > 0) details.type = String(type);
  if (typeof body.ImoNumber === 'number' && body.ImoNumber > 0) details.imo = String(body.ImoNumber);
  // An empty destination is news too: the old one no longer holds.
  if (typeof body.Destination === 'string') details.destination = textOf(body.Destination);
  return details;
}

/** "2023-10-22 22:47:36.94034384 +0000 UTC" */
function timeOf(text: unknown): number {
  const [, day, time] = /^(\S+) (\d\d:\d\d:\d\d(?:\.\d{1,3})?)/.exec(String(text)) ?? [];
  return Date.parse(`${day}T${time}Z`);
}

/** Transmitters pad with blanks or with "@". */
function textOf(value: unknown): string {
  return typeof value === 'string'
    ? value
        .slice(0, MAX_TEXT_LENGTH)
        .replace(/@+\s*$/, '')
        .trim()
    : '';
}

function below(value: unknown, limit: number): number | null {
  return typeof value === 'number' && value >= 0 && value < limit ? value : null;
}

function validPart(part: unknown): Fields {
  return fieldsOf(part).Valid === true ? fieldsOf(part) : {};
}

function parseFields(text: string): Fields {
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    return {};
  }
}
