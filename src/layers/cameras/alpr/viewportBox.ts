import { Cartesian3, Cartographic } from '@cesium/engine';
import { degrees } from '../../../../contract/geo.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { pickViewMiddle } from '../../../engine/viewMiddle.ts';
import { ALPR_BOX_SNAP_DEG, ALPR_MAX_VIEW_DEG } from './alprSource.ts';

const MIN_REACH_M = 1000;
const METRES_PER_DEGREE = 111_000;

/** The area round the middle of the view. Null when it is larger than a city, or passes a pole or the antimeridian. */
export function viewportBox({ camera, scene }: GlobeViewer): Bounds | null {
  const centre = pickViewMiddle(scene);
  if (!centre) return null;
  const { latitude, longitude } = Cartographic.fromCartesian(centre);
  const halfHeight = Math.max(MIN_REACH_M, 2 * Cartesian3.distance(camera.positionWC, centre)) / METRES_PER_DEGREE;
  const halfWidth = halfHeight / Math.cos(latitude);
  const [lat, lon] = [degrees(latitude), degrees(longitude)];
  const fits =
    2 * halfWidth <= ALPR_MAX_VIEW_DEG && Math.abs(lat) + halfHeight <= 90 && Math.abs(lon) + halfWidth <= 180;
  return fits
    ? { south: lat - halfHeight, west: lon - halfWidth, north: lat + halfHeight, east: lon + halfWidth }
    : null;
}

/** Outwards to a grid, so that small moves ask for the same box. */
export function snapAlprBox({ south, west, north, east }: Bounds): Bounds {
  const down = (value: number) => Math.floor(value / ALPR_BOX_SNAP_DEG) * ALPR_BOX_SNAP_DEG;
  return {
    south: Math.max(-90, down(south)),
    west: Math.max(-180, down(west)),
    north: Math.min(90, -down(-north)),
    east: Math.min(180, -down(-east)),
  };
}

export function alprBoxContains(outer: Bounds | null | undefined, inner: Bounds): boolean {
  if (!outer) return false;
  return (
    outer.south <= inner.south && outer.west <= inner.west && outer.north >= inner.north && outer.east >= inner.east
  );
}
