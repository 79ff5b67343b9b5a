import { forward } from 'mgrs';
import { degrees, radians } from '../../../contract/geo.ts';
import { attempt } from '../../lib/attempt.ts';
import { clamp } from '../../lib/clamp.ts';

/** Where the camera is and how it looks, in degrees and metres. */
export interface HudMetrics {
  readonly latDeg: number;
  readonly lonDeg: number;
  /** Above the ellipsoid. */
  readonly altM: number;
  /** Above the sea, once the geoid is known. */
  readonly altMslM: number;
  readonly sunEl: number;
  /** The off-nadir angle: 0 when looking straight down. */
  readonly ona: number;
}

/** The text of each readout, by the id of its element. */
export function hudReadouts({ latDeg, lonDeg, altM, altMslM, sunEl, ona }: HudMetrics, now: Date) {
  const lat = formatDms(latDeg, 2, 'NS');
  const lon = formatDms(lonDeg, 3, 'EW');
  const grid = formatGridReference(latDeg, lonDeg);
  // What a pixel would cover on the ground, and the usual rating of such a picture.
  const gsdM = Math.max(0.01, altM * 0.000375);
  const niirs = clamp(10.25 - 3.32 * Math.log10(gsdM * 39.37), 0, 9);
  return {
    'hud-mgrs': `MGRS: ${grid}`,
    'hud-latlon': `${lat} ${lon}`,
    'hud-bottom-line': `MGRS: ${grid}  LAT: ${lat}  LON: ${lon}`,
    'hud-gsd': `GSD: ${gsdM.toFixed(2)}m  NIIRS: ${niirs.toFixed(1)}`,
    'hud-alt': `ALT: ${Math.round(altMslM)}m   SUN: ${sunEl.toFixed(1)}° EL`,
    'hud-coll': `COLL: ${now.toISOString().slice(11, 19)}Z`,
    'hud-ona': `ONA: ${ona.toFixed(1)}°`,
  };
}

export function formatTimestamp(now: Date): string {
  return `${now.toISOString().slice(0, 19).replace('T', ' ')}Z`;
}

/** Good to a few degrees, which is enough for a readout. */
export function estimateSunElevationDeg(latDeg: number, lonDeg: number, now: Date): number {
  const hourAngle = radians((now.getUTCHours() + now.getUTCMinutes() / 60 + lonDeg / 15 - 12) * 15);
  const declination = radians(
    23.45 * Math.sin(radians((360 / 365) * (now.getUTCDate() + 30 * now.getUTCMonth() - 81))),
  );
  const lat = radians(latDeg);
  const sine = Math.sin(lat) * Math.sin(declination) + Math.cos(lat) * Math.cos(declination) * Math.cos(hourAngle);
  return degrees(Math.asin(clamp(sine, -1, 1)));
}

function formatDms(angleDeg: number, degreeDigits: number, hemispheres: 'NS' | 'EW'): string {
  // Rounded first, so that the seconds never read 60.00.
  const hundredths = Math.round(Math.abs(angleDeg) * 360_000);
  const whole = String(Math.floor(hundredths / 360_000)).padStart(degreeDigits, '0');
  const minutes = String(Math.floor(hundredths / 6000) % 60).padStart(2, '0');
  const seconds = ((hundredths % 6000) / 100).toFixed(2).padStart(5, '0');
  return `${whole}°${minutes}'${seconds}"${hemispheres[angleDeg >= 0 ? 0 : 1]}`;
}

/** To 10 metres. The grid ends at 80° S and 84° N. */
function formatGridReference(latDeg: number, lonDeg: number): string {
  const reference = attempt(() => forward([lonDeg, latDeg], 4));
  return reference?.replace(/^(\d{1,2}[A-Z])([A-Z]{2})(\d{4})(\d{4})$/, '$1 $2 $3 $4') ?? '---';
}
