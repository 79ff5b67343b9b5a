import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test } from 'vitest';
import type { ImageryHost } from '../../../app/mapStacks/imageryHost.ts';
import { createTestGlobe, drawnFrames } from '../../../engine/testing/testGlobe.ts';
import { testWind } from './testing/testWind.ts';
import { createWindRenderer } from './windRenderer.ts';
import { createWindStreamlines } from './windStreamlines.ts';

test('without streamlines the wind is drawn on a canvas; its colours follow the map, and nothing stays behind', async () => {
  const viewer = createTestGlobe();
  onTestFinished(() => viewer.destroy());
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(180, 10, 3_000_000) });
  const { imageryLayers, scene } = viewer;
  const traces = () => [
    imageryLayers.length,
    scene.primitives.length,
    scene.globe.material,
    document.querySelector('[data-zlm-wind]'),
  ];
  const before = traces();
  let host: ImageryHost = { kind: 'globe', collection: imageryLayers };
  const renderer = createWindRenderer({
    viewer,
    getHost: () => host,
    onStatusChange() {},
    createGpuRendering: (viewer) => ({ ...createWindStreamlines(viewer), setField: () => false }),
  });

  renderer.setOptions({ overlay: 'speed', paused: false });
  renderer.setField(testWind(() => [10, 0]));
  await drawnFrames(viewer);
  await expect.poll(() => renderer.getDiagnostics().painted, { timeout: 30_000 }).toBeGreaterThan(100);
  expect(renderer.getDiagnostics()).toMatchObject({ renderMode: 'canvas-fallback', host: 'globe', framePending: true });
  renderer.setOptions({ overlay: 'speed', paused: true });
  await expect.poll(() => renderer.getDiagnostics().framePending, { timeout: 30_000 }).toBe(false);

  host = { kind: 'none', collection: null };
  renderer.rehome();
  expect(renderer.getDiagnostics()).toMatchObject({
    host: null,
    imageryError: expect.stringContaining('Hidden by this map source'),
  });
  renderer.destroy();
  expect(traces()).toEqual(before);
});
