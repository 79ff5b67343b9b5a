/*
 * Holds hand-drawn outlines as short strings and turns them into closed rings when the module
 * loads. The three lists can call area above its definition because function declarations are
 * hoisted. Their rings are coarse, with four to ten corners before closing.
 */
import type { LonLat } from '../../contract/geo.ts';

/** A few ranges, islands, seas and neighbourhoods, roughly where the real ones lie. */
export interface NamedArea {
  readonly name: string;
  readonly kind: string;
  /** Closed. */
  readonly ring: readonly LonLat[];
}

export const REGIONS = [
  area('ALPS', 'Range/mtn', '5.5,44 7.5,44 7.5,45.5 13.5,46 16,47 15.5,47.9 9,47.4 5.5,45.8'),
  area('HIMALAYAS', 'Range/mtn', '73.5,34 80,28.8 88,26.9 95.5,28 95,29.6 86,28.9 80,31.5 75,35.5'),
  area('ROCKY MOUNTAINS', 'Range/mtn', '-108,35.5 -104.8,35.5 -105,43 -114,51 -124,59 -127,58 -116,46'),
  area('ANDES', 'Range/mtn', '-74,-50 -71,-50 -64,-18 -75,-6 -72,7 -77,7 -80,-5 -71,-18'),
  area('SAHARA', 'Desert', '-15,18 32,16 32,30 -8,30'),
  area('SICILY', 'Island', '12.4,37.6 15.1,36.65 15.65,38.3 12.7,38.2'),
];

export const SEAS = [
  area('North Sea', 'sea', '1.5,51.5 8,53.8 7,58 3,61 -2,58'),
  area('Mediterranean Sea', 'sea', '-1,36 11,37.3 19,31 34,32 34,36 16,38 8,43.5'),
  area('Black Sea', 'sea', '27.5,42.5 29,41.2 31.3,41.1 38.3,40.9 41.8,41.5 41,43 37.5,45 33.4,44.4 31,46.6 28.7,44.2'),
  area('Caribbean Sea', 'sea', '-87,17 -81,9.5 -62,11 -62,17.5 -84,21'),
  area('NORTH ATLANTIC OCEAN', 'ocean', '-45,0 -10,0 -19,15 -11,58 -50,58 -74,33'),
];

export const NEIGHBOURHOODS = [
  area('Mission', '', '-122.426,37.748 -122.405,37.749 -122.407,37.769 -122.427,37.77'),
  area('Golden Gate Park', '', '-122.511,37.764 -122.453,37.766 -122.454,37.775 -122.511,37.771'),
  area('Financial District/South Beach', '', '-122.392,37.778 -122.387,37.79 -122.396,37.8 -122.406,37.795'),
];

/**
 * Corners are longitude before latitude, split by a comma, with exactly one space between corners;
 * a second space would yield a bogus corner [0]. '1.5,51.5 8,53.8' starts the ring with [1.5,
 * 51.5] and [8, 53.8]. The first corner is added again at the end, so five corners make six
 * points.
 */
function area(name: string, kind: string, corners: string): NamedArea {
  const ring = corners.split(' ').map((corner) => corner.split(',').map(Number) as [number, number]);
  return { name, kind, ring: [...ring, ring[0]!] };
}
