import { type EciVec3, gstime } from 'satellite.js';
import { degrees, radians, wrapDeg360 } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';

const EARTH_SHADOW_RADIUS_KM = 6_371;
const SUN_DISTANCE_KM = 149_597_870.7;
/** Civil twilight. */
export const DARK_SUN_ELEVATION_DEG = -6;

/** Inertial, in km; good to about 0.01°. */
function approximateSunPosition(timeMs: number) {
  const days = timeMs / 86_400_000 + 2_440_587.5 - 2_451_545;
  const anomaly = radians(357.529 + 0.98560028 * days);
  const longitude = radians(280.459 + 0.98564736 * days + 1.915 * Math.sin(anomaly) + 0.02 * Math.sin(2 * anomaly));
  const obliquity = radians(23.439 - 0.00000036 * days);
  const ra = Math.atan2(Math.cos(obliquity) * Math.sin(longitude), Math.cos(longitude));
  const dec = Math.asin(Math.sin(obliquity) * Math.sin(longitude));
  return {
    x: SUN_DISTANCE_KM * Math.cos(dec) * Math.cos(ra),
    y: SUN_DISTANCE_KM * Math.cos(dec) * Math.sin(ra),
    z: SUN_DISTANCE_KM * Math.sin(dec),
    raDeg: wrapDeg360(degrees(ra)),
    decDeg: degrees(dec),
  };
}

/** The Earth's shadow counts as a cylinder. */
export function isSatelliteSunlit(satECI: EciVec3<number> | null | undefined, timeMs: number): boolean {
  if (!satECI) return false;
  const { x, y, z } = satECI;
  const sun = approximateSunPosition(timeMs);
  const towardsSunKm = (x * sun.x + y * sun.y + z * sun.z) / SUN_DISTANCE_KM;
  return towardsSunKm > 0 || x * x + y * y + z * z - towardsSunKm ** 2 > EARTH_SHADOW_RADIUS_KM ** 2;
}

function sunElevationDeg(latDeg: number, lonDeg: number, timeMs: number): number {
  const { raDeg, decDeg } = approximateSunPosition(timeMs);
  const hourAngle = gstime(new Date(timeMs)) + radians(lonDeg - raDeg);
  const [lat, dec] = [radians(latDeg), radians(decDeg)];
  const sine = Math.sin(lat) * Math.sin(dec) + Math.cos(lat) * Math.cos(dec) * Math.cos(hourAngle);
  return degrees(Math.asin(clamp(sine, -1, 1)));
}

export function isObserverDark(latDeg: number, lonDeg: number, timeMs: number, maxSunElevDeg = DARK_SUN_ELEVATION_DEG) {
  return sunElevationDeg(latDeg, lonDeg, timeMs) <= maxSunElevDeg;
}
