import { clamp } from '../../../lib/clamp.ts';
import { flatDistanceM } from '../../../lib/flatEarth.ts';
import type { Aircraft, AircraftRecord } from '../fleet/aircraft.ts';

/** Up to here the altimeter is off by the air pressure of the day, which is the same for everyone around … */
const LOW_M = 3_000;
const AROUND_M = 300_000;
const MAX_ERROR_M = 500;
/** … and higher up mostly by the warmth of the air, which counts with every metre. */
const MAX_SHARE = 0.1;

/**
 * Returns the correction from told to true altitude. An aircraft on the ground tells neither, so a low neighbour's is
 * taken.
 */
export function readAltimeter(
  { record }: Pick<Aircraft, 'record'>,
  fleet: Iterable<Pick<Aircraft, 'record'>>,
  geoidHeight: (lat: number, lon: number) => number,
): (altitudeM: number) => number {
  const teller = tellsBoth(record) ? record : lowNeighbour(record, fleet);
  if (!teller) return (altitudeM) => altitudeM;
  const { altitudeM: toldM, ellipsoidAltitudeM, latitude, longitude } = teller;
  const errorM = ellipsoidAltitudeM - geoidHeight(latitude, longitude) - toldM;
  if (toldM < LOW_M) return (altitudeM) => altitudeM + clamp(errorM, -MAX_ERROR_M, MAX_ERROR_M);
  return (altitudeM) => altitudeM * (1 + clamp(errorM / toldM, -MAX_SHARE, MAX_SHARE));
}

type Teller = AircraftRecord & { readonly ellipsoidAltitudeM: number };

const tellsBoth = (record: AircraftRecord): record is Teller => !record.onGround && record.ellipsoidAltitudeM !== null;

function lowNeighbour(
  { latitude, longitude }: AircraftRecord,
  fleet: Iterable<Pick<Aircraft, 'record'>>,
): Teller | null {
  let nearest: Teller | null = null;
  let nearestM = AROUND_M;
  for (const { record } of fleet) {
    if (!tellsBoth(record) || record.altitudeM >= LOW_M) continue;
    const distanceM = flatDistanceM(latitude, longitude, record.latitude, record.longitude);
    if (distanceM >= nearestM) continue;
    nearest = record;
    nearestM = distanceM;
  }
  return nearest;
}
