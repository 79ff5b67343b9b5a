import { ImageryLayerCollection, Rectangle, SplitDirection } from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import { acquireImageryComparison } from '../../../app/mapStacks/imageryComparison.ts';
import type { MapStackController } from '../../../app/mapStacks/mapStackController.ts';
import { navigation } from '../../../app/navigation.ts';
import { renderGovernor } from '../../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { boxBetween } from './boxTool.ts';
import { createRecentImageryLayer } from './recentImageryLayer.ts';
import { createRecentImagerySource } from './recentImagerySource.ts';
import { asksForSentinel, cmrItem, TEST_BOX, TEST_NOW } from './testing/cmrItems.ts';

const [CLOUDY, CLEAR, OLDER] = ['S30:2026-01-08', 'S30:2026-01-05', 'S30:2026-01-02'];
const LINK = { west: 50_000, south: 50_000, east: 150_000, north: 150_000 };

function setUp({ stack = 'osm', emptyDay = 'none', catalog = { isDown: false } } = {}) {
  const fetchImpl: typeof fetch = async (url) => {
    const items = [cmrItem('2026-01-08', 70), cmrItem('2026-01-05', 5), cmrItem('2026-01-02', 9)];
    if (asksForSentinel(url) && !catalog.isDown) return Response.json({ hits: 3, items });
    if (String(url).includes('granules')) return new Response(null, { status: 503 });
    return new Response('png', { headers: { 'Data-Present': String(!String(url).includes(emptyDay)) } });
  };
  const imageryLayers = new ImageryLayerCollection();
  const globe = { show: stack !== 'photoreal' };
  let generation = 0;
  let status = 'ready';
  let onSwitch = () => {};
  const map = {
    getActiveId: () => stack,
    getState: () => ({ status }),
    getSwitchGeneration: () => generation,
    getSwitchOrigin: () => 'manual',
    getImageryHostTileset: () => null,
    subscribe(listener: () => void) {
      onSwitch = listener;
    },
    acquireImageryComparison: (options: object) => acquireImageryComparison(map, options),
    async setStack(id: string) {
      generation++;
      status = 'switching';
      await Promise.resolve();
      [stack, globe.show, status] = [id, id !== 'photoreal', 'ready'];
      onSwitch();
      return null;
    },
  };
  const source = createRecentImagerySource({ fetchImpl });
  const layer = createRecentImageryLayer({ source, render: renderGovernor, navigation, now: () => TEST_NOW });
  onTestFinished(layer.destroy);
  layer.attachMapStackController(map as unknown as MapStackController);
  layer.enable({ scene: { globe }, imageryLayers } as GlobeViewer);
  return {
    layer,
    map,
    sides: () => Array.from({ length: imageryLayers.length }, (_, index) => imageryLayers.get(index).splitDirection),
    until: (expected: object) => vi.waitFor(() => expect(layer.getSnapshot()).toMatchObject(expected)),
  };
}

test('previews the best day, and the next best when that one proves empty', async () => {
  const { layer, until, sides } = setUp({ emptyDay: '2026-01-05' });
  layer.setBox(TEST_BOX);
  await until({ shown: { a: OLDER }, hiddenCount: 1, auto: { reason: 'clear' } });
  expect(layer.getStats().count).toBe(2); // as in the panel
  expect(layer.setAssignment('a', CLEAR)).toBe(false);

  layer.focus(0);
  expect(layer.getSnapshot()).toMatchObject({ shown: { a: OLDER }, preview: { pending: CLOUDY } });
  await until({ shown: { a: CLOUDY }, auto: null });
  layer.disable();
  expect([sides(), layer.diagnostics().thumbnails.tracked]).toEqual([[], 0]);
});

test('a link brings back two days and its split; the next swipe starts in the middle', async () => {
  const { layer, until, sides } = setUp();
  const params = { ...LINK, a: CLEAR, b: 'VIIRS:2026-01-09', mode: 2, split: 30, viirs: true };
  layer.setParams(params);
  await until({ comparison: { active: true } });
  expect(layer.getParams()).toEqual(params);
  expect(sides()).toEqual([SplitDirection.LEFT, SplitDirection.RIGHT]);
  layer.swapSides();
  expect(sides()).toEqual([SplitDirection.RIGHT, SplitDirection.LEFT]);

  layer.setMode('basemap');
  expect([sides(), layer.getParams().split]).toEqual([[SplitDirection.LEFT], 50]);
});

