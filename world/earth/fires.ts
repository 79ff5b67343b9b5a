import { chance } from './noise.ts';
import type { Spot } from './sphere.ts';
import { isLand } from './water.ts';

export interface Fire extends Spot {
  readonly radiusM: number;
}

/** The large fires of the United States, which also have a name and a mapped outline. */
export const NAMED_FIRES = [
  { name: 'Cedar Gap', state: 'CA', county: 'Tulare', lat: 36.2, lon: -118.6, radiusM: 9000, containedPct: 35 },
  { name: 'Bell Creek', state: 'OR', county: 'Grant', lat: 44.4, lon: -119.2, radiusM: 6000, containedPct: null },
  { name: 'Dry Mesa', state: 'AZ', county: 'Gila', lat: 33.9, lon: -110.9, radiusM: 4000, containedPct: 80 },
  { name: 'Heron Bay', state: 'GA', county: 'Clinch', lat: 30.9, lon: -82.7, radiusM: 2500, containedPct: 100 },
] as const;

/** Where fires are common: middle, reach in degrees, and how many burn. */
const FIRE_COUNTRY = [
  [-11, 24, 13, 420],
  [8, 15, 16, 260],
  [-11, -54, 12, 300],
  [-16, 133, 10, 140],
  [19, 100, 8, 150],
  [61, 118, 14, 110],
  [55, -112, 11, 80],
  [40, -116, 7, 50],
  [39, 15, 10, 50],
] as const;

/** Everything that burns on a day, counted from 1970. */
export function firesOn(day: number): Fire[] {
  const scattered = FIRE_COUNTRY.flatMap(([lat, lon, reach, count], region) =>
    Array.from({ length: count }, (_, index) => {
      // A fire burns for a week, and they don't all end together.
      const luck = (salt: number) => chance(region * 1000 + index, Math.floor((day + index) / 7), salt);
      const [north, east] = [luck(1) + luck(2) - 1, luck(3) + luck(4) - 1];
      return { lat: lat + reach * north, lon: lon + 1.6 * reach * east, radiusM: 400 + 7000 * luck(5) ** 4 };
    }),
  );
  return [...NAMED_FIRES, ...scattered.filter(({ lat, lon }) => isLand(lat, lon))];
}
