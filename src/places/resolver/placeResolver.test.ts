import { beforeEach, expect, test, vi } from 'vitest';
import { toAreaFeatures } from '../../app/serverClient/areaFeatures.ts';
import { featureSourceUnavailable } from '../../app/serverClient/featureOutcome.ts';
import type { FeatureQueries } from '../../app/serverClient/featureQueries.ts';
import { searchFinding, square, testFeatures, testPacks, testViewer } from '../testing/testPlaces.ts';
import type { TargetRequest } from './annotationTarget.ts';
import { selectFootprint } from './footprints.ts';
import { createPlaceResolver } from './placeResolver.ts';

const packs = testPacks();
beforeEach(() => void vi.spyOn(console, 'info').mockImplementation(() => {}));

function resolverOver(features: Partial<FeatureQueries> = {}) {
  const resolver = createPlaceResolver({ featureSource: testFeatures(features), packs });
  return (request: Partial<TargetRequest>) =>
    resolver.resolveAnnotationTarget({ viewer: testViewer(0, 0, 1_000).viewer, ...request });
}

test('outlines a county from the packs without any geocoder; null coordinates are absent', async () => {
  const resolve = resolverOver();
  const county = await resolve({ target: 'Travis County', latitude: null, longitude: null, footprint: true });
  expect(county).toMatchObject({ source: 'bundled', label: 'Travis County', lat: expect.closeTo(30.3, 0) });
  expect(county!.ring!.at(-1)).toEqual(county!.ring![0]);
  expect(await resolve({ latitude: '', longitude: null })).toBeNull();
  expect(await resolve({ latitude: '1.5', longitude: 0 })).toMatchObject({ source: 'coordinate', lat: 1.5 });
});

test('a far answer gives way to a place near the view, and is refused unless it may be far', async () => {
  const resolve = resolverOver();
  const far = { target: 'Old Mill', placeSearch: searchFinding({ lat: 3 }) };
  expect(await resolve(far)).toBeNull();
  expect(await resolve({ ...far, viewer: testViewer(0, 0, 20_000).viewer })).toMatchObject({ source: 'geocode' });
  expect(await resolve({ ...far, target: 'the state of Mill' })).toMatchObject({ source: 'geocode' });
  const textSearch = vi.fn().mockResolvedValue([{ latitude: 0.01, longitude: 0, name: 'The Old Mill' }]);
  expect(await resolve({ ...far, placeSearch: searchFinding({ lat: 3 }, { textSearch }) })).toMatchObject({
    source: 'places',
    label: 'The Old Mill',
  });
});

test('a geocoded monument snaps to the mapped one near the view', async () => {
  const statue = toAreaFeatures([{ type: 'node', id: 1, lat: 0.01, lon: 0, tags: { name: 'Fox Statue' } }]);
  const resolve = resolverOver({ getMonuments: async () => statue });
  expect(await resolve({ target: 'the fox statue', placeSearch: searchFinding({ lat: 30 }) })).toMatchObject({
    source: 'osm-local',
    lat: 0.01,
  });
});

test('a deferred outline passes setbacks on, caches none of them, and keeps the hit', async () => {
  const limited = { rateLimited: true, retryAfterMs: 5 };
  const getFootprints = vi.fn().mockResolvedValueOnce(null).mockResolvedValueOnce(limited);
  getFootprints.mockResolvedValueOnce([square(30, { building: 'yes' })]);
  const request = { target: 'Hall', placeSearch: searchFinding({}), footprint: true };
  const { resolveOutline } = (await resolverOver({ getFootprints })({ ...request, deferFootprint: true }))!;
  expect([await resolveOutline!(), await resolveOutline!()]).toEqual([{ failed: true }, limited]);
  for (const _ of [1, 2])
    expect(await resolveOutline!()).toMatchObject({ footprintKind: 'building', buildingHeight: expect.closeTo(18) });
  const unavailable = resolverOver({ getFootprints: async () => featureSourceUnavailable() });
  expect(await unavailable(request)).toMatchObject({ ring: null, outlineUnavailable: true });
});

test('each scope finds its kind of outline', async () => {
  const areas = toAreaFeatures([1, 2].map((id) => ({ type: 'area', id, tags: { name: 'Elm', admin_level: '8' } })));
  const road = toAreaFeatures([
    {
      type: 'way',
      id: 3,
      tags: { name: 'Elm Road' },
      geometry: [
        { lat: 0, lon: 0 },
        { lat: 0, lon: 0.01 },
      ],
    },
  ]);
  const resolve = resolverOver({
    getAdministrativeAreas: async () => areas,
    getAreaGeometry: async (id) => [square(id === 1 ? 100_000 : 10_000, {})],
    getStreetAreas: async () => null,
    getStreetLines: async () => road,
    getFootprints: async () => [square(30, { building: 'yes' })],
    getEnclosingAreas: async () => [square(900, { name: 'Town' }), square(400, { name: 'Green' })],
  });
  const northM = async (target: string, type: string, more?: Partial<TargetRequest>) => {
    const found = await resolve({
      target,
      footprint: true,
      placeSearch: searchFinding({ name: 'Elm', types: [type] }),
      ...more,
    });
    return found?.ring && Math.round(Math.max(...found.ring.map(([, lat]) => lat)) * 111_320);
  };
  expect(await northM('Elm', 'locality')).toBe(5_000); // the first area is too large for a city
  expect(await northM('Elm', 'route')).toBe(11);
  expect(await northM('Elm campus', 'premise')).toBe(200);
  expect(await northM('Elm', 'premise', { intent: 'around_the_thing' })).toBe(400);
  expect(await northM('Elm', 'neighborhood')).toBeNull(); // only a building is left
});

test('each mode refuses what is too large or too small for it', () => {
  const park = (sideM: number) => [square(sideM, { name: 'Elm Park' })];
  const fits = (sideM: number, mode: 'point' | 'strict') =>
    selectFootprint(park(sideM), 0, 0, 'Elm Park', mode) !== null;
  expect([fits(200, 'point'), fits(270, 'point'), fits(450, 'strict'), fits(600, 'strict')]).toEqual([
    true,
    false,
    false,
    true,
  ]);
});
