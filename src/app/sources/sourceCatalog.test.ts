import { expect, test } from 'vitest';
import { createSourceCatalog, SOURCE_REQUIREMENTS } from './sourceCatalog.ts';

const getSnapshot = async () => [];
const everyLayer = Object.values(SOURCE_REQUIREMENTS).flatMap(({ layers }) => layers.map((id) => ({ id, name: id })));

test('a missing client makes its layers unavailable, and nothing else', () => {
  const mapillary = {};
  const { sources, isConfigured, createAvailabilityLookup } = createSourceCatalog<{
    flights: { getSnapshot(): unknown };
    wind: { getSnapshot(): unknown };
    mapillary: object;
  }>({ wind: { getSnapshot }, mapillary });

  expect(Object.keys(sources)).toHaveLength(22);
  expect(['flights', 'wind', 'mapillary'].map(isConfigured)).toEqual([false, true, true]);
  expect(sources.mapillary).toBe(mapillary);
  expect(() => sources.flights.getSnapshot()).toThrow(
    expect.objectContaining({
      name: 'SourceUnavailableError',
      message: 'Data source not configured: flights',
      code: 'unavailable',
      retryable: false,
    }),
  );

  const own = { available: false, reason: 'No token' };
  const lookup = createAvailabilityLookup([...everyLayer, { id: 'street-level', getSourceAvailability: () => own }]);
  expect(lookup('wind')).toEqual({ available: true, source: 'wind', reason: null });
  expect(lookup('weather-lightning')).toEqual({
    available: false,
    source: 'weather',
    reason: 'weather-lightning: data source not configured',
  });
  expect([lookup('street-level'), lookup('elsewhere')]).toEqual([own, undefined]);
});

test('an incomplete client or a missing layer stops the start', () => {
  expect(() => createSourceCatalog({ traffic: { requestRoads: getSnapshot } })).toThrow(
    'Invalid catalog source: traffic',
  );
  expect(() => createSourceCatalog([])).toThrow('Catalog sources must be an object');
  const { createAvailabilityLookup } = createSourceCatalog();
  const layers = everyLayer.filter(({ id }) => id !== 'transit');
  expect(() => createAvailabilityLookup(layers)).toThrow('Missing source consumer: transit');
});

test('can be held to other requirements', () => {
  const requirements = {
    flights: { layers: ['flights'], methods: ['getSnapshot'] },
    weather: { layers: ['weather-radar'], methods: ['getSnapshot'] },
  };
  const { isConfigured, createAvailabilityLookup } = createSourceCatalog(
    { flights: { getSnapshot } },
    { requirements },
  );
  const lookup = createAvailabilityLookup([{ id: 'flights' }, { id: 'weather-radar', name: 'Radar' }]);

  expect(['flights', 'weather', 'transit'].map(isConfigured)).toEqual([true, false, true]);
  expect(lookup('weather-radar')?.reason).toBe('Radar: data source not configured');
  expect(() => createAvailabilityLookup([{ id: 'flights' }])).toThrow('Missing source consumer: weather-radar');
  expect(() => createSourceCatalog({ flights: {} }, { requirements })).toThrow('Invalid catalog source: flights');
});
