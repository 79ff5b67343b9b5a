import type { Box } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';
import { boundsKey } from './weatherSource.ts';

const MIN_WIDTH_DEG = 6;

/**
 * The box for which a sharper image is worth loading: twice as wide as the view, on a grid of half degrees. While the
 * view moves only a little, `previous` itself is returned.
 */
export function chooseDetailWindow(view: Box | null, extent: Box, previous: Box | null): Box | null {
  if (!view) return null;
  const crosses = view.east < view.west;
  const viewWidth = view.east - view.west + (crosses ? 360 : 0);
  const lon = view.west + viewWidth / 2 - (view.west + viewWidth / 2 > 180 ? 360 : 0);
  const lat = (view.south + view.north) / 2;
  const wantedWidth = Math.max(MIN_WIDTH_DEG, 2 * viewWidth);

  if (previous) {
    const [width, height] = [previous.east - previous.west, previous.north - previous.south];
    const isNear =
      Math.abs(lon - previous.west - width / 2) <= width / 4 &&
      Math.abs(lat - previous.south - height / 2) <= height / 4;
    if (isNear && Math.abs(wantedWidth - width) <= width / 2) return previous;
  }

  const [reachesWest, reachesEast] = [view.west < extent.east, view.east > extent.west];
  const overlaps =
    (crosses ? reachesWest || reachesEast : reachesWest && reachesEast) &&
    view.south < extent.north &&
    view.north > extent.south;
  const width = Math.ceil(wantedWidth - 1e-9);
  const height = width / 2;
  const [minWest, maxWest] = [toGrid(extent.west, Math.ceil), toGrid(extent.east, Math.floor) - width];
  const [minSouth, maxSouth] = [toGrid(extent.south, Math.ceil), toGrid(extent.north, Math.floor) - height];
  if (!overlaps || width >= (extent.east - extent.west) / 2 || maxWest < minWest || maxSouth < minSouth) return null;

  const west = clamp(toGrid(lon - width / 2, Math.round), minWest, maxWest);
  const south = clamp(toGrid(lat - height / 2, Math.round), minSouth, maxSouth);
  const box = { west, south, east: west + width, north: south + height };
  return previous && boundsKey(previous) === boundsKey(box) ? previous : box;
}

/** Where the box lies in the extent, from 0 to 1 eastwards and northwards. */
export function windowWithin(box: Box, { west, south, east, north }: Box): Box {
  const across = (lon: number) => (lon - west) / (east - west);
  const up = (lat: number) => (lat - south) / (north - south);
  return { west: across(box.west), south: up(box.south), east: across(box.east), north: up(box.north) };
}

const toGrid = (degrees: number, round: (value: number) => number) => round(2 * degrees) / 2;
