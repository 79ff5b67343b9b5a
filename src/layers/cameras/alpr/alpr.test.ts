import { afterEach, expect, test, vi } from 'vitest';
import { encodeTestTile } from '../../../app/vectorTiles/testing/testTile.ts';
import type { Bounds } from '../../../app/vectorTiles/tileMaths.ts';
import { AlprQuery } from './alprQuery.ts';
import { type AlprSource, createAlprSource } from './alprSource.ts';

afterEach(() => vi.useRealTimers());

const around = (lat: number, lon: number, half = 0.01) => ({
  ...{ south: lat - half, west: lon - half, north: lat + half, east: lon + half },
});
const AUSTIN = around(30.27, -97.74);
const LISBON = around(38.7, -9.1);

/** Every tile holds one point for each set of properties. */
function sourceOf(...cameras: Record<string, string | number>[]) {
  const tile = encodeTestTile({
    cameras: cameras.map((properties) => ({ type: 'point', properties, parts: [[[9, 9]]] })),
  });
  const tileFetchImpl = vi.fn<typeof fetch>(async (url) =>
    String(url).endsWith('.json')
      ? Response.json({ tiles: ['https://tiles.example/{z}/{x}/{y}.mvt'], bounds: [-170, 18, -65, 49] })
      : new Response(tile),
  );
  return { source: createAlprSource({ tileFetchImpl, origins: ['https://tiles.example'] }), tileFetchImpl };
}

function queryOf(source: Pick<AlprSource, 'fetch' | 'detailZoom'>) {
  const view: { box: Bounds | null } = { box: AUSTIN };
  const render = (records: readonly unknown[]) => (view.box ? records.length : 0);
  return { view, query: new AlprQuery({ source, readBox: () => view.box, prepare: async () => {}, render }) };
}

test('reads nodes only, and a direction only where it is one number', async () => {
  const node = (osmId: number, direction: string | number) => ({ osmId, osmType: 'node', direction });
  const { source } = sourceOf(node(1, 360), node(2, 'NE'), node(3, '45;90'), node(0, 5), { osmId: 4, osmType: 'way' });
  const { records, zoom } = await source.fetch(AUSTIN);
  expect(zoom).toBe(12);
  expect(records.map(({ id, directionDeg }) => [id, directionDeg])).toEqual([
    ['alpr:1', 0],
    ['alpr:2', null],
    ['alpr:3', null],
  ]);
  await expect(source.fetch(around(30, -97, 1.6))).rejects.toThrow('ALPR requires a bounded city viewport');
});

test('points without properties mean "zoom in", not "no cameras"', async () => {
  const { query } = queryOf(sourceOf({}).source);
  await query.run();
  expect(query.status).toBe('zoom-in');
});

test('a town near Canada, whose tile set has no file there, keeps its cameras, also from the spare host', async () => {
  const tile = encodeTestTile({
    cameras: [{ type: 'point', properties: { osmId: 1, osmType: 'node' }, parts: [[[9, 9]]] }],
  });
  const tileFetchImpl = vi.fn<typeof fetch>(async (input) => {
    const url = String(input);
    if (url.startsWith('https://down.example')) return new Response(null, { status: 502 });
    if (!url.endsWith('.json')) return url.includes('-us-') ? new Response(tile) : new Response(null, { status: 404 });
    return Response.json({ tiles: [url.replace('.json', '/{z}/{x}/{y}.mvt')], bounds: [-170, 18, -52, 70] });
  });
  const source = createAlprSource({ tileFetchImpl, origins: ['https://down.example', 'https://spare.example'] });
  const boston = around(42.36, -71.06);
  expect(await source.fetch(boston)).toMatchObject({ records: [{ osmId: 1 }], saturated: false });
  await source.fetch(boston);
  expect(tileFetchImpl.mock.calls.filter(([url]) => String(url).startsWith('https://down'))).toHaveLength(2);
});

test('"US and Canada only" costs no request, and ends with the view that it was said of', async () => {
  const { source, tileFetchImpl } = sourceOf();
  const { query, view } = queryOf(source);
  view.box = LISBON;
  await query.run();
  expect(query.noCoverage).toBe(true);
  expect(query.loadedArea).toEqual({ parts: [], hint: 'Plate readers are mapped in the US and Canada only' });
  view.box = null;
  await query.run();
  expect([query.status, query.noCoverage]).toEqual(['zoom-in', false]);
  expect(tileFetchImpl).not.toHaveBeenCalled();
});

test('reuses a fresh answer; after a failure keeps the cameras and tries again ever later, until stopped', async () => {
  const { source } = sourceOf({ osmId: 1, osmType: 'node' });
  const fetch = vi.fn(source.fetch);
  const { query, view } = queryOf({ ...source, fetch });
  await query.run();
  await query.run();
  expect(fetch).toHaveBeenCalledOnce();

  vi.useFakeTimers();
  fetch.mockRejectedValue(new Error('Tiles are down'));
  view.box = around(32.8, -96.8);
  await query.run();
  expect(query).toMatchObject({ status: 'unavailable', stale: true, error: 'Tiles are down', records: [{ osmId: 1 }] });
  await vi.advanceTimersByTimeAsync(30_000 + 60_000);
  expect(query.retryAt - Date.now()).toBe(120_000);
  query.stop();
  expect(vi.getTimerCount()).toBe(0);
});
