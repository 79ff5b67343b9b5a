import { Math as CesiumMath, Rectangle } from '@cesium/engine';
import { type Box, degrees, wrapLongitude } from '../../../../contract/geo.ts';

export interface FirmsLevel {
  readonly id: string;
  readonly minHeight: number;
  /** Null where single detections are drawn. */
  readonly gridDegrees: number | null;
  /** Most cells or detections drawn. */
  readonly cap: number;
  /** Cards that aren't selected show up to this distance. */
  readonly labelDistance: number;
}

export const FIRMS_LEVELS: readonly FirmsLevel[] = [
  { id: 'global', minHeight: 9_000_000, gridDegrees: 2, cap: 1800, labelDistance: 12_000_000 },
  { id: 'regional', minHeight: 3_000_000, gridDegrees: 1, cap: 3600, labelDistance: 8_500_000 },
  { id: 'local', minHeight: 750_000, gridDegrees: null, cap: 2500, labelDistance: 4_500_000 },
  { id: 'close', minHeight: 0, gridDegrees: null, cap: 3000, labelDistance: 1_800_000 },
];

const FIRMS_LOD_HYSTERESIS = 0.1;
const FIRMS_VIEW_PAD_RATIO = 0.3;
const MAX_DRIFT_RATIO = 0.6 * FIRMS_VIEW_PAD_RATIO;

/** It wraps when it crosses the antimeridian. */
export interface ViewBounds extends Box {
  readonly wraps: boolean;
}

function rawLodIndex(height: number): number {
  return FIRMS_LEVELS.findIndex(({ minHeight }) => minHeight <= Math.max(0, height));
}

/** A level changes only once the height has passed its threshold by a tenth. `current` is -1 at first. */
export function selectLodIndex(height: number, current: number): number {
  const raw = rawLodIndex(height);
  let index = current < 0 ? raw : current;
  while (index > raw && height / FIRMS_LEVELS[index - 1]!.minHeight >= 1 + FIRMS_LOD_HYSTERESIS) index--;
  while (index < raw && height / FIRMS_LEVELS[index]!.minHeight <= 1 - FIRMS_LOD_HYSTERESIS) index++;
  return index;
}

/** The view with a margin, so that a small move needs no new drawing. Null stands for the whole globe. */
export function paddedDegreeBounds(view: Rectangle | null): ViewBounds | null {
  if (!view || view.width >= 1.85 * Math.PI) return null;
  const [padLon, padLat] = [FIRMS_VIEW_PAD_RATIO * view.width, FIRMS_VIEW_PAD_RATIO * view.height];
  const isAllRound = view.width + 2 * padLon >= 2 * Math.PI;
  const west = isAllRound ? -180 : wrapLongitude(degrees(view.west - padLon));
  const east = isAllRound ? 180 : wrapLongitude(degrees(view.east + padLon));
  return {
    west,
    east,
    south: Math.max(-90, degrees(view.south - padLat)),
    north: Math.min(90, degrees(view.north + padLat)),
    wraps: west > east,
  };
}

/** Whether a point, or a cell of that size north-east of it, touches the bounds. */
export function touchesBounds(bounds: ViewBounds | null, lat: number, lon: number, size = 0): boolean {
  if (!bounds) return true;
  if (lat + size < bounds.south || lat > bounds.north) return false;
  return bounds.wraps
    ? lon + size >= bounds.west || lon <= bounds.east
    : lon + size >= bounds.west && lon <= bounds.east;
}

export function viewChangedEnough(view: Rectangle | null, last: Rectangle | null): boolean {
  if (!view || !last) return view !== null;
  const hasZoomed = [view.width / last.width, view.height / last.height].some((ratio) => ratio > 1.3 || ratio < 0.75);
  const [now, before] = [Rectangle.center(view), Rectangle.center(last)];
  const movedEast = Math.abs(CesiumMath.negativePiToPi(now.longitude - before.longitude));
  return (
    hasZoomed ||
    movedEast > MAX_DRIFT_RATIO * last.width ||
    Math.abs(now.latitude - before.latitude) > MAX_DRIFT_RATIO * last.height
  );
}
