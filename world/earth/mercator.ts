/**
 * Places on the simulated Earth are given in the square of the web-mercator map: x from 0 at 180° W eastwards,
 * y from 0 at 85.05° N southwards, both to 1. Halving it again and again gives the tiles.
 */
export interface TileId {
  readonly z: number;
  readonly x: number;
  readonly y: number;
}

const EQUATOR_M = 40_075_016.686;

export const xOfLongitude = (lon: number) => lon / 360 + 0.5;
export const longitudeOfX = (x: number) => (x - 0.5) * 360;

export function yOfLatitude(lat: number): number {
  const sine = Math.sin((Math.max(-89.99, Math.min(89.99, lat)) * Math.PI) / 180);
  return 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI);
}

export const latitudeOfY = (y: number) => (Math.atan(Math.sinh(Math.PI * (1 - 2 * y))) * 180) / Math.PI;

/** How many metres on the ground the whole map's width is at this height of the map. */
export const metresPerWorld = (y: number) => EQUATOR_M / Math.cosh(Math.PI * (1 - 2 * y));
