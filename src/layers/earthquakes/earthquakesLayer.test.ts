import { DataSourceCollection } from '@cesium/engine';
import { expect, test } from 'vitest';
import { createTestOverlay, createTestServices } from '../../catalog/testing/testServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createEarthquakeSource } from './earthquakeSource.ts';
import { createEarthquakesLayer } from './earthquakesLayer.ts';

const TIME = Date.now() - 2 * 3_600_000;
const quake = (id: string | null, mag: number | null, coordinates: unknown[] = [142, 38, 10]) => ({
  id,
  geometry: { type: 'Point', coordinates },
  properties: { mag, place: ' Honshu ', time: TIME },
});

function setUp(...answers: Response[]) {
  const viewer = { dataSources: new DataSourceCollection(), isDestroyed: () => false } as GlobeViewer;
  const { overlay, entriesOf } = createTestOverlay();
  const source = createEarthquakeSource({ fetchImpl: async () => answers.shift()! });
  const layer = createEarthquakesLayer({ ...createTestServices({ overlay }), source });
  layer.enable(viewer);
  return {
    layer,
    viewer,
    update: () => layer.update(viewer, { signal: null }),
    labels: () =>
      entriesOf('earthquakes').map(({ id, title, details, accent }) => `${id} ${title} ${accent} ${details}`),
  };
}

test('a weak, bad or repeated feature costs only itself', async () => {
  const features = [
    quake('a', 6, [142, 38, 70]),
    quake('weak', 2.4),
    quake('unmeasured', null),
    quake('absurd', 11),
    quake(null, 2.5, [-179, -20, null]),
    quake('nowhere', 5, [200, 0]),
    quake('a', 7),
    null,
    quake('deep', 4, [0, 0, 300]),
  ];
  const { layer, update, labels } = setUp(Response.json({ features }));
  await update();
  expect(labels()).toEqual([
    'a M 6.0 rgb(255,165,0) 70 km deep · 2h ago',
    'event-5 M 2.5 rgb(255,0,0) 2h ago',
    'deep M 4.0 rgb(255,255,0) 300 km deep · 2h ago',
  ]);
  expect(layer.getAnalystRecords(2)[1]).toEqual({
    id: 'QUAKE-0001',
    lat: -20,
    lon: -179,
    magnitude: 2.5,
    depthKm: null,
    timeMs: TIME,
    place: 'Honshu',
  });
});

test('a failure keeps the picture and says why; switching off takes it away', async () => {
  const { layer, viewer, update, labels } = setUp(Response.json({ features: [quake('a', 5)] }), Response.json({}));
  await update();
  // False would switch the layer off, if this were its first answer.
  expect(await update()).not.toBe(false);
  expect(layer.getStats()).toMatchObject({ count: 1, error: 'Malformed USGS response' });
  expect(viewer.dataSources.get(0).entities.getById('earthquake:a')!.ellipse!.semiMajorAxis!.getValue()).toBe(32_000);

  layer.disable();
  await expect.poll(() => viewer.dataSources.length).toBe(0);
  await update();
  expect([labels(), layer.getAnalystRecords(9)]).toEqual([[], []]);
});
