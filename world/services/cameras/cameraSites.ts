import { destinationOf } from '../../../contract/geo.ts';
import { chance } from '../../earth/noise.ts';
import { isLand } from '../../earth/water.ts';

export interface Site {
  readonly id: number;
  readonly name: string;
  readonly lat: number;
  readonly lon: number;
  /** "North" and so on. */
  readonly looks: string;
  /** Every seventh camera is out of service. */
  readonly works: boolean;
}

const ROADS = ['Main St', 'Harbour Rd', 'Mill Ave', 'Station Rd', 'Park Blvd', 'Bridge St', 'Ring Rd'];

/** Cameras on the land round a town's centre, denser towards the middle. */
export function sitesAround(lat: number, lon: number, count: number): Site[] {
  const town = Math.round(lat * 100);
  return Array.from({ length: count }, (_, index): Site => {
    const id = index + 1;
    const place = destinationOf(lat, lon, 360 * chance(id, town, 1), 150 * id * (0.6 + chance(id, town, 2)));
    return {
      id,
      name: `${ROADS[id % ROADS.length]} at Exit ${id}`,
      lat: Number(place.lat.toFixed(5)),
      lon: Number(place.lon.toFixed(5)),
      looks: ['North', 'East', 'South', 'West'][id % 4]!,
      works: id % 7 !== 0,
    };
  }).filter((site) => isLand(site.lat, site.lon));
}
