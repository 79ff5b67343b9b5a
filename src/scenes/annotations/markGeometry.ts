import { haversineKm, type LatLon, type LonLat, wrapLongitude } from '../../../contract/geo.ts';
import type { MarkPoint } from './annotation.ts';

export function isGroundHeight(heightM: number | undefined): heightM is number {
  return heightM !== undefined && heightM > -430 && heightM < 9_000;
}

/** Coarse tiles cut through the Earth, so a height measured before the ground has arrived may be kilometres too low. */
export function pointOf({ lon, lat, height }: MarkPoint): MarkPoint {
  return { lon, lat, height: isGroundHeight(height) ? height : 0 };
}

export function annotationHaversineM(from: LatLon, to: LatLon): number {
  return haversineKm(from.lat, from.lon, to.lat, to.lon) * 1000;
}

export function pathLengthM(points: readonly LatLon[]): number {
  return points.slice(1).reduce((total, point, index) => total + annotationHaversineM(points[index]!, point), 0);
}

/** Every longitude within 180° of the first, so that a shape across the antimeridian stays in one piece. */
export function unwrapped(points: readonly LonLat[]): LonLat[] {
  const firstLon = points[0]?.[0] ?? 0;
  return points.map(([lon, lat]) => [lon - 360 * Math.round((lon - firstLon) / 360), lat]);
}

export function meanPoint(points: readonly LonLat[]): LatLon {
  const whole = unwrapped(points);
  const mean = (axis: 0 | 1) => whole.reduce((total, point) => total + point[axis], 0) / whole.length;
  return { lon: wrapLongitude(mean(0)), lat: mean(1) };
}

export function formatDistance(metres: number, stepM = 1): string {
  if (metres < 1000) return `${Math.round(metres / stepM) * stepM} m`;
  return `${(metres / 1000).toFixed(metres < 10_000 ? 1 : 0)} km`;
}
