import { haversineKm } from '../../../../contract/geo.ts';
import type { AircraftRecord } from './aircraft.ts';

type Place = Pick<AircraftRecord, 'latitude' | 'longitude' | 'positionTimeMs' | 'speedMps'>;

/** Reported speeds are sometimes missing or old. */
const MIN_TOP_SPEED_MPS = 350;
const SLACK_KM = 5;

/** Whether an aircraft can have flown from one place to the other. Receivers now and then misplace one by a continent. */
export function isWithinReach(from: Place, to: Place): boolean {
  const seconds = Math.abs(to.positionTimeMs - from.positionTimeMs) / 1000;
  const topSpeedMps = Math.max(MIN_TOP_SPEED_MPS, 1.5 * from.speedMps, 1.5 * to.speedMps);
  const distanceKm = haversineKm(from.latitude, from.longitude, to.latitude, to.longitude);
  return distanceKm <= SLACK_KM + (topSpeedMps * seconds) / 1000;
}
