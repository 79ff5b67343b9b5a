import { type Box, type LatLon, radians } from '../../../../../contract/geo.ts';

export const MAX_IMAGERY_BOX_KM = 1000;
/** Where Web Mercator ends. */
const IMAGERY_MAX_LATITUDE = 85.0511;
const KM_PER_DEGREE = 111.32;

type BoxRefusalReason = 'invalid' | 'dateline' | 'polar' | 'degenerate' | 'too-large';
export type BoxVerdict = { ok: true; box: Box } | { ok: false; reason: BoxRefusalReason; message: string };

/** Orders the latitudes. The longitudes stay as they are: west above east means across the date line. */
export function normalizeImageryBox({ west, south, east, north }: Box): Box | null {
  if (![west, south, east, north].every(Number.isFinite)) return null;
  return { west, south: Math.min(south, north), east, north: Math.max(south, north) };
}

export function imageryBoxSizeKm(box: Box): { width: number; height: number } {
  return {
    width: (box.east - box.west) * KM_PER_DEGREE * Math.cos(radians(boxCentre(box).lat)),
    height: Math.abs(box.north - box.south) * KM_PER_DEGREE,
  };
}

export function largerSideKm(box: Box): number {
  const { width, height } = imageryBoxSizeKm(box);
  return Math.max(width, height);
}

export function boxCentre({ west, south, east, north }: Box): LatLon {
  return { lon: (west + east) / 2, lat: (south + north) / 2 };
}

export function isSameBox(a: Box, b: Box): boolean {
  return (['west', 'south', 'east', 'north'] as const).every((edge) => a[edge].toFixed(6) === b[edge].toFixed(6));
}

export function validateImageryBox(given: Box): BoxVerdict {
  const refuse = (reason: BoxRefusalReason, message: string) => ({ ok: false as const, reason, message });
  const box = normalizeImageryBox(given);
  if (!box) return refuse('invalid', 'Box edges must be finite');
  const { west, south, east, north } = box;
  if (Math.abs(west) > 180 || Math.abs(east) > 180) return refuse('invalid', 'Longitudes must be within ±180°');
  if (west > east) return refuse('dateline', 'Select one side of the dateline');
  if (south < -IMAGERY_MAX_LATITUDE || north > IMAGERY_MAX_LATITUDE) {
    return refuse('polar', `Imagery stops at ±${IMAGERY_MAX_LATITUDE.toFixed(2)}° latitude`);
  }
  if (east === west || north === south) return refuse('degenerate', 'Box must enclose an area');
  if (largerSideKm(box) > MAX_IMAGERY_BOX_KM) return refuse('too-large', tooLargeText('Box', box));
  return { ok: true, box };
}

export function tooLargeText(subject: 'Box' | 'View', box: Box): string {
  return `${subject} is ${wholeKm(largerSideKm(box))} km wide · limit ${wholeKm(MAX_IMAGERY_BOX_KM)} km`;
}

export const wholeKm = (km: number) => Math.round(km).toLocaleString('en-US');

/** A square around a point; null where that would be no valid box. */
export function boxAroundPoint(lon: number, lat: number, sizeKm: number): Box | null {
  const halfHeight = sizeKm / 2 / KM_PER_DEGREE;
  const halfWidth = halfHeight / Math.cos(radians(lat));
  const verdict = validateImageryBox({
    west: lon - halfWidth,
    south: Math.max(-IMAGERY_MAX_LATITUDE, lat - halfHeight),
    east: lon + halfWidth,
    north: Math.min(IMAGERY_MAX_LATITUDE, lat + halfHeight),
  });
  return verdict.ok ? verdict.box : null;
}