test('drops a pin that the search does not know, but keeps one whose product failed', async () => {
  const { layer, until } = setUp();
  layer.setParams({ ...LINK, a: 'S30:2025-06-01', b: 'L30:2026-01-04', mode: 2 });
  await until({ searching: false, notes: ['HLS L30 catalog unavailable · HTTP 503 from CMR'] });
  expect(layer.getParams()).toMatchObject({ a: null, b: 'L30:2026-01-04' });
  expect(layer.getStats().error).toBe('Imagery catalog unavailable · HTTP 503 from CMR');
});

test('an outage of the catalog is told as one, and the same box tries again', async () => {
  const catalog = { isDown: true };
  const { layer, until } = setUp({ catalog });
  layer.setBox(TEST_BOX);
  await until({ searching: false, error: 'Imagery catalog unavailable · HTTP 503 from CMR' });
  catalog.isDown = false;
  layer.setBox(TEST_BOX);
  await until({ shown: { a: CLEAR }, error: null });
});

test.each([
  { view: Rectangle.MAX_VALUE, boxError: 'View is 40,075 km wide · limit 1,000 km', zoomToFit: true },
  {
    view: Rectangle.fromDegrees(170, -1, -170, 1),
    boxError: 'View is 2,226 km wide · limit 1,000 km',
    zoomToFit: true,
  },
  { view: Rectangle.fromDegrees(179, -1, -179, 1), boxError: 'Select one side of the dateline', zoomToFit: false },
])('a view is refused with "$boxError"', ({ view, ...expected }) => {
  const { layer } = setUp();
  const camera = { computeViewRectangle: () => view, pickEllipsoid() {} };
  layer.useCurrentView({ camera, canvas: {} } as unknown as GlobeViewer);
  expect(layer.getSnapshot()).toMatchObject(expected);
});

test.each([
  { chosen: null, after: 'photoreal' },
  { chosen: 'photoreal', after: 'photoreal' },
  { chosen: 'osm', after: 'osm' },
])('borrows the flat map, and after the choice of $chosen leaves $after', async ({ chosen, after }) => {
  const { layer, map, until } = setUp({ stack: 'photoreal' });
  layer.setBox(TEST_BOX);
  await until({ borrowedEsri: true, error: null });
  if (chosen) await map.setStack(chosen);
  if (chosen === 'photoreal') await until({ borrowedEsri: true, notice: expect.stringContaining('stays on Esri') });
  layer.clear();
  await vi.waitFor(() => expect(layer.diagnostics().releasing).toBe(false));
  expect(map.getActiveId()).toBe(after);
});

test('a map that is on its way when imagery appears stays afterwards', async () => {
  const { layer, map, until } = setUp({ stack: 'photoreal' });
  layer.setBox(TEST_BOX);
  await until({ borrowedEsri: true });
  layer.setParams({ hls: false });
  await vi.waitFor(() => expect(map.getActiveId()).toBe('photoreal'));
  void map.setStack('osm');
  layer.setParams({ hls: true });
  expect(layer.setAssignment('a', CLEAR)).toBe(true);
  await until({ shown: { a: CLEAR }, error: null });
  layer.clear();
  await vi.waitFor(() => expect(layer.diagnostics().releasing).toBe(false));
  expect(map.getActiveId()).toBe('osm');
});

test('waits for another comparison to end, and then borrows the map', async () => {
  const { layer, map, until } = setUp({ stack: 'photoreal' });
  const other = map.acquireImageryComparison({ owner: 'flood', switchPolicy: 'esri' });
  layer.setBox(TEST_BOX);
  await until({ error: 'Comparison in use by another scene' });
  await other.release();
  await until({ borrowedEsri: true, error: null });
  layer.clear();
  await vi.waitFor(() => expect(map.getActiveId()).toBe('photoreal'));
});

test('offers to zoom in on a box that is too large, but not on one across the date line', () => {
  const { layer } = setUp();
  layer.setBox(boxBetween({ lon: 20, lat: 0 }, { lon: 0, lat: 1 }));
  expect(layer.getSnapshot().zoomToFit).toBe(true);
  layer.setBox(boxBetween({ lon: -179, lat: 0 }, { lon: 179, lat: 1 }));
  expect(layer.getSnapshot()).toMatchObject({ zoomToFit: false, boxError: 'Select one side of the dateline' });
});
