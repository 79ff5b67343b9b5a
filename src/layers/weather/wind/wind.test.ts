import { expect, test, vi } from 'vitest';
import { normalizeFeedState } from '../../../data/feedState.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { TEST_WIND_MANIFEST, testWind } from './testing/testWind.ts';
import { traceStreamlines } from './traceStreamlines.ts';
import { sampleWindAt, toWindField, type WindSnapshot } from './windField.ts';
import { createWindLayer } from './windLayer.ts';
import { windReadingAt } from './windReading.ts';
import type { WindRenderer } from './windRenderer.ts';
import { createWindSource, type WindRequest } from './windSource.ts';

const CELLS = 360 * 181;

test.each([
  [{ model: 'ifs' }, new Float32Array(2 * CELLS), 'Malformed wind manifest'],
  [{ gridUrl: '/api/setup/gfs-1.bin?model=gfs' }, new Float32Array(2 * CELLS), 'Malformed wind manifest'],
  [{ grid: { ...TEST_WIND_MANIFEST.grid, nx: 359 } }, new Float32Array(2 * CELLS), 'Malformed wind manifest'],
  [{}, new Float32Array(2 * CELLS - 1), 'Malformed wind grid'],
  [{}, new Float32Array(2 * CELLS).fill(Number.NaN, 7, 8), 'Malformed wind grid'],
  [{}, new Float32Array(2 * CELLS + 1), 'Wind response exceeds byte budget'],
])('refuses a bad forecast (%#)', async (change, grid, message) => {
  const fetchImpl: typeof fetch = async (url) =>
    String(url).includes('manifest') ? Response.json({ ...TEST_WIND_MANIFEST, ...change }) : new Response(grid);
  await expect(createWindSource({ fetchImpl }).getSnapshot()).rejects.toThrow(message);
});

test('samples across the seam and beyond the poles, and reads the wind in words', () => {
  const snapshot = testWind((lon, lat) => [lon, lat]);
  expect(sampleWindAt(toWindField(snapshot), -0.5, 95)).toEqual({ u: 179.5, v: 90 });
  expect(sampleWindAt(toWindField(snapshot), -179.25, -10.5)).toEqual({ u: 180.75, v: -10.5 });
  expect(windReadingAt(snapshot, { lon: 0, lat: -10 }, { units: 'km/h', overlay: 'speed' })).toMatchObject({
    coordinates: '10.00°S · 0.00°E',
    wind: '36.0 km/h from N',
    scalarValue: '36.0 km/h',
  });
});

test('streamlines run with the wind on both hemispheres, and end at the date line', () => {
  const paths = traceStreamlines(toWindField(testWind((_, lat) => [10 * Math.sign(lat), 0])), { count: 900 });
  expect(paths.length).toBeGreaterThan(890);
  for (const { coordinates } of paths) {
    const steps = coordinates.slice(1).map(([lon, lat], index) => (lon - coordinates[index]![0]) * Math.sign(lat));
    expect(steps.every((step) => step > 0 && step < 0.751)).toBe(true);
  }
  expect(traceStreamlines(toWindField(testWind(() => [0.1, 0])))).toEqual([]);
});

function openLayer(getSnapshot: (request?: WindRequest) => Promise<WindSnapshot>, diagnostics = {}) {
  const getDiagnostics = () => ({ gpu: {}, ...diagnostics });
  const renderer = { rehome() {}, setField() {}, setOptions() {}, clear() {}, getDiagnostics };
  const layer = createWindLayer({
    source: { getSnapshot },
    createRendering: () => renderer as unknown as WindRenderer,
  });
  const viewer = {} as GlobeViewer;
  layer.enable(viewer);
  return { layer, update: () => layer.update(viewer, { signal: null }) };
}

test('close to the ground the row says where the wind is, but first that a forecast fails', async () => {
  const getSnapshot = vi.fn(async () => testWind(() => [5, 0]));
  const { layer, update } = openLayer(getSnapshot, { isTooLow: true });
  await update();
  expect(normalizeFeedState(layer.getStats())).toBe('nominal');
  getSnapshot.mockRejectedValue(new Error('no answer'));
  await update();
  expect(normalizeFeedState(layer.getStats())).toBe('degraded');
});

test('fetches only when the held forecast lacks what is chosen', async () => {
  const asked: string[] = [];
  const wind = testWind(() => [5, 0]);
  async function getSnapshot({ model, overlay = 'none' }: WindRequest = {}) {
    asked.push(`${model} ${overlay}`);
    return {
      ...wind,
      scalar: overlay === 'none' ? undefined : { kind: overlay, units: '', level: '', values: wind.u },
    };
  }
  const { layer, update } = openLayer(getSnapshot);
  await update();
  for (const overlay of ['speed', 'temperature', 'none', 'temperature', 'speed']) {
    layer.setParams({ overlay, units: 'knots' });
    await vi.waitUntil(() => !layer.getStats().loading, { interval: 1 });
  }
  expect(layer.getRowControls().legend!.map(({ label }) => label)).toEqual(['0', '22', '43', '65', '86', '108+']);
  layer.setParams({ model: 'ifs' });
  expect(layer.getStats()).toMatchObject({ count: 0, loading: true });
  expect(asked).toEqual(['gfs none', 'gfs temperature', 'ifs none']);
});
