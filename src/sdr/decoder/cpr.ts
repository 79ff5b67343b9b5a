import { radians, wrapLongitude } from '../../../contract/geo.ts';

/**
 * Compact Position Reporting. A frame tells only where the aircraft is within a zone of the globe. Which zone it is
 * follows from a place known to be near (local decoding), or from an even and an odd frame, whose zones differ a little
 * in size (global decoding).
 */

export interface Location {
  readonly latitude: number;
  readonly longitude: number;
}

/** Latitude and longitude are the encoded 17 bits. */
export interface CprFrame extends Location {
  readonly surface: boolean;
  readonly odd: boolean;
  readonly receivedAt: number;
}

const RESOLUTION = 2 ** 17;
const AIRBORNE_PAIR_WINDOW_MS = 10_000;
const SURFACE_PAIR_WINDOW_MS = 25_000;

export function cprLocalDecode(frame: CprFrame, reference: Location | null): Location | null {
  if (!reference) return null;
  const span = frame.surface ? 90 : 360;
  const odd = Number(frame.odd);
  const inNearestZone = (encoded: number, zoneDeg: number, near: number) =>
    nearest((zoneDeg * encoded) / RESOLUTION, zoneDeg, near);

  const latitude = inNearestZone(frame.latitude, span / (60 - odd), reference.latitude);
  if (Math.abs(latitude) > 90) return null;
  const zones = Math.max(longitudeZones(latitude) - odd, 1);
  return { latitude, longitude: wrapLongitude(inNearestZone(frame.longitude, span / zones, reference.longitude)) };
}

export function cprAirborneGlobalDecode(even: CprFrame | null, odd: CprFrame | null): Location | null {
  if (!even || !odd || Math.abs(even.receivedAt - odd.receivedAt) > AIRBORNE_PAIR_WINDOW_MS) return null;
  return decodePair(even, odd, 360, { latitude: 0, longitude: 0 });
}

/** Surface zones repeat every 90°, so even a pair needs a rough idea of the place. */
export function cprSurfaceGlobalDecode(
  even: CprFrame | null,
  odd: CprFrame | null,
  reference: Location | null,
): Location | null {
  if (!even || !odd || !reference || Math.abs(even.receivedAt - odd.receivedAt) > SURFACE_PAIR_WINDOW_MS) return null;
  return decodePair(even, odd, 90, reference);
}

function decodePair(even: CprFrame, odd: CprFrame, span: number, near: Location): Location | null {
  const place = (zone: number, zones: number, encoded: number, nearDeg: number) =>
    nearest((span / zones) * (mod(zone, zones) + encoded / RESOLUTION), span, nearDeg);

  const row = Math.round((59 * even.latitude - 60 * odd.latitude) / RESOLUTION);
  const evenLatitude = place(row, 60, even.latitude, near.latitude);
  const oddLatitude = place(row, 59, odd.latitude, near.latitude);
  if (Math.abs(evenLatitude) > 90 || Math.abs(oddLatitude) > 90) return null;
  const zones = longitudeZones(evenLatitude);
  if (zones !== longitudeZones(oddLatitude)) return null; // the aircraft crossed into another band between the two

  const newer = odd.receivedAt > even.receivedAt ? odd : even;
  const column = Math.round((even.longitude * (zones - 1) - odd.longitude * zones) / RESOLUTION);
  const longitude = place(column, Math.max(zones - Number(newer === odd), 1), newer.longitude, near.longitude);
  return { latitude: newer === odd ? oddLatitude : evenLatitude, longitude: wrapLongitude(longitude) };
}

/** Called NL in the standard. Its formula gives 60 on the equator itself, where there are 59. */
export function longitudeZones(latitude: number): number {
  const fromEquator = Math.abs(latitude);
  if (fromEquator >= 87) return fromEquator === 87 ? 2 : 1;
  const zoneRad = Math.acos(1 - (1 - Math.cos(Math.PI / 30)) / Math.cos(radians(fromEquator)) ** 2);
  return Math.min(59, Math.floor((2 * Math.PI) / zoneRad));
}

const mod = (a: number, b: number) => ((a % b) + b) % b;

/** Moved by whole periods to lie nearest the reference. */
const nearest = (value: number, period: number, reference: number) =>
  value + period * Math.round((reference - value) / period);
