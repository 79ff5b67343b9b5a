/** Drives with a camera along the streets of towns. Each runs four blocks to the east or to the south. */

import { bearingDeg } from '../../contract/geo.ts';
import { type TileId, xOfLongitude, yOfLatitude } from './mercator.ts';
import { chance } from './noise.ts';
import { townDensityNear } from './places.ts';
import { streetNetAround } from './town.ts';

/** Blocks round the equator. */
const BLOCKS = 2 ** 16;
const BLOCKS_PER_DRIVE = 4;
export const PHOTOS_PER_DRIVE = 80;
const NEWEST_MS = Date.UTC(2026, 5, 1);
const YEAR_MS = 365 * 86_400_000;
const net = streetNetAround({ lat: 0, lon: 0 });

/** A drive's number tells where it starts and which way it runs; a photograph's number adds two digits. */
export function photoAt(id: number) {
  const [drive, index] = [Math.floor(id / 100), id % 100];
  const [column, row, isEastward] = [Math.floor(drive / 2 / BLOCKS), Math.floor(drive / 2) % BLOCKS, drive % 2 === 1];
  const spotOf = (step: number) => {
    const blocks = (step * BLOCKS_PER_DRIVE) / (PHOTOS_PER_DRIVE - 1);
    return net.spotAt(column - net.column + (isEastward ? blocks : 0), row - net.row + (isEastward ? 0 : blocks));
  };
  const [here, next] = [spotOf(index), spotOf(index + 1)];
  return {
    ...here,
    id,
    drive,
    bearing: bearingDeg(here.lat, here.lon, next.lat, next.lon),
    capturedAt: Math.round(NEWEST_MS - 8 * YEAR_MS * chance(column, row, 911) ** 2) + index * 2000,
    isPano: chance(column, row, 912) < 0.3,
  };
}

export type StreetPhoto = ReturnType<typeof photoAt>;

export const photosOf = (drive: number) =>
  Array.from({ length: PHOTOS_PER_DRIVE }, (_, index) => photoAt(drive * 100 + index));

/** The drives that touch a tile, and a few that pass by. */
export function drivesNear(tile: TileId): number[] {
  const size = BLOCKS / 2 ** tile.z;
  const densityAt = townDensityNear(tile);
  const drives: number[] = [];
  for (let column = tile.x * size - BLOCKS_PER_DRIVE - 2; column <= (tile.x + 1) * size + 2; column++) {
    for (let row = tile.y * size - BLOCKS_PER_DRIVE - 2; row <= (tile.y + 1) * size + 2; row++) {
      const start = (column * BLOCKS + row) * 2;
      const startsSouth = row % BLOCKS_PER_DRIVE === 0 && chance(column, row, 913) < 0.8;
      const startsEast = column % BLOCKS_PER_DRIVE === 0 && chance(column, row, 914) < 0.8;
      if (column < 0 || !(startsSouth || startsEast) || densityAt(column / BLOCKS, row / BLOCKS) < 0.15) continue;
      drives.push(...(startsSouth ? [start] : []), ...(startsEast ? [start + 1] : []));
    }
  }
  return drives;
}

export function photosAround(lat: number, lon: number): StreetPhoto[] {
  const [x, y] = [xOfLongitude(lon), yOfLatitude(lat)].map((share) => Math.floor(share * BLOCKS));
  return drivesNear({ z: 16, x: x!, y: y! }).flatMap(photosOf);
}
