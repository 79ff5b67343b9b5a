import { Cartographic } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import { searchFinding, testPacks, testViewer } from '../testing/testPlaces.ts';
import { pickSummaryProperties } from './entitySummary.ts';
import { buildBasemapContext, getViewLabels } from './viewContext.ts';

const packs = testPacks();

test.each([
  [28.6, 77.2, 2e6, 'Regional basemap view over India'],
  [30, -40, 2e5, 'Metro basemap view centered near 30.00, -40.00'],
  [28.6, 77.2, 15e6, 'Global Earth view'],
])('without a key, %d, %d from %d m is "%s"', async (lat, lon, heightM, expected) => {
  await packs.countryAt({ lat, lon }); // loading must not count against the time limit
  const context = await buildBasemapContext(
    testViewer(lat, lon, heightM).viewer,
    Cartographic.fromDegrees(lon, lat),
    searchFinding(null),
    packs,
  );
  expect(context.place?.formattedAddress).toBe(expected);
});

test('a slow lookup is asked once, missing from the first answer and part of the next', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const record = { formattedAddress: 'Viru 1', locality: 'Tallinn', labels: [], streetLabels: ['Viru'] };
  const reverseGeocode = vi.fn().mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 2_000, record)));
  const search = searchFinding(null, { reverseGeocode, nearby: () => Promise.reject(new Error('down')) });
  const { viewer } = testViewer(59.437, 24.745, 3_000);
  const first = Promise.all([getViewLabels(viewer, search), getViewLabels(viewer, search)]);
  await vi.advanceTimersByTimeAsync(2_000);
  expect((await first)[0].placeLabels).toEqual([]);
  expect(await getViewLabels(viewer, search, { cachedOnly: true })).toEqual({
    placeLabels: ['Viru 1', 'Tallinn'],
    streetLabels: ['Viru'],
    nearbyPlaceLabels: [],
  });
  expect(reverseGeocode).toHaveBeenCalledTimes(1);
});

test('a summary has the telling properties first, short, and without empty ones', () => {
  const summary = pickSummaryProperties({
    note: 'x'.repeat(200),
    owner: 'null',
    list: [],
    name: 'A',
    tags: { name: 'B' },
  });
  expect(Object.entries(summary)).toEqual([
    ['name', 'B'],
    ['note', `${'x'.repeat(177)}...`],
  ]);
});
