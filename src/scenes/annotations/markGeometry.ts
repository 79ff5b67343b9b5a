import {
  haversineKm,
  type LatLon,
  type LonLat,
  METRES_PER_DEGREE,
  radians,
  wrapLongitude,
} from '../../../contract/geo.ts';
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

/** On a flat map around the ring, which is exact enough for what a hand draws. */
export function areaM2(points: readonly LonLat[]): number {
  const ring = unwrapped(points);
  const middle = meanPoint(ring);
  const twiceDegrees = ring.reduce((total, [lon, lat], index) => {
    const [nextLon, nextLat] = ring[(index + 1) % ring.length]!;
    return total + (nextLon - lon) * (nextLat + lat - 2 * middle.lat);
  }, 0);
  return (Math.abs(twiceDegrees) / 2) * METRES_PER_DEGREE ** 2 * Math.cos(radians(middle.lat));
}

export function formatArea(m2: number): string {
  if (m2 >= 1e6) return `${(m2 / 1e6).toFixed(2)} km²`;
  return m2 >= 1e4 ? `${(m2 / 1e4).toFixed(1)} ha` : `${Math.round(m2)} m²`;
}

export function formatDistance(metres: number, stepM = 1): string {
  if (metres < 1000) return `${Math.round(metres / stepM) * stepM} m`;
  return `${(metres / 1000).toFixed(metres < 10_000 ? 1 : 0)} km`;
}
