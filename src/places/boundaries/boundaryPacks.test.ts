import { expect, test, vi } from 'vitest';
import { singleFlight } from '../../lib/singleFlight.ts';
import { testPacks } from '../testing/testPlaces.ts';

const packs = testPacks();
const ATLANTA = { lat: 33.7, lon: -84.4 };

test.each([
  ['Georgia', null, null],
  ['Georgia', ATLANTA, 'state US-GA'],
  ['Georgia', { lat: 41.7, lon: 44.8 }, 'country GEO'],
  ['Mexico', ATLANTA, 'country MEX'],
  ['Mexico', null, 'country MEX'],
  ['State of Mexico', ATLANTA, 'state MX-MEX'],
  ['Luxembourg', ATLANTA, 'country LUX'],
  ['Washington', null, 'state US-WA'],
  ['New York State', null, 'state US-NY'],
  ['Texas State', null, null],
  ['Bavaria', ATLANTA, 'state DE-BY'],
  ['the state of São Paulo', null, 'state BR-SP'],
  ['USA', null, 'country USA'],
  ['TX', null, 'state US-TX'],
  ['tx', null, null],
  ['NY', null, null],
  ['Central', null, null],
  ['Orange County, California, USA', ATLANTA, 'county 06059'],
  ['Washington County OR', null, 'county 41067'],
  ['Orange County, France', null, null],
  ['Carson City', null, 'county 32510'],
])('%s near %j is %s', async (text, near, expected) => {
  const boundary = await packs.lookupBoundaryByName(text, { near });
  expect(boundary && `${boundary.kind} ${boundary.id}`).toBe(expected);
});

test('finds units by a point inside them', async () => {
  expect((await packs.boundaryContainingPoint(['Fulton'], 33.75, -84.39, 'county'))?.name).toBe('Fulton County');
  expect(await packs.boundaryContainingPoint(['Georgia'], 33.7, -84.4, 'country')).toBeNull();
  const points = [
    [28.6, 77.2],
    [50.45, 30.5],
    [-29.5, 28],
    [30, -40],
  ] as const;
  const found = await Promise.all(points.map(([lat, lon]) => packs.countryAt({ lat, lon })));
  expect(found.map((country) => country?.name)).toEqual(['India', 'Ukraine', 'Lesotho', undefined]);
});

test('finds regions by their everyday names, and neighbourhoods by all their words', async () => {
  const ring = (west: number, south: number, size: number) => [
    [west, south],
    [west + size, south],
    [west, south + size],
  ];
  const region = (size: number, west: number) => ({
    name: 'Rocky Mts',
    featurecla: 'Range/mtn',
    polygons: [ring(west, 0, size)],
  });
  const quarter = (name: string) => ({
    properties: { name },
    geometry: { type: 'Polygon', coordinates: [ring(-122.5, 37.7, 0.1)] },
  });
  const own = testPacks({
    regions: { features: [region(1, 0), region(5, 20)] },
    marine: {},
    'san-francisco': { features: ['Glen Park', 'Golden Gate Park'].map(quarter) },
  });
  expect((await own.lookupNaturalRegion('The Rockies'))?.polygons[0]?.[0]).toEqual([20, 0]);
  expect((await own.naturalRegionRingAt('Rocky Mountains', 0.2, 0.2))?.ring[0]).toEqual([0, 0]);
  expect((await own.neighbourhoodRingAt(37.72, -122.48, 'golden gate park, SF'))?.name).toBe('Golden Gate Park');
  expect(await own.neighbourhoodRingAt(37.72, -122.48, 'Park')).toBeNull();
});

test('a missing pack is asked for again after a cool-down that doubles', async () => {
  let time = 0;
  const loader = vi.fn<() => Promise<string>>().mockRejectedValue(new Error('HTTP 404'));
  const load = singleFlight(loader, { now: () => time });
  for (time of [0, 4_999, 5_000, 14_999]) await expect(load()).rejects.toThrow('404');
  expect(loader).toHaveBeenCalledTimes(2);
  loader.mockResolvedValue('pack');
  for (time of [15_000, 1e9]) expect(await Promise.all([load(), load()])).toEqual(['pack', 'pack']);
  expect(loader).toHaveBeenCalledTimes(3);
});
