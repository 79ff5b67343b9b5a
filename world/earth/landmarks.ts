/*
 * Lists a fixed set of findable things, built anew on each call from the airports and the 1,200
 * greatest towns. A town's rank in that list decides its ids, its bearings and whether its
 * datacenter has a name, so a change in the order of towns changes them all.
 */
import { allAirports } from './air/airports.ts';
import { aerodromeOf, type MapElement } from './mapElements.ts';
import { allPlaces } from './places.ts';
import { spotAt } from './sphere.ts';

/** What a query over the whole Earth can find: air bases, and a datacenter and a dam near each large town. */
export function landmarks(): MapElement[] {
  const nearTowns = allPlaces()
    .slice(0, 1_200)
    .flatMap((town, rank): MapElement[] => {
      // Turning by 47 degrees for each rank keeps the sites from lying in the same direction from
      // every town; the dam lies opposite the datacenter.
      const spot = (course: number, distanceM: number) => spotAt(town, course + rank * 47, distanceM);
      const datacenter = {
        telecom: 'data_center',
        operator: 'Northwind Hosting',
        ...(rank % 4 > 0 && { name: `${town.name} DC1` }),
      };
      const dam = { waterway: 'dam', name: `${town.name} Dam`, wikidata: `Q${rank}`, river: `${town.name} River` };
      return [
        { type: 'node', id: 1 + rank, tags: datacenter, points: [spot(0, 2_500)] },
        { type: 'way', id: 5_001 + rank, tags: dam, points: [spot(180, 14_000), spot(181, 14_000)] },
      ];
    });
  return [
    ...allAirports()
      .filter(({ kind }) => kind === 'base')
      .map(aerodromeOf),
    ...nearTowns,
  ];
}
