import { bench, describe } from 'vitest';
import countries from '../../../packs/countries.json?raw';
import states from '../../../packs/states_provinces.json?raw';
import { createBoundaryPacks } from './boundaryPacks.ts';

// What the page's thread does once, when a pack is first needed.
describe('the first state by name', () => {
  bench('floor: parsing the pack', () => void JSON.parse(states));
  bench(
    'lookup',
    async () => void (await createBoundaryPacks(async () => JSON.parse(states)).lookupBoundaryByName('Bavaria')),
  );
});

describe('the first country by point', () => {
  bench('floor: parsing the pack', () => void JSON.parse(countries));
  bench(
    'lookup',
    async () => void (await createBoundaryPacks(async () => JSON.parse(countries)).countryAt({ lat: 50, lon: 30 })),
  );
});
