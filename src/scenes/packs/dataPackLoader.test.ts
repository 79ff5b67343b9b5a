import { expect, test, vi } from 'vitest';
import { geoJsonAsset, TRIANGLE, testPack } from '../testing/testProject.ts';
import { createSceneAssetSource } from './assets.ts';
import { createDataPackLoader, type PackAdapter } from './dataPackLoader.ts';
import { checkPngHeader, readPackGeoJson } from './packFiles.ts';

function openLoader() {
  const shown: string[] = [];
  const fetchImpl = vi.fn<typeof fetch>(async (url) => {
    if (String(url).endsWith('slow')) await new Promise(() => {});
    return new Response(TRIANGLE.bytes, { status: String(url).endsWith('gone') ? 404 : 200 });
  });
  const show: PackAdapter = async ({ pack }) => {
    shown.push(pack.id);
    return { dispose: () => shown.splice(shown.indexOf(pack.id), 1) };
  };
  const assets = createSceneAssetSource({ baseUrl: 'https://host/scene-assets/', fetchImpl });
  return {
    shown,
    fetchImpl,
    loader: createDataPackLoader({
      sources: { assets },
      adapters: { geojson: show, image: show, media: show },
      timeoutMs: 300,
    }),
  };
}

test.each([
  [testPack('gone'), 'Asset unavailable'],
  [testPack('slow'), 'Asset load timed out'],
  [testPack('long', { byteLength: TRIANGLE.bytes.length - 1 }), 'Asset exceeds byte limit'],
  [testPack('short', { byteLength: TRIANGLE.bytes.length + 1 }), 'Asset byte length invalid'],
  [testPack('changed', { sha256: '0'.repeat(64) }), 'Asset integrity mismatch'],
  [testPack('sourceless', { source: { adapter: 'constructor', path: 'x' } }), 'Data pack adapter unavailable'],
])('a pack that is $0.id takes the whole load off the globe, and says why', async (pack, reason) => {
  const { loader, shown } = openLoader();
  await expect(loader.load([testPack('good'), pack])).rejects.toThrow(`Data pack ${pack.id} could not load: ${reason}`);
  expect([shown, loader.getState()]).toEqual([[], { status: 'idle', count: 0 }]);
});

test('a newer load replaces one under way, and asks only below the asset directory', async () => {
  const { loader, shown, fetchImpl } = openLoader();
  expect(await Promise.all([loader.load([testPack('slow')]), loader.load([testPack('a'), testPack('b')])])).toEqual([
    false,
    true,
  ]);
  expect([shown, loader.getState()]).toEqual([['a', 'b'], { status: 'ready', count: 2 }]);
  expect(fetchImpl).toHaveBeenLastCalledWith(
    'https://host/scene-assets/data/b',
    expect.objectContaining({ redirect: 'error', credentials: 'omit' }),
  );
});

test.each([
  [geoJsonAsset({ type: 'Point', coordinates: [1, 1] }, 7), 'Features require distinct string IDs'],
  [geoJsonAsset({ type: 'Point', coordinates: [181, 1] }), 'Invalid geographic position'],
  [geoJsonAsset({ type: 'LineString', coordinates: Array(50_001).fill([1, 1]) }), 'More than 50000 positions'],
  [
    geoJsonAsset({
      type: 'Polygon',
      coordinates: [
        [
          [0, 0],
          [1, 0],
          [1, 1],
          [0, 1],
        ],
      ],
    }),
    'Unclosed ring',
  ],
  [geoJsonAsset(null), 'Unsupported geometry'],
])('refuses GeoJSON %#', ({ bytes }, message) => {
  expect(() => readPackGeoJson(bytes)).toThrow(message);
});

test('a picture is refused by the size in its header', () => {
  const header = (width: number[]) =>
    Uint8Array.of(137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82, ...width, 0, 0, 0, 10);
  expect(() => checkPngHeader(header([0, 0, 16, 0]))).not.toThrow();
  expect(() => checkPngHeader(header([0, 0, 16, 1]))).toThrow('Image dimensions exceed limit');
});
