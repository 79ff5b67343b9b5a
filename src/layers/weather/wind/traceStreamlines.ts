import { degrees, type LonLat, METRES_PER_DEGREE, radians, wrapLongitude } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';
import { sampleWindAt, type WindField, type WindVector, windSpeed } from './windField.ts';

export const STREAMLINE_COUNT = 7200;
export const STREAMLINE_COUNT_NARROW = 1200;
/** In each direction from the seed. */
export const STREAMLINE_STEPS = 16;

const MIN_SPEED_MPS = 0.15;
const MAX_STEP_DEG = 0.75;
const MAX_SEED_LATITUDE = 88;
const MAX_LATITUDE = 88.5;
const GOLDEN_ANGLE_DEG = 137.50776405003785;

export interface Streamline {
  /** In the direction of flow. */
  readonly coordinates: readonly LonLat[];
  /** At the seed, in m/s. */
  readonly speed: number;
  readonly seed: number;
}

/** Follows the wind both ways from seeds on a spiral that covers the globe evenly. */
export function traceStreamlines(
  field: WindField,
  { count = STREAMLINE_COUNT, steps = STREAMLINE_STEPS, stepSeconds = 1800 } = {},
): Streamline[] {
  if (field.nx < 2 || field.ny < 2) return [];
  const wind = { u: 0, v: 0 };
  const follow = (from: LonLat, seconds: number, points: LonLat[]) => {
    let point: LonLat | null = from;
    for (let step = 0; point && step < steps; step++) {
      point = streamlineStep(field, point, seconds, wind);
      if (point) points.push(point);
    }
    return points;
  };

  const paths: Streamline[] = [];
  for (let seed = 0; seed < count; seed++) {
    const sine = (((seed + 0.5) / count) * 2 - 1) * Math.sin(radians(MAX_SEED_LATITUDE));
    const start: LonLat = [wrapLongitude(seed * GOLDEN_ANGLE_DEG), degrees(Math.asin(sine))];
    const coordinates = follow(start, stepSeconds, follow(start, -stepSeconds, [start]).reverse());
    sampleWindAt(field, start[0], start[1], wind);
    if (coordinates.length >= 3) paths.push({ coordinates, speed: windSpeed(wind.u, wind.v), seed });
  }
  return paths;
}

/** One step by the midpoint method, upstream for negative seconds. Null in a calm, near a pole, and at the date line. */
function streamlineStep(field: WindField, point: LonLat, seconds: number, wind: WindVector): LonLat | null {
  const lon = point[0];
  const lat = point[1];
  sampleWindAt(field, lon, lat, wind);
  if (!(windSpeed(wind.u, wind.v) >= MIN_SPEED_MPS)) return null;
  const eastward = wind.u / (METRES_PER_DEGREE * Math.cos(radians(lat)));
  const northward = wind.v / METRES_PER_DEGREE;
  const maxSeconds = MAX_STEP_DEG / Math.max(Math.abs(eastward), Math.abs(northward));
  const step = clamp(seconds, -maxSeconds, maxSeconds);

  const middleLat = lat + (northward * step) / 2;
  if (Math.abs(middleLat) > MAX_LATITUDE) return null;
  sampleWindAt(field, lon + (eastward * step) / 2, middleLat, wind);
  const nextLon = wrapLongitude(lon + (wind.u * step) / (METRES_PER_DEGREE * Math.cos(radians(middleLat))));
  const nextLat = lat + (wind.v * step) / METRES_PER_DEGREE;
  const movedEast = Math.abs(nextLon - lon);
  const isValid = Math.abs(nextLat) <= MAX_LATITUDE && movedEast <= 180 && movedEast + Math.abs(nextLat - lat) >= 1e-8;
  return isValid ? [nextLon, nextLat] : null;
}

/** By the cell of each path's middle point. */
export function groupStreamlinesByCell(
  paths: readonly Streamline[],
  sizeDeg = 30,
): { id: number; paths: Streamline[] }[] {
  if (!(sizeDeg > 0 && sizeDeg <= 180)) throw new RangeError('Wind cell size must be between 0 and 180 degrees');
  const cells = new Map<number, Streamline[]>();
  for (const path of paths) {
    const [lon, lat] = path.coordinates[path.coordinates.length >> 1]!;
    const row = clamp(Math.floor((lat + 90) / sizeDeg), 0, Math.ceil(180 / sizeDeg) - 1);
    const id = row * Math.ceil(360 / sizeDeg) + Math.floor((wrapLongitude(lon) + 180) / sizeDeg);
    if (!cells.get(id)?.push(path)) cells.set(id, [path]);
  }
  return [...cells].map(([id, members]) => ({ id, paths: members }));
}
